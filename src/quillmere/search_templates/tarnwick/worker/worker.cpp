#include "worker/worker.hpp"

#include "answers.hpp"
#include "candidate.hpp"
#include "outside.hpp"
#include "worker/parent_ties.hpp"
#include "worker/watchdog.hpp"

#include <signal.h>
#include <unistd.h>

namespace tarnwick {

namespace {

struct Job {
  Object position;
  Object attempt;
  Object candidate;
  double started;

  explicit Job(Ref message) {
    const auto [place, number, payload] = unpacked<3>(message);
    position = place;
    attempt = number;
    candidate = child_candidate_from_payload(payload);
    started = monotonic();
  }

  double elapsed() const { return monotonic() - started; }

  Object message(const char* status, Ref candidate_index, double elapsed, Ref payload) const {
    return make_tuple(status, position, attempt, candidate_index, bound("os"_n).call("getpid"_n),
                      elapsed, payload);
  }
  Object message(const char* status, double elapsed, Ref payload) const {
    return message(status, candidate.attr("candidate_index"_n), elapsed, payload);
  }
};

void announce(const Job& job, Ref start_queue, const Answers& answers) {
  const Object message = job.message("started", 0.0, None);
  if (start_queue.is_none())
    answers.send(answers.prepare(message));
  else
    start_queue.call("put"_n, message);
}

// The answer to a job: the candidate's result, or the error that it, or the pickling of its
// result, ended in. Only what is meant to end the process leaves here.
Object evaluate(const Job& job, Ref simulate, const Answers& answers) {
  const pid_t worker = getpid();
  // A process that the candidate has forked may come back, too. It is no worker.
  const auto end_copy = [worker] {
    if (getpid() != worker) _exit(1);
  };
  const char* complaint = "";
  try {
    const Object payload = simulate(job.candidate);
    end_copy();
    complaint = "; the result cannot be pickled";
    return answers.prepare(job.message("ok", job.elapsed(), payload));
  } catch (const Error&) {
    const Caught error;
    if (error.is(PyExc_SystemExit) || error.is(PyExc_KeyboardInterrupt)) error.rethrow();
    end_copy();
    const double elapsed = job.elapsed();
    return answers.prepare(job.message(
        "error", elapsed, text(redact_child_exception_detail(error.value()), complaint)));
  }
}

// A long answer takes its time to be sent, which is not the candidate's. Another kind of queue only
// has to take it; if it refuses, the worker ends.
void answer_in_time(const Job& job, Ref simulate, Ref timeout, const Answers& answers) {
  const CandidateWatchdog watchdog{timeout};
  Object answer;
  run_both([&] {
    answer = evaluate(job, simulate, answers);
    if (!answers.are_sent_here()) answers.send(std::exchange(answer, {}));
  }, [&] { watchdog.stop(); });
  if (answer) answers.send(answer);
}

// Whether the process now runs at the priority; if not, that is the worker's last word.
bool take_priority(Ref priority, const Job& job, const Answers& answers) {
  try {
    bound("apply_process_priority"_n)(priority);
    return true;
  } catch (const Error&) {
    const Caught error;
    if (!error.is(bound("ProcessPriorityError"_n))) error.rethrow();
    const double elapsed = job.elapsed();
    answers.send(answers.prepare(job.message("priority_failed", None, elapsed,
                                             redact_child_exception_detail(error.value()))));
    return false;
  }
}

// To a terminal, the worker's group is a background job. Whatever of it sets the terminal, writes
// under `stty tostop` or reads would be stopped, and take all of its candidate's time. Programs
// that a candidate runs inherit that these signals are ignored: reading fails, the others work.
void ignore_stops_by_terminal() {
  signal(SIGTTOU, SIG_IGN);
  signal(SIGTTIN, SIG_IGN);
}

void prepare_process() {
  ignore_stops_by_terminal();
  restore_worker_signal_defaults();
  set_parent_death_signal(bound("_SIGKILL"_n));
  end_if_orphaned();
  start_owned_process_group();
  import_from("quillmere.simulation.backtest_timing", "clear_recorded_backtest_timings")();
}

}  // namespace

Function<void(Ref, Ref, Ref, Ref, Ref, Ref)> worker_main{
    "_worker_main(job_queue, result_queue, simulate, timeout_seconds, started_queue=None, *, "
    "process_priority=_search_settings.DEFAULT_PROCESS_PRIORITY)",
    [](Ref job_queue, Ref result_queue, Ref simulate, Ref timeout, Ref start_queue, Ref priority) {
  prepare_process();
  const Answers answers{result_queue};
  bool has_priority = false;
  for (;;) {
    const Object message = job_queue.call("get"_n);
    if (message.is_none()) break;
    const Job job{message};
    if (!has_priority && !take_priority(priority, job, answers)) return;
    has_priority = true;
    announce(job, start_queue, answers);
    answer_in_time(job, simulate, timeout, answers);
  }
}};

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> worker_entry{
    "_worker_entry(job_queue, result_queue, simulate, timeout_seconds, started_queue, "
    "process_priority)",
    [](Ref job_queue, Ref result_queue, Ref simulate, Ref timeout, Ref start_queue, Ref priority) {
  return bound("_worker_main"_n)(job_queue, result_queue, simulate, timeout,
                                 "started_queue"_k = start_queue, "process_priority"_k = priority);
}};

}  // namespace tarnwick
