// Upload: one uploader at a time holds a lease, claims runs of stored events, sends them and
// follows them up. Whoever has lost the lease changes nothing any more.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

void bind_upload(Module& module);

}  // namespace belvassor
