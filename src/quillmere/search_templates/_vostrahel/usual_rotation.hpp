// The quick way to a rotation's spec.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

// The spec of a function that is plainly a safe rotation, all of whose metadata is of built-in
// types; null when the rules have to look closer. Most functions of a vocabulary pass here: it does
// the work of a dozen functions at once, reads vocabulary and registry side by side, and makes only
// what it returns. Whether the registry can build the function is still to be asked.
host::Object usual_rotation(host::Ref entry, host::Ref window_limit, host::Ref node_limit,
                            host::Ref registry);

}  // namespace vostrahel
