// The whole layer between C++ and the interpreter.
#pragma once

#include "closure.hpp"
#include "convert.hpp"
#include "error.hpp"
#include "function.hpp"
#include "generator.hpp"
#include "kinds.hpp"
#include "module.hpp"
#include "object.hpp"
#include "record.hpp"
#include "scope.hpp"
