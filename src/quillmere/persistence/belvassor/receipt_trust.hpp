// What every unit of work has to respect that relies on signed rejections or changes the keys
// that vouch for them.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

// Held to the end of the transaction; any number of times by the same one.
extern Function<void(Ref, Ref)> lock_receipt_trust_authority;

// The list of keys that a signed rejection claims to be checked against.
extern Function<Object(Ref)> proof_manifest_version;

void bind_receipt_trust(Module& module);

}  // namespace belvassor
