#include "scope.hpp"

#include "kinds.hpp"
#include "module.hpp"

#include <sched.h>
#include <atomic>
#include <cerrno>
#include <csignal>

namespace host {

namespace {

struct sigaction usual_actions[NSIG];
// The process whose signals wait, if any. One that is forked from it handles its own.
std::atomic<pid_t> holder = 0;
std::atomic<std::uint64_t> waiting = 0;
std::atomic<std::uint64_t> seen = 0;
std::atomic<int> arriving = 0;  // signals that other threads are taking note of at this moment

constexpr std::uint64_t bit(int signal) { return std::uint64_t{1} << (signal - 1); }

bool are_held() { return holder == getpid(); }

void take_note(int signal) {
  const int before = errno;
  ++arriving;
  ++seen;
  if (are_held())
    waiting |= bit(signal);
  else
    usual_actions[signal].sa_handler(signal);
  --arriving;
  errno = before;
}

// Sets whose signals wait. The system may hand a signal to any thread: one that still goes by what
// was true before is waited for. A process that was forked in that moment waits in vain, and soon
// goes on.
void set_holder(pid_t process) {
  holder = process;
  for (int looks = 0; arriving != 0 && looks < 1000; ++looks) sched_yield();
}

// The signals for which the program has a handler that can raise, without those that come to
// `take_note` already: in a caller's code, or in a process that was forked meanwhile.
std::uint64_t handled_signals() {
  std::uint64_t handled = 0;
  for (int signal = 1; signal < NSIG; ++signal) {
    struct sigaction now;
    if (sigaction(signal, nullptr, &now) != 0 || now.sa_handler == SIG_DFL ||
        now.sa_handler == SIG_IGN || now.sa_handler == take_note || (now.sa_flags & SA_SIGINFO) ||
        !is_callable(import_from("signal", "getsignal")(signal)))
      continue;
    usual_actions[signal] = now;
    handled |= bit(signal);
  }
  return handled;
}

// Lets signals through to the program, first those that wait. The interpreter calls their handlers
// at its next check.
void pass_signals_on() {
  set_holder(0);
  const std::uint64_t come = waiting.exchange(0);
  for (int signal = 1; signal < NSIG; ++signal)
    if (come & bit(signal)) usual_actions[signal].sa_handler(signal);
}

}  // namespace

Uninterrupted::Uninterrupted() : holds_(_PyOS_IsMainThread() && !are_held()) {
  if (!holds_) return;
  held_ = handled_signals();
  for (int signal = 1; signal < NSIG; ++signal) {
    if ((held_ & bit(signal)) == 0) continue;
    struct sigaction note = usual_actions[signal];
    note.sa_handler = take_note;
    sigaction(signal, &note, nullptr);
  }
  waiting = 0;  // what a process had noted that has forked this one is not for this one
  set_holder(getpid());
  try {
    check_signals();  // one may have come before
  } catch (const Error&) {
    let_go();
    throw;
  }
}

void Uninterrupted::let_go() {
  struct sigaction now;
  for (int signal = 1; signal < NSIG; ++signal)
    if ((held_ & bit(signal)) && sigaction(signal, nullptr, &now) == 0 &&
        now.sa_handler == take_note)  // not one that the program has set meanwhile
      sigaction(signal, &usual_actions[signal], nullptr);
  pass_signals_on();
}

Uninterrupted::~Uninterrupted() {
  if (holds_) let_go();
}

void let_interrupts_in() {
  interruptible([] { check_signals(); });
}

std::uint64_t interrupts_seen() { return seen; }

namespace detail {

bool open_to_interrupts() {
  if (!_PyOS_IsMainThread() || !are_held()) return false;
  pass_signals_on();
  return true;
}

void hold_interrupts_again() {
  set_holder(getpid());
  PyObject* error = PyErr_GetRaisedException();
  const PyObject* const before = error;
  while (PyErr_CheckSignals() != 0) {  // it ends at the first handler that raises
    if (error != nullptr) _PyErr_ChainExceptions1(error);
    error = PyErr_GetRaisedException();
  }
  PyErr_SetRaisedException(error);
  if (error != before) throw Error{};
}

namespace {

int raise_again(void* interrupt) {
  PyErr_SetRaisedException(static_cast<PyObject*>(interrupt));
  return -1;
}

// Only the main thread has a next check that can be asked for.
bool postpone(Object& interrupt) {
  if (!_PyOS_IsMainThread() || Py_AddPendingCall(raise_again, interrupt.get()) != 0) return false;
  interrupt.release();
  return true;
}

}  // namespace

Object waiting_interrupt() {
  return Py_MakePendingCalls() == 0 ? Object{} : Object::adopt(PyErr_GetRaisedException());
}

void resume(PyObject* error, Object interrupt) {
  if (PyErr_ExceptionMatches(PyExc_Exception))
    PyErr_WriteUnraisable(nullptr);
  else if (PyErr_Occurred())
    interrupt = Object::adopt(PyErr_GetRaisedException());

  if (interrupt && error == nullptr && postpone(interrupt)) return;
  if (interrupt) PyErr_SetRaisedException(interrupt.release());
  if (error != nullptr)
    _PyErr_ChainExceptions1(error);
  else if (PyErr_Occurred())
    PyErr_WriteUnraisable(nullptr);
}

}  // namespace detail

}  // namespace host
