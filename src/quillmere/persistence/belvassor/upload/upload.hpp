// Upload: one uploader at a time holds a lease, claims runs of stored events, sends them and
// follows them up. Whoever has lost the lease changes nothing any more. Events whose fate is known
// are replaced by a chain of digests that anyone can check.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

struct EventRange {
  Ref wallet;
  Ref instance;
  Ref first;
  Ref last;
};

// Replaces a range whose events are all accepted or rejected with proof, as the items say. The
// caller has verified the proofs, in the same transaction.
void compact(Ref cursor, Ref dialect, const EventRange& range, Ref items);

void bind_upload(Module& module);

}  // namespace belvassor
