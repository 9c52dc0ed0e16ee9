// The state of one running batch. Every step of the batch works on it, on the thread of the
// caller; nothing of it outlives the call.
//
// A candidate is known by its position, its place among the batch's candidates. Times are those of
// the host's monotonic clock.
#pragma once

#include "batch/message_stream.hpp"
#include "host/host.hpp"

#include <map>
#include <set>
#include <vector>

namespace tarnwick {

// What a worker is known to run.
struct ActiveJob {
  long long worker_pid;
  long long position;
  long long attempt;
  double deadline;
  // The same, counted from the last moment at which the start signal had surely not been sent.
  double earliest_deadline;
};

struct Batch {
  const host::Object config;
  const host::Object simulate;
  const std::vector<host::Object> candidate_list;
  const long long worker_count;
  const long long worker_memory_limit_bytes;
  const long long retry_limit;
  const double result_timeout_seconds;  // the budget of one attempt
  const bool drain_terminal_timeouts;
  const host::Object process_priority;

  const host::Object ctx;
  const host::Object job_queue;
  const host::Object result_queue;
  const host::Object started_queue;
  const host::Object job_errors;  // what the job queue could not send
  MessageStream answers{result_queue};
  MessageStream start_signals{started_queue};
  double start_signals_read_until = 0.0;

  std::vector<host::Object> processes{};  // every worker of the batch, in the order made
  long long worker_sequence = 0;
  long long init_failures = 0;

  // One for each position.
  std::vector<long long> attempts = std::vector<long long>(candidate_list.size());
  std::vector<long long> failures = attempts;
  std::vector<long long> timeout_failures = attempts;
  std::vector<long long> started_by = attempts;  // who announced the current attempt, or 0
  std::vector<double> dispatched_at = std::vector<double>(candidate_list.size());
  std::vector<host::Object> results = std::vector<host::Object>(candidate_list.size());

  std::set<long long> pending{};
  long long dispatch_cursor = 0;
  long long max_in_flight = 0;
  double next_progress_log = 0.0;
  double next_memory_reading = 0.0;
  double idle_progress_deadline = 0.0;

  std::vector<ActiveJob> active_by_pid{};
  // By when a worker has to show progress. A worker has an entry exactly as long as it is alive,
  // as far as the batch knows.
  std::map<long long, double> unmapped_deadline_by_pid{};
  std::set<PyObject*> handled_dead_processes{};
  std::vector<host::Object> terminal_errors{};

  // The caller's own number of a candidate.
  host::Object candidate_index(long long position) const {
    using namespace host;
    return candidate_list[position].attr("candidate_index"_n);
  }
};

}  // namespace tarnwick
