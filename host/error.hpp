// Raising and catching the interpreter's errors.
#pragma once

#include "convert.hpp"

#include <initializer_list>
#include <source_location>

namespace host {

// Raises an exception object. What is being handled at this moment becomes its context.
[[noreturn]] void raise_object(Ref exception);
[[noreturn]] void raise_from(Ref cause, Ref exception);  // `raise … from cause`; None for no cause

// raise(PyExc_ValueError, "port ", number, " is taken")
[[noreturn]] void raise(PyObject* type, Pieces message);
template <class... A>
[[noreturn]] void raise(PyObject* type, A&&... message) {
  detail::check_order<A...>();
  raise(type, Pieces{message...});
}

[[noreturn]] void raise_system_error();  // the OSError of the system call that has just failed

// The error of a catch block, marked as being handled until the scope ends: it is the context
// of what is raised meanwhile, and what a logger shows for exc_info.
//
//   } catch (const Error&) {
//     const Caught error;
//     if (!error.is(PyExc_OSError)) error.rethrow();
class Caught {
 public:
  Caught();
  ~Caught();
  Caught(const Caught&) = delete;
  Caught& operator=(const Caught&) = delete;

  Ref value() const { return error_; }
  bool is(Ref classes) const;  // a class, or a tuple of classes
  [[noreturn]] void rethrow() const;

 private:
  Object error_;
  Object outer_;
};

using Place = std::source_location;

// Names a function in the traceback of the error that has just left it. What follows the name in
// `declaration` is ignored.
void add_to_traceback(std::string_view declaration, Place place);

// Runs `last` however `first` ends. An error of `last` takes the place of the first one, which
// becomes its context.
template <class First, class Last>
void run_both(First first, Last last) {
  try {
    first();
  } catch (const Error&) {
    const Caught error;
    last();
    error.rethrow();
  }
  last();
}

// What `act` returns, or nothing when it raised one of `kinds`.
template <class Act>
auto attempt(std::initializer_list<PyObject*> kinds, Act act) -> std::optional<decltype(act())> {
  try {
    return act();
  } catch (const Error&) {
    for (PyObject* kind : kinds) {
      if (PyErr_ExceptionMatches(kind)) {
        PyErr_Clear();
        return std::nullopt;
      }
    }
    throw;
  }
}

// What `read` makes of a value that a caller gave, or nothing when it is not of a readable kind.
template <class Read>
auto if_readable(Read read) {
  return attempt({PyExc_TypeError, PyExc_ValueError, PyExc_OverflowError}, read);
}

// The same, except that a value that cannot be read is refused: by a `type` with the text that
// `complaint` makes of the error, which becomes the cause.
template <class Read, class Complaint>
auto read_or_refuse(Read read, PyObject* type, Complaint complaint) {
  try {
    return read();
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_TypeError) && !error.is(PyExc_ValueError) && !error.is(PyExc_OverflowError))
      error.rethrow();
    raise_from(error.value(), Ref{type}(complaint(error.value())));
  }
}

}  // namespace host
