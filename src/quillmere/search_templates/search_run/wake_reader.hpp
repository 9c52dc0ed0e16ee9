// How an object that evaluates a batch is woken. The batch evaluator calls a method of it again and
// again; if the object has an attribute of this name, the reading end of a pipe, it is called as
// soon as there is something to read.
#pragma once

#include "host/host.hpp"

namespace search_run {

using namespace host;

inline Ref wake_reader() { return interned<"_wake_reader">(); }

}  // namespace search_run
