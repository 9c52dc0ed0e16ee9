// What cleanup knows about a worker, what it reports in the end, and the error of an end that
// could not be proved.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Record process_cleanup_worker_result;  // the outcome for one worker
extern Record process_cleanup_result;         // of a whole cleanup, when all are gone
extern Record process_cleanup_authority_record;

Object make_process_cleanup_error();  // the class ProcessCleanupError

// ProcessCleanupError with nothing but a reason.
[[noreturn]] void raise_cleanup_error(Ref reason);
[[noreturn]] void raise_cleanup_error(Ref reason, Ref cause);

Object name_of(Ref process);  // its own, or that of its type

// "NAME (pid=PID)"
extern Function<Object(Ref)> process_label;

bool is_owned_worker(Ref process);

extern Function<bool(Ref)> is_process_started;

// The one record of what is known about a worker, and its lock. Whoever observes, signals, waits
// for, collects or closes the worker holds that lock.
extern Function<Object(Ref)> process_cleanup_authority;

// Notes an exit code that the host has collected.
void record_exit(Ref authority, Ref exitcode);

// The exit code, or None while it is not known. Reading it collects an ended worker.
extern Function<Object(Ref)> process_exitcode;

// Closes the process object of a collected worker; the failure's text, if there is one, in a tuple.
extern Function<Object(Ref, Ref)> close_reaped_process;

// "failed to ACTION WORKER during PHASE: ERROR"
Object cleanup_failure(const char* action, Ref process, Ref phase, Ref error);

// Whether an error is one that a step of cleanup has to expect.
bool is_expected(const Caught& error);

// Runs a step that may fail in the ways that cleanup has to expect: then `report` gets the error,
// and there is no result (false for a step that has none).
template <class Step, class Report>
auto try_step(Step step, Report report) {
  using Result = decltype(step());
  constexpr bool answers = !std::is_same_v<Result, void>;
  try {
    if constexpr (answers) {
      return std::optional<Result>{step()};
    } else {
      step();
      return true;
    }
  } catch (const Error&) {
    const Caught error;
    if (!is_expected(error)) error.rethrow();
    report(error.value());
    if constexpr (answers)
      return std::optional<Result>{};
    else
      return false;
  }
}

}  // namespace tarnwick
