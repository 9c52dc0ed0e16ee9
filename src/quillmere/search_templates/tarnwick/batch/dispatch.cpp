/*
 * Keeps a bounded window of candidates in flight. The cursor splits the positions: those below it
 * were dispatched at least once, those from it on never, and pending holds the unfinished ones of
 * both kinds. Retries go straight to dispatch_candidate and leave the cursor alone.
 */
#include "batch/dispatch.hpp"

#include "outside.hpp"

namespace tarnwick {

namespace {

// As many as `in_flight` has.
long long in_flight_count(const Batch& batch) {
  // Subtracts the candidates never dispatched, which are still pending: of 10 with the cursor at 6
  // and 8 pending, 8 - (10 - 6) = 4 are in flight.
  return std::ssize(batch.pending) - (std::ssize(batch.candidates) - batch.dispatch_cursor);
}

}  // namespace

bool stop_if_requested(Batch& batch) {
  if (!is_stop_requested(batch.config)) return false;
  batch.pending.clear();
  return true;
}

void dispatch_candidate(Batch& batch, long long position, long long attempt) {
  Candidate& candidate = batch.candidates[position];
  announce_dispatch(batch.config, position, attempt, candidate.given);
  candidate.attempt = attempt;
  batch.jobs->put(candidate.job,
                  make_tuple(position, attempt, candidate.given.call("for_child"_n)));
  candidate.dispatched_at = monotonic();  // this process may have been stopped meanwhile
}

void top_up_dispatch(Batch& batch) {
  // The stop callback comes last, so it is asked only when a candidate could really be sent.
  while (batch.dispatch_cursor < std::ssize(batch.candidates) &&
         in_flight_count(batch) < batch.max_in_flight && !stop_if_requested(batch)) {
    batch.candidates[batch.dispatch_cursor].job = batch.jobs->free_place();
    dispatch_candidate(batch, batch.dispatch_cursor, 0);
    ++batch.dispatch_cursor;
  }
}

void log_dispatch_progress(Batch& batch) {
  const double now = monotonic();
  if (now < batch.next_progress_log) return;
  batch.next_progress_log = now + seconds("_DISPATCH_PROGRESS_LOG_SECONDS"_n);
  const auto total = std::ssize(batch.candidates);
  bound("logger"_n)
      .call("info"_n,
            "process evaluation progress: completed=%d/%d dispatched=%d in_flight=%d workers=%d",
            total - std::ssize(batch.pending), total, batch.dispatch_cursor, in_flight_count(batch),
            batch.worker_count);
}

void finish_candidate(Batch& batch, long long position) {
  batch.pending.erase(position);
  batch.jobs->clear(batch.candidates[position].job);
}

std::vector<long long> in_flight(const Batch& batch) {
  // The set is ordered, so cutting at the cursor suffices. The result is a copy, which stays valid
  // when candidates are finished.
  return {batch.pending.begin(), batch.pending.lower_bound(batch.dispatch_cursor)};
}

}  // namespace tarnwick
