// Digests as stored and signed records write them.
#pragma once

#include "host/host.hpp"

namespace text_forms {

using namespace host;

// For a module that has imported `hashlib`.
inline Object sha256_hex(Ref bytes) {
  return bound("hashlib"_n).call("sha256"_n, bytes).call("hexdigest"_n);
}

}  // namespace text_forms
