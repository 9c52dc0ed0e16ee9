// Values that a caller sets, converted by the host's own rules.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// What `convert` returns; a value that it cannot convert is a ValueError with this complaint,
// caused by the conversion's own error.
template <class Convert>
auto setting(const char* complaint, Convert convert) {
  using namespace host;
  try {
    return convert();
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_TypeError) && !error.is(PyExc_ValueError) && !error.is(PyExc_OverflowError))
      error.rethrow();
    raise_from(error.value(), Ref{PyExc_ValueError}(complaint));
  }
}

}  // namespace tarnwick
