// What has to happen when a scope is left, also when an error or the end of the process
// leaves it.
#pragma once

#include "object.hpp"

#include <cxxabi.h>
#include <unistd.h>

namespace host {

// Runs `act` from a destructor. A thread that the interpreter ends in the middle of it cannot
// be unwound through a destructor; it waits here for the end of the process instead.
template <class Act>
void finally(Act act) noexcept {
  if (!attached()) return;
  try {
    act();
  } catch (const Error&) {
    PyErr_WriteUnraisable(nullptr);
  } catch (const abi::__forced_unwind&) {
    for (;;) pause();
  }
}

// Keeps the error that is set (if any) out of the way of what a destructor does.
class SavedError {
 public:
  SavedError() : error_(PyErr_GetRaisedException()) {}
  ~SavedError() {
    if (error_ != nullptr && attached()) PyErr_SetRaisedException(error_);
  }
  SavedError(const SavedError&) = delete;
  SavedError& operator=(const SavedError&) = delete;

 private:
  PyObject* error_;
};

// Holds one of the host's locks (anything with acquire and release) while the scope lasts.
class Locked {
 public:
  explicit Locked(Ref lock) : lock_(lock) { lock_.call("acquire"_n); }
  ~Locked() {
    finally([this] {
      SavedError error;
      lock_.call("release"_n);
    });
  }
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;

 private:
  Object lock_;
};

// `with` for a file, a listing or anything else that only has to be closed.
class Closing {
 public:
  explicit Closing(Ref resource) : resource_(resource) {}
  ~Closing() {
    finally([this] {
      SavedError error;
      resource_.call("close"_n);
    });
  }
  Closing(const Closing&) = delete;
  Closing& operator=(const Closing&) = delete;

 private:
  Object resource_;
};

}  // namespace host
