// Values that a caller sets, converted by the host's own rules.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// What `convert` returns; a value that it cannot convert is a ValueError with this complaint,
// caused by the conversion's own error.
template <class Convert>
auto setting(const char* complaint, Convert convert) {
  return read_or_refuse(convert, PyExc_ValueError, [&](Ref) { return complaint; });
}

}  // namespace tarnwick
