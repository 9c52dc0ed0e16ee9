/*
 * Defines the records and the error that cleanup reports with, and finds for a worker the
 * authority that holds its lock, its group and its exit. An exit code that has been read is noted
 * in the authority, so the answer remains available after the process object is closed. Closing
 * builds on that: it reads the exit code first and marks the worker closed only when the close
 * went through. Errors that cleanup has to expect become log lines or texts here, while others
 * pass through.
 */
#include "cleanup_records.hpp"

#include "outside.hpp"

namespace tarnwick {

Record process_cleanup_worker_result{
    "ProcessCleanupWorkerResult(process_name: str, leader_pid: int | None, "
    "process_group_id: int | None, leader_reaped_before_cleanup: bool, "
    "process_alive: bool | None, process_group_alive: bool | None, complete: bool)",
    {.frozen = true}};

Record process_cleanup_result{
    "ProcessCleanupResult(workers: tuple[ProcessCleanupWorkerResult, ...], complete: bool = True)\n"
    "Proof that every supplied worker and owned group completed cleanup.",
    {.frozen = true}};

// Not frozen, because cleanup writes to it as it learns more. Without eq, two authorities are
// equal only if they are the same object. The RLock lets the thread that holds it enter again.
Record process_cleanup_authority_record{
    "_ProcessCleanupAuthority(process: Any, context: Any = None, process_pid: int | None = None, "
    "lock: Any = field(default_factory=threading.RLock), "
    "owned_process_group: _OwnedProcessGroup | None = None, anchor_process: Any = None, "
    "identity_capture_attempted: bool = False, leader_reaped: bool = False, "
    "process_closed: bool = False, process_exitcode: int | None = None, "
    "cleanup_attempts: int = 0, cleanup_complete: bool = False, "
    "cleanup_result: ProcessCleanupWorkerResult | None = None)",
    {.eq = false}};

Object make_process_cleanup_error() {
  static Method init{
      "ProcessCleanupError.__init__(self, failures, *, reasons=(), cleanup_result=None)",
      [](Ref self, Ref failures, Ref reasons, Ref cleanup_result) {
    std::vector<Object> texts;
    for (const Object& reason : iterate(reasons)) texts.push_back(to_text(reason));
    self.set_attr("failures"_n, to_tuple(failures));
    self.set_attr("reasons"_n, to_tuple(to_object(texts)));
    self.set_attr("cleanup_result"_n, cleanup_result);
    // Reasons "a" and "b" give "process cleanup failed: a; b"; without any, the message ends in
    // "cleanup remained incomplete".
    const Object joined = "; "_n.call("join"_n, texts);
    const Ref told = joined.truth() ? Ref{joined} : "cleanup remained incomplete"_n;
    Ref{PyExc_RuntimeError}.call("__init__"_n, self, text("process cleanup failed: ", told));
  }};
  // As a RuntimeError it also falls under _PROCESS_CLEANUP_EXCEPTIONS, so a try_step() around code
  // that raises it reports it and does not pass it on.
  return ClassBody{"ProcessCleanupError",
                   "Ownership setup failed or worker/group cleanup could not be proved."}
      .methods(init)
      .make({PyExc_RuntimeError});
}

namespace {

Object error_with(Ref reason) {
  return bound("ProcessCleanupError"_n)({make_tuple(), "reasons"_k = make_tuple(reason)});
}

}  // namespace

void raise_cleanup_error(Ref reason) { raise_object(error_with(reason)); }
void raise_cleanup_error(Ref reason, Ref cause) { raise_from(cause, error_with(reason)); }

Object name_of(Ref process) {
  const Object name = process.find_attr("name"_n);
  return name ? name : Ref{process.type()}.attr("__name__"_n);
}

Function<Object(Ref)> process_label{"_process_label(process)", [](Ref process) {
  return text({name_of(process), " (pid=", to_repr(process.attr_or("pid"_n, None)), ")"});
}};

bool is_owned_worker(Ref process) { return process.isinstance(bound("_OwnedWorkerProcess"_n)); }

Function<bool(Ref)> is_process_started{"_is_process_started(process)", [](Ref process) {
  return !process.attr_or("pid"_n, None).is_none();
}};

Function<Object(Ref)> process_cleanup_authority{"_process_cleanup_authority(process)",
                                                [](Ref process) {
  if (is_owned_worker(process)) return process.attr("_cleanup_authority"_n);
  const Ref place = "_quillmere_process_cleanup_authority"_n;
  const Object known = process.attr_or(place, None);
  // Anything of another type under that name is ignored, and a fresh record takes its place.
  if (known.isinstance(process_cleanup_authority_record.type())) return known;
  const Object fresh = process_cleanup_authority_record(process);
  // An object that accepts no new attributes still gets a record, but then each call makes another
  // one with a lock of its own.
  attempt({PyExc_AttributeError, PyExc_TypeError}, [&] {
    process.set_attr(place, fresh);
    return true;
  });
  return fresh;
}};

void record_exit(Ref authority, Ref exitcode) {
  authority.set_attr("leader_reaped"_n, true);
  authority.set_attr("process_exitcode"_n, to_int(exitcode));
}

Function<Object(Ref)> process_exitcode{"_process_exitcode(process)", [](Ref process) {
  const Object authority = process_cleanup_authority(process);
  // A closed multiprocessing process raises ValueError when asked for its exitcode, so the noted
  // one answers.
  if (authority.attr("process_closed"_n).truth()) return authority.attr("process_exitcode"_n);
  const auto read = [&] {
    const Object exitcode = process.attr_or("exitcode"_n, None);
    // Only None means that there is no code yet; 0 is a code like the others and is noted too.
    if (!exitcode.is_none()) record_exit(authority, exitcode);
    return exitcode;
  };
  // An expected error is logged and also answers None, so None does not prove that the worker
  // still runs.
  return try_step(read, [&](Ref error) {
    warn("Could not inspect process exitcode: %s: %s", process_label(process), error);
  }).value_or(None);
}};

bool is_expected(const Caught& error) { return error.is(bound("_PROCESS_CLEANUP_EXCEPTIONS"_n)); }

Object cleanup_failure(const char* action, Ref process, Ref phase, Ref error) {
  return text("failed to ", action, " ", process_label(process), " during ", phase, ": ", error);
}

Function<Object(Ref, Ref)> close_reaped_process{"_close_reaped_process(process, *, phase)",
                                                [](Ref process, Ref phase) {
  const Object authority = process_cleanup_authority(process);
  if (authority.attr("process_closed"_n).truth()) return make_tuple();
  // The exit code is asked for first, so a worker that is not an owned one is still collected and
  // noted, though not closed here.
  if (process_exitcode(process).is_none() || !is_owned_worker(process)) return make_tuple();
  const Object close = process.find_attr("close"_n);
  if (!close || !is_callable(close)) return make_tuple();

  // An empty tuple means only that no close failed; a worker that is still running gives the same
  // answer.
  Object failures = make_tuple();
  const bool closed = try_step([&] { close(); }, [&](Ref error) {
    failures = make_tuple(cleanup_failure("close", process, phase, error));
  });
  // Set only after a close that succeeded, so a later call tries a failed one again.
  if (closed) authority.set_attr("process_closed"_n, true);
  return failures;
}};

}  // namespace tarnwick
