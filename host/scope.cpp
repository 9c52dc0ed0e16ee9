#include "scope.hpp"

namespace host::detail {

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

}  // namespace host::detail
