// The quick way to a rotation's spec.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

struct UsualFunction {
  host::Object name;  // set when nothing but its parameters or the registry can speak against it
  host::Object spec;  // set when its parameters do not, either
};

// Judges a function whose metadata is of built-in types; what it leaves open, the rules have to
// look at. Most functions of a vocabulary are plainly safe rotations and get their spec here: this
// does the work of a dozen functions at once, reads vocabulary and registry side by side, and makes
// only what it returns. Whether the registry can build the function is still to be asked.
UsualFunction usual_function(host::Ref entry, host::Ref window_limit, host::Ref node_limit,
                             host::Ref registry);

}  // namespace vostrahel
