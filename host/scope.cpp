#include "scope.hpp"

#include <csignal>

namespace host {

namespace {

// Ctrl-C, and a request to end. Where the program does not handle them, they are left alone.
constexpr int interrupts[] = {SIGINT, SIGTERM};

bool are_held = false;
struct sigaction usual_actions[NSIG];
volatile std::sig_atomic_t has_come[NSIG];

void hold(int signal) {
  struct sigaction& usual = usual_actions[signal];
  sigaction(signal, nullptr, &usual);
  if (usual.sa_handler == SIG_DFL || usual.sa_handler == SIG_IGN) return;
  struct sigaction note {};
  note.sa_handler = [](int signal) { has_come[signal] = 1; };
  sigaction(signal, &note, nullptr);
}

void let_go(int signal) {
  sigaction(signal, &usual_actions[signal], nullptr);
  if (!has_come[signal]) return;
  has_come[signal] = 0;
  PyErr_SetInterruptEx(signal);
}

}  // namespace

Uninterrupted::Uninterrupted() : holds_(!are_held && _PyOS_IsMainThread()) {
  if (!holds_) return;
  check_signals();
  are_held = true;
  for (const int signal : interrupts) hold(signal);
}

Uninterrupted::~Uninterrupted() {
  if (!holds_) return;
  for (const int signal : interrupts) let_go(signal);
  are_held = false;
}

namespace detail {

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
