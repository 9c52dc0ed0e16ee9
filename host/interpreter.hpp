// What this layer takes from the interpreter's private parts, each with its reason. They may change
// with any version of it: a port to the next one begins here.
#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <cstdint>

namespace host::interpreter {

// Whether the process ends: the only sign that threads are being ended. No public function tells.
inline bool is_finalizing() { return _Py_IsFinalizing() != 0; }

// Null without the interpreter lock, where the public function ends the process.
inline PyThreadState* thread_state() { return _PyThreadState_UncheckedGet(); }

// Where signals are handled; true in a child that another thread has forked, too.
inline bool is_main_thread() { return _PyOS_IsMainThread() != 0; }

// Gives back one reference; true when it was the last, and the object is to be destroyed. Py_DECREF
// does both at once, while what a destructor destroys has to run to its end.
inline bool drop(PyObject* object) { return !_Py_IsImmortal(object) && --object->ob_refcnt == 0; }
inline void destroy(PyObject* object) { _Py_Dealloc(object); }

// What the running frame is handling: its own entry. The public functions may read that of a caller
// further out, and write it here.
inline PyObject*& handled_error() { return PyThreadState_Get()->exc_info->exc_value; }

// Adds a line to the traceback of the error that is set, without a frame of the interpreter's.
inline void add_to_traceback(const char* function, const char* file, int line) {
  _PyTraceback_Add(function, file, line);
}

// An attribute, or null when it is missing: without an AttributeError that would only be cleared.
// Negative when reading it failed.
inline int find_attribute(PyObject* object, PyObject* name, PyObject** found) {
  return _PyObject_LookupAttr(object, name, found);
}

// Changes whenever this dictionary does; no two dictionaries have the same. This is what makes the
// late look at a module's names free. Python 3.14 has no such number any more. A new one at every
// call does as well, but then the tightest loops take two to four times as long.
inline std::uint64_t version_of(PyObject* dict) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
  return reinterpret_cast<PyDictObject*>(dict)->ma_version_tag;
#pragma GCC diagnostic pop
}

// How much deeper this thread's recursion may go. The public functions count it out of line, which
// walks over large data feel.
inline int& depth_left() { return thread_state()->c_recursion_remaining; }

// separator.join(texts). The public function wants them in a list or a tuple, and making one takes
// a fifth of the time of a long listing.
inline PyObject* join(PyObject* separator, PyObject* const* texts, Py_ssize_t count) {
  return _PyUnicode_JoinArray(separator, texts, count);
}

}  // namespace host::interpreter
