// Breeds generation after generation of graphs: which results make parents, what becomes of them,
// and batches in which every graph is new to the run. Nothing here evaluates a graph.
#pragma once

#include "breeding/filters.hpp"
#include "breeding/fresh_graphs.hpp"
#include "breeding/generation.hpp"
#include "breeding/offspring.hpp"
#include "breeding/parents.hpp"
