// Evaluates batches of candidate graphs in worker processes that it owns: each bounded in time and
// memory, and proven gone when its batch ends.

#include "answers.hpp"
#include "batch/deadlines.hpp"
#include "batch/evaluate_batch.hpp"
#include "batch/inline_batch.hpp"
#include "batch/memory_ceiling.hpp"
#include "batch/prefetch.hpp"
#include "batch/worker_count.hpp"
#include "batch/worker_exit.hpp"
#include "candidate.hpp"
#include "cleanup/cleanup.hpp"
#include "cleanup/exit_observation.hpp"
#include "cleanup/group_signal.hpp"
#include "cleanup/owned_worker.hpp"
#include "cleanup/terminate_and_join.hpp"
#include "cleanup/worker_locks.hpp"
#include "cleanup_records.hpp"
#include "constants.hpp"
#include "groups/anchor_preflight.hpp"
#include "groups/exit_sentinel.hpp"
#include "groups/group_capture.hpp"
#include "groups/group_proof.hpp"
#include "groups/owned_group.hpp"
#include "groups/ownership_anchor.hpp"
#include "groups/process_table.hpp"
#include "groups/reaped_group.hpp"
#include "groups/starting.hpp"
#include "host/host.hpp"
#include "records.hpp"
#include "worker/parent_ties.hpp"
#include "worker/watchdog.hpp"
#include "worker/worker.hpp"

using namespace host;
using namespace tarnwick;

// Fills the module's namespace, which serves two sides: Python code imports from it, and C++ code
// finds some of its own collaborators there through bound, at each use. A name here is therefore
// more than an export. Renaming an entry breaks the lookups that ask for it, and rebinding one
// from Python changes what later calls reach. Objects given to bind bring their own name, while
// set is told the name.
HOST_MODULE(tarnwick, "Runs batches of candidates in worker processes.") {
  bind_constants(module);
  // Both programs are bound on every platform; no choice between them is made at this point.
  module.bind(anchor_program, darwin_anchor_program);

  // Records and errors of the groups that workers lead, and of their end.
  module.bind(linux_process_identity, owned_process_group, worker_identity);
  module.bind(process_cleanup_worker_result, process_cleanup_result);
  module.set("ProcessCleanupError", make_process_cleanup_error());
  module.bind(process_cleanup_authority_record, started_program);
  // The class comes from a function of its own, but its entry takes the name that spawned_anchor
  // carries, so that the name is not spelled a second time here.
  module.set(spawned_anchor.name(), make_anchor_class());

  // By Python's convention the leading underscore marks an entry as internal, and a star import
  // passes it over unless the module lists it explicitly.
  module.set("_WorkerLauncher", make_worker_launcher_class());
  module.set("_AnswerQueue", make_answer_queue_class());

  // These three start as false and are entries of the namespace, not C++ statics, so Python code
  // can read and reset them. A forked process inherits the values as they are at the fork, and
  // what it changes afterwards stays in its own copy.
  module.set("_DEGRADED_SENTINEL_WARNED", false);
  module.set("_WINDOWS_INLINE_WARNED", false);
  module.set("_ANCHOR_CAPABILITY_VERIFIED", false);

  // Ownership of workers and their groups.
  module.bind(warn_degraded_sentinel_once, open_pidfd_via_syscall);
  module.bind(open_watcher_exit_sentinel, open_process_exit_sentinel);
  module.bind(select_anchor_program, anchor_platform_mechanism);
  module.bind(raise_anchor_capability_unavailable, probe_exit_sentinel, probe_anchor_readiness);
  module.bind(verify_process_group_anchor_capability);
  module.bind(parse_stat, read_process_identity);
  module.bind(owned_process_group_id, owned_process_group_identity_is_current);
  module.bind(process_worker_identity, capture_managed_process_group);
  module.bind(ended_process_groups, terminal_owned_process_groups, is_owned_process_group_alive);
  module.set("_OwnedWorkerProcess", make_owned_worker_class());
  module.bind(is_process_started, process_label, process_cleanup_authority);
  module.bind(locked_process_cleanup_authorities, process_exitcode, close_reaped_process);

  // The end of workers.
  module.bind(is_process_alive_for_cleanup, process_exit_observed_without_reaping);
  module.bind(anchor_exit_unobserved, reaped_anchor_proves_group_terminal);
  module.bind(wait_processes_without_reaping, join_processes_for_cleanup);
  module.bind(signal_process_or_group, signal_process, terminate_and_join);
  module.bind(terminate_process_workers, validated_process_workers);
  module.bind(retry_retained_worker_processes, terminate_one_for_timeout, join_cleanly);
  module.bind(should_retain_process_for_cleanup_retry, close_queue_for_cleanup);

  // The worker's side.
  module.bind(set_parent_death_signal, start_owned_process_group, restore_worker_signal_defaults);
  module.set("_ChildCandidateEvaluation", make_child_candidate_class());
  module.bind(child_candidate_from_payload, redact_child_exception_detail);
  module.bind(start_worker_watchdog, stop_worker_watchdog);
  module.bind(worker_main, worker_entry);

  // A batch.
  module.bind(candidate_evaluation, process_evaluation_config, process_evaluation_result);
  // evaluation_error looks this class up by exactly this name whenever it builds an error, so a
  // class put in its place has to accept the same keywords. It is made once: a second call of the
  // function would make a distinct class, and an except clause for the first would not catch its
  // errors.
  module.set("ProcessEvaluationError", make_process_evaluation_error());
  module.bind(fork_context);
  module.bind(worker_count_resolution, coerce_cpu_count, coerce_requested_count,
              coerce_candidate_limit, resolve_process_worker_count_details,
              resolve_process_worker_count, resolve_search_worker_count,
              worker_count_reduction_reason, log_worker_count_reduction, format_gib);
  module.bind(deadline_reached_with_observation_slop, format_candidate_timeout_detail,
              log_candidate_timeout, format_worker_memory_breach_detail);
  module.bind(worker_exit_classification, signal_name, classify_worker_exit,
              format_worker_exit_detail, log_worker_exit);
  module.bind(warn_windows_inline_once, evaluate_candidate_batch_inline, evaluate_candidate_batch);
  // The value is itself a name, kept as text.
  module.set("_WARMED_FEATURE_REGISTRY_ATTR", "_quillmere_warmed_feature_shas");
  module.bind(graph_children, feature_names_from_graphs, context_named_universe,
              context_runtime_warm_graph, warmed_feature_registry,
              context_runtime_feature_matrix_warm, prefetch_candidate_features);
}
