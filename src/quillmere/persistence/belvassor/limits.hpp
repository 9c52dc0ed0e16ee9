// The module's limits, and its errors by name.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

inline const Constant<long long> max_final_event_bytes{"MAX_FINAL_EVENT_BYTES", 64 * 1024};
inline const Constant<long long> max_final_bundle_bytes{"MAX_FINAL_BUNDLE_BYTES", 1024 * 1024};
inline const Constant<long long> max_admission_bundles{"MAX_ADMISSION_BUNDLES", 4096};
inline const Constant<long long> max_admission_bytes{"MAX_ADMISSION_BYTES", 64 * 1024 * 1024};
inline const Constant<long long> max_group_bundles{"MAX_GROUP_BUNDLES", 256};
inline const Constant<long long> max_group_bytes{"MAX_GROUP_BYTES", 4 * 1024 * 1024};
inline const Constant<double> max_group_wait_seconds{"MAX_GROUP_WAIT_SECONDS", 0.005};
inline const Constant<long long> sqlite_busy_timeout_ms{"SQLITE_BUSY_TIMEOUT_MS", 5000};

// fail("ContributorPersistenceClosed"_n, "…"): one of the module's own errors.
template <class... A>
[[noreturn]] void fail(Ref error, A&&... message) {
  raise(bound(error).get(), std::forward<A>(message)...);
}

// The rows are not, or no longer, what they have to be.
[[noreturn]] inline void conflict(const char* message) {
  fail("ContributorEventIntegrityConflict"_n, message);
}

}  // namespace belvassor
