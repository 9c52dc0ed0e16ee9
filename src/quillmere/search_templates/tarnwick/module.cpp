// Evaluates batches of candidate graphs in worker processes that it owns: each bounded in time and
// memory, and proven gone when its batch ends.

#include "candidate.hpp"
#include "constants.hpp"
#include "host/host.hpp"
#include "parent_ties.hpp"
#include "records.hpp"
#include "watchdog.hpp"
#include "worker.hpp"

HOST_MODULE(tarnwick, nullptr) {
  bind_constants(module);

  // Records and errors of the groups that workers lead, and of their end.

  module.set("_DEGRADED_SENTINEL_WARNED", false);
  module.set("_WINDOWS_INLINE_WARNED", false);
  module.set("_ANCHOR_CAPABILITY_VERIFIED", false);

  // Ownership of workers and their groups.

  // The worker's side.
  module.bind(set_parent_death_signal, start_owned_process_group, restore_worker_signal_defaults);
  module.set("_ChildCandidateEvaluation", make_child_candidate_class());
  module.bind(child_candidate_from_payload, redact_child_exception_detail);
  module.bind(start_worker_watchdog, stop_worker_watchdog);
  module.bind(worker_main, worker_entry);

  // A batch.
  module.bind(candidate_evaluation, process_evaluation_config, process_evaluation_result);
  module.set("ProcessEvaluationError", make_process_evaluation_error());
  module.bind(fork_context);
  module.set("_WARMED_FEATURE_REGISTRY_ATTR", "_quillmere_warmed_feature_shas");
}
