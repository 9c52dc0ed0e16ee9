// A batch without workers, for a platform that cannot fork them: the same callbacks, retries and
// errors, but the candidates run one after another in the calling process, and a late one is
// noticed only when it has returned.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// (candidate_list, simulate, *, config, retry_limit, result_timeout_seconds, process_priority)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref, long long, double, host::Ref)>
    evaluate_candidate_batch_inline;

extern host::Function<void()> warn_windows_inline_once;

}  // namespace tarnwick
