// The quick way to a rotation's spec.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

// What all functions of one run are judged by, and what their results have in common.
struct Terms {
  Terms(host::Ref window_limit, host::Ref node_limit, host::Ref registry);

  host::Ref window_limit, node_limit, registry;
  long long node_budget;
  double largest_int, largest_float;
  host::Object spec, int_child, float_child, string_child, bool_child;
};

struct UsualFunction {
  host::Object name;    // set when nothing but its parameters or the registry can speak against it
  host::Object spec;    // set when its parameters do not, either
  host::Object reason;  // set when one of them does
};

// Judges a function whose metadata is of built-in types; what it leaves open, the rules have to
// look at. Most functions of a vocabulary are plainly safe rotations and get their spec here: this
// does the work of a dozen functions at once, reads vocabulary and registry side by side, and makes
// only what it returns. Whether the registry can build the function is still to be asked.
UsualFunction usual_function(host::Ref entry, const Terms& terms);

}  // namespace vostrahel
