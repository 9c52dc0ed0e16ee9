// Mends graphs that nearly passed: finds every gate that a failed result broke, chooses the results
// worth repairing, and turns them into new graphs by the plans of the package's reactions. Nothing
// here evaluates a graph.
#pragma once

#include "repair/failures.hpp"
#include "repair/gates.hpp"
#include "repair/improvements.hpp"
#include "repair/near_misses.hpp"
#include "repair/peers.hpp"
#include "repair/priorities.hpp"
#include "repair/repaired_graphs.hpp"
