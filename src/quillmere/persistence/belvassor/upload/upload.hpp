// Upload: one uploader at a time holds a lease, claims runs of stored events, sends them and
// follows them up. Whoever has lost the lease changes nothing any more. Events whose fate is known
// are replaced by a chain of digests that anyone can check.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

// Replaces a range whose events are all accepted or rejected with proof. The caller has verified
// the proofs, in the same transaction.
extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> compact_terminal_items;

void bind_upload(Module& module);

}  // namespace belvassor
