/*
 * Measures the resident memory of the workers that are running a candidate and ends the batch at
 * the first one above the limit. The batch loop calls enforce_worker_memory_limit() on every
 * round, and next_memory_reading in the batch decides whether that call measures or returns at
 * once. A breach ends the worker, sends an "error" event, terminates the batch and raises.
 */
#include "batch/memory_ceiling.hpp"

#include "batch/dispatch.hpp"
#include "batch/worker_count.hpp"
#include "batch/workers.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <algorithm>

namespace tarnwick {

Function<Object(Ref, Ref, Ref, Ref)> format_worker_memory_breach_detail{
    "_format_worker_memory_breach_detail(*, worker_pid: int, candidate_index: int | None, "
    "resident_bytes: int, limit_bytes: int) -> str",
    [](Ref worker_pid, Ref candidate_index, Ref resident_bytes, Ref limit_bytes) {
  // Cut off at zero: 5 GiB held against a limit of 4 gives 1 over, while 3 against 4 gives 0 and
  // not a negative amount. The variable none is the number zero, not Python's None.
  const Object excess = minus(resident_bytes, limit_bytes);
  const Object none = to_object(0);
  return text({"worker memory limit exceeded: worker_pid=", worker_pid,
               "; candidate_index=", candidate_index, "; resident=", format_gib(resident_bytes),
               "; limit=", format_gib(limit_bytes),
               "; over_by=", format_gib(excess.less(none) ? none : excess)});
}};

namespace {

// Needs a worker with a run, which the caller has checked. The position and the pid are read
// before the worker is ended.
[[noreturn]] void handle_memory_breach(Batch& batch, Worker& worker, Ref resident) {
  const long long position = worker.run->position;
  const Candidate& candidate = batch.candidates[position];
  const Object pid = worker.process.attr("pid"_n);
  const Object detail = format_worker_memory_breach_detail(pid, candidate.index(), resident,
                                                           batch.worker_memory_limit_bytes);
  bound("logger"_n).call("error"_n, "process evaluation killing worker over its limit: %s", detail);
  finish_candidate(batch, position);
  end_worker(batch, worker);

  const Object reason = bound("TERMINAL_MEMORY_BUDGET_EXCEEDED"_n);
  // A breach is final whatever the retry limit says, hence the fixed false for retrying and the
  // failure count of 1 below.
  emit_progress(batch, "error",
                {position, candidate.attempt, candidate.index(), pid, candidate.given},
                "error"_k = detail, "failure_reason"_k = reason, "retrying"_k = false);
  terminate_batch_before_failure(batch);
  raise_evaluation_error({.terminal_reason = reason,
                          .failure_count = to_object(1),
                          .candidate_index = candidate.index(),
                          .detail = detail});
}

}  // namespace

void enforce_worker_memory_limit(Batch& batch) {
  const double begin = monotonic();
  if (begin < batch.next_memory_reading) return;
  for (Worker& worker : batch.workers) {
    // An idle worker is not measured, since there would be no candidate to charge.
    if (!worker.run) continue;
    const Object resident = bound("process_rss_bytes"_n)(worker.process.attr("pid"_n));
    // A reading of None is passed over. Holding exactly the limit is allowed.
    if (!resident.is_none() && batch.worker_memory_limit_bytes.less(resident))
      handle_memory_breach(batch, worker, to_int(resident));
  }
  // Reading takes longer than handling an answer does. It gets a tenth of the time, and after a
  // whole wait without an answer it is always due.
  const double end = monotonic();
  // A round that took 3 ms puts the next one 30 ms after its end, or sooner if the poll interval
  // is shorter.
  batch.next_memory_reading =
      end + std::min(10.0 * (end - begin), seconds("_RESULT_QUEUE_POLL_SECONDS"_n));
}

}  // namespace tarnwick
