#include "scope.hpp"

#include "closure.hpp"
#include "kinds.hpp"
#include "module.hpp"

#include <csignal>

namespace host {

namespace {

// All of this is the main thread's, on which the interpreter calls handlers. The program's own ones
// are replaced as any program may do it, so that others who do the same get on with it.
pid_t holder = 0;  // the process whose signals wait; one that is forked from it handles its own
PyObject* usual_handlers[NSIG];
std::uint64_t waiting = 0;
std::uint64_t seen = 0;

constexpr std::uint64_t bit(int signal) { return std::uint64_t{1} << (signal - 1); }

bool are_held() { return holder == getpid(); }

// The handler that stands in for the program's.
Ref note() {
  static PyObject* made = nullptr;
  if (made == nullptr)
    made = make_closure("note(signum, frame)", [](int signal, Ref frame) {
      ++seen;
      if (are_held())
        waiting |= bit(signal);
      else
        Ref{usual_handlers[signal]}(signal, frame);
    }).release();
  return made;
}

// Lets signals through to the program, first those that wait: their handlers are called at the
// interpreter's next check.
void pass_signals_on() {
  holder = 0;
  const std::uint64_t come = std::exchange(waiting, 0);
  for (int signal = 1; signal < NSIG; ++signal)
    if (come & bit(signal)) PyErr_SetInterruptEx(signal);
}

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

// Repeats a step that does nothing when a handler raises first. What that raised comes later.
template <class Step>
void despite_interrupts(Step step) {
  for (;;) {
    try {
      return step();
    } catch (const Error&) {
      Object interrupt = Object::adopt(PyErr_GetRaisedException());
      postpone(interrupt);
    }
  }
}

}  // namespace

Uninterrupted::Uninterrupted() : holds_(_PyOS_IsMainThread() && !are_held()) {
  if (!holds_) return;
  waiting = 0;  // what a process had noted that has forked this one is not for this one
  const Object signals = import_module("signal");
  try {
    for (int signal = 1; signal < NSIG; ++signal) {
      Object handler = signals.call("getsignal"_n, signal);
      if (!is_callable(handler) || handler.is(note())) continue;
      Object::adopt(std::exchange(usual_handlers[signal], handler.release()));
      held_ |= bit(signal);
      signals.call("signal"_n, signal, note());
    }
    check_signals();  // one may have come before
  } catch (const Error&) {
    let_go();
    throw;
  }
  holder = getpid();
}

void Uninterrupted::let_go() {
  finally([this] {
    holder = getpid();
    const Object signals = import_module("signal");
    for (int signal = 1; signal < NSIG; ++signal)
      if ((held_ & bit(signal)) &&
          signals.call("getsignal"_n, signal).is(note()))  // not one set meanwhile
        despite_interrupts([&] { signals.call("signal"_n, signal, Ref{usual_handlers[signal]}); });
    pass_signals_on();
  });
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
  PyObject* error = PyErr_GetRaisedException();
  const PyObject* const before = error;
  while (PyErr_CheckSignals() != 0) {  // it ends at the first handler that raises
    if (error != nullptr) _PyErr_ChainExceptions1(error);
    error = PyErr_GetRaisedException();
  }
  holder = getpid();
  PyErr_SetRaisedException(error);
  if (error != before) throw Error{};
}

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
