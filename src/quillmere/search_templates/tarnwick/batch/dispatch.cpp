#include "batch/dispatch.hpp"

#include "outside.hpp"

using namespace host;

namespace tarnwick {

namespace {

// Candidates that were sent at least once and are not finished.
long long in_flight_count(const Batch& batch) {
  const auto total = std::ssize(batch.candidate_list);
  return std::ssize(batch.pending) - (total - batch.dispatch_cursor);
}

}  // namespace

void note_progress(Batch& batch) {
  batch.idle_progress_deadline = monotonic() + batch.result_timeout_seconds;
}

bool stop_if_requested(Batch& batch) {
  if (!is_stop_requested(batch.config)) return false;
  batch.pending.clear();
  return true;
}

void dispatch_candidate(Batch& batch, long long position, long long attempt) {
  const Object& candidate = batch.candidate_list[position];
  announce_dispatch(batch.config, position, attempt, candidate);
  batch.started_by[position] = 0;
  batch.dispatched_at[position] = monotonic();
  batch.job_queue.call("put"_n, make_tuple(position, attempt, candidate.call("for_child"_n)));
  note_progress(batch);
}

void top_up_dispatch(Batch& batch) {
  while (batch.dispatch_cursor < std::ssize(batch.candidate_list) &&
         in_flight_count(batch) < batch.max_in_flight && !stop_if_requested(batch)) {
    dispatch_candidate(batch, batch.dispatch_cursor, 0);
    ++batch.dispatch_cursor;
  }
}

void log_dispatch_progress(Batch& batch) {
  const double now = monotonic();
  if (now < batch.next_progress_log) return;
  batch.next_progress_log = now + seconds("_DISPATCH_PROGRESS_LOG_SECONDS"_n);
  const auto total = std::ssize(batch.candidate_list);
  bound("logger"_n)
      .call("info"_n,
            "process evaluation progress: completed=%d/%d dispatched=%d in_flight=%d workers=%d",
            total - std::ssize(batch.pending), total, batch.dispatch_cursor, in_flight_count(batch),
            batch.worker_count);
}

std::vector<long long> waiting_positions(const Batch& batch) {
  std::vector<long long> waiting;
  for (const long long position : batch.pending) {
    if (position >= batch.dispatch_cursor) break;
    const bool in_hand = batch.unmapped_deadline_by_pid.contains(batch.started_by[position]);
    if (!in_hand) waiting.push_back(position);
  }
  return waiting;
}

}  // namespace tarnwick
