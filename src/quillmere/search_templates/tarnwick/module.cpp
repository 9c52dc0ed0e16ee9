// Evaluates batches of candidate graphs in worker processes that it owns: each bounded in time and
// memory, and proven gone when its batch ends.

#include "candidate.hpp"
#include "cleanup_records.hpp"
#include "constants.hpp"
#include "exit_observation.hpp"
#include "host/host.hpp"
#include "owned_worker.hpp"
#include "parent_ties.hpp"
#include "records.hpp"
#include "watchdog.hpp"
#include "worker.hpp"
#include "worker_locks.hpp"

HOST_MODULE(tarnwick, nullptr) {
  bind_constants(module);

  // Records and errors of the groups that workers lead, and of their end.
  module.bind(process_cleanup_worker_result, process_cleanup_result);
  module.set("ProcessCleanupError", make_process_cleanup_error());
  module.bind(process_cleanup_authority_record);

  module.set("_DEGRADED_SENTINEL_WARNED", false);
  module.set("_WINDOWS_INLINE_WARNED", false);
  module.set("_ANCHOR_CAPABILITY_VERIFIED", false);

  // Ownership of workers and their groups.
  module.set("_OwnedWorkerProcess", make_owned_worker_class());
  module.bind(is_process_started, process_label, process_cleanup_authority);
  module.bind(locked_process_cleanup_authorities, process_exitcode, close_reaped_process);

  // The end of workers.
  module.bind(is_process_alive_for_cleanup, process_exit_observed_without_reaping);
  module.bind(anchor_exit_unobserved, wait_processes_without_reaping, join_processes_for_cleanup);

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
