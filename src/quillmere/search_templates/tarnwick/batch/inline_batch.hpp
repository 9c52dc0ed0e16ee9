// A batch without workers, for a platform that cannot fork them: the same callbacks, retries and
// errors, but the candidates run one after another in the calling process, and a late one is
// noticed only when it has returned.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (candidate_list, simulate, *, config, retry_limit, result_timeout_seconds, process_priority)
extern Function<Object(Ref, Ref, Ref, long long, double, Ref)> evaluate_candidate_batch_inline;

extern Function<void()> warn_windows_inline_once;

}  // namespace tarnwick
