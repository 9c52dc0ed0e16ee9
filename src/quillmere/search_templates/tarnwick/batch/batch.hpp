// The state of one running batch. Every step of the batch works on it, on the thread of the
// caller; only its jobs may outlive the call.
//
// A candidate is known by its position, its place among the batch's candidates. Times are those of
// the host's monotonic clock.
#pragma once

#include "answers.hpp"
#include "host/host.hpp"
#include "jobs.hpp"

#include <unistd.h>
#include <deque>
#include <set>
#include <vector>

namespace tarnwick {

using namespace host;

struct Candidate {
  Object given;  // the caller's record

  long long attempt = 0;  // the current one
  long long failures = 0;
  long long timeouts = 0;  // those of the failures that were one
  std::size_t job = 0;     // its place among the jobs, from its first dispatch to its end
  double dispatched_at = 0.0;
  Object result{};

  // The caller's own number of it.
  Object index() const { return given.attr("candidate_index"_n); }
};

// What a worker has announced to run.
struct Run {
  long long position;
  long long attempt;
  double deadline;
};

struct Worker {
  long long number;  // from 1
  Object process;
  Object gate;   // a semaphore: it takes no job before this is released
  Object queue;  // on which it answers
  AnswerReader answers{queue};

  int end = -1;           // ready when it has ended, until that was seen
  double heard_at = 0.0;  // when it last gave a sign of life
  std::optional<Run> run{};
  bool ended = false;  // nothing more is expected of it
};

struct Batch {
  // Queues and processes fall away in finalizers, where an interrupt would get lost.
  ~Batch() {
    finally([this] { workers.clear(); });
  }

  // Whether a callback has forked this process. It may leave by an error, but ends nothing.
  bool is_copy() const { return getpid() != owner; }

  const pid_t owner = getpid();
  const Object config;
  const Object simulate;
  const long long worker_count;
  const Object worker_memory_limit_bytes;
  const long long retry_limit;
  const double result_timeout_seconds;  // the budget of one attempt
  const bool drain_terminal_timeouts;
  const Object process_priority;
  const Object ctx;
  const long long max_in_flight;

  std::vector<Candidate> candidates;
  std::set<long long> pending{};  // the positions that are not finished
  long long dispatch_cursor = 0;  // the first position that was never dispatched
  // Shared with the workers' queues, which somebody may keep.
  const std::shared_ptr<Jobs> jobs =
      std::make_shared<Jobs>(static_cast<std::size_t>(max_in_flight));

  std::deque<Worker> workers{};  // every worker of the batch, in the order made
  long long init_failures = 0;
  std::vector<Object> terminal_errors{};

  double next_look = 0.0;  // when the workers have to be judged again
  double next_progress_log = 0.0;
  double next_memory_reading = 0.0;
};

}  // namespace tarnwick
