// Digests as stored and signed records write them.
#pragma once

#include "host/host.hpp"

namespace text_forms {

// For a module that has imported `hashlib`.
inline host::Object sha256_hex(host::Ref bytes) {
  using namespace host;
  return bound("hashlib"_n).call("sha256"_n, bytes).call("hexdigest"_n);
}

}  // namespace text_forms
