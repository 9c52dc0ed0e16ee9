// What has to happen when a scope is left, also when an error or the end of the process
// leaves it. An interrupt (Ctrl-C, or what another signal's handler raises) neither breaks it off
// before it begins nor gets lost in it.
#pragma once

#include "object.hpp"

#include <cxxabi.h>
#include <unistd.h>

namespace host {

namespace detail {

// A thread that the interpreter ends in the middle of `act` cannot be unwound through the
// destructor that called it; it waits here for the end of the process instead.
template <class Act>
void run_to_the_end(Act act) noexcept {
  try {
    act();
  } catch (const abi::__forced_unwind&) {
    for (;;) pause();
  }
}

// What an interrupt that waits for the interpreter's next check raises, or null.
Object waiting_interrupt();

// After a clean-up: sets the error that was on its way out, if any, and passes an interrupt on.
void resume(PyObject* error, Object interrupt);

}  // namespace detail

// Runs `act` from a destructor, as a `finally` block would. An error that is set stays set; an
// ordinary one that `act` raises is reported and dropped. An interrupt takes the place of the
// error that is set; without one it comes at the interpreter's next check, which is no later than
// the return to the caller. Does nothing on a thread that the interpreter has let go.
template <class Act>
void finally(Act act) noexcept {
  if (!attached()) return;
  PyObject* const error = PyErr_GetRaisedException();
  detail::run_to_the_end([&] {
    Object interrupt = detail::waiting_interrupt();
    try {
      act();
    } catch (const Error&) {  // looked at by `resume`
    }
    detail::resume(error, std::move(interrupt));
  });
}

// While one lives on the main thread, the signals that the program handles wait: for what must not
// break off between doing something and taking note of it, and where what a handler raises would be
// taken for an error of the step that it came in.
class Uninterrupted {
 public:
  Uninterrupted();
  ~Uninterrupted();
  Uninterrupted(const Uninterrupted&) = delete;
  Uninterrupted& operator=(const Uninterrupted&) = delete;

 private:
  void let_go();

  std::uint64_t held_ = 0;  // a bit for each signal
  bool holds_;
};

// Rises with each signal that comes while an `Uninterrupted` lives, also in `interruptible` code.
std::uint64_t interrupts_seen();

namespace detail {

bool open_to_interrupts();  // whether they were held
// Handles those that have come before. An error that is set stays so, or becomes the context of
// what a handler raises.
void hold_interrupts_again();

}  // namespace detail

// Runs a caller's code, during which signals are handled as they come.
template <class Act>
auto interruptible(Act act) {
  if (!detail::open_to_interrupts()) return act();
  try {
    if constexpr (std::is_void_v<decltype(act())>) {
      act();
      detail::hold_interrupts_again();
    } else {
      auto result = act();
      detail::hold_interrupts_again();
      return result;
    }
  } catch (const Error&) {
    detail::hold_interrupts_again();
    throw;
  }
}

// Handles the signals that wait, and raises what a handler raises.
void let_interrupts_in();

// Holds one of the host's locks (anything with acquire and release) while the scope lasts.
class Locked {
 public:
  explicit Locked(Ref lock) : lock_(lock) { lock_.call("acquire"_n); }
  ~Locked() {
    finally([this] { lock_.call("release"_n); });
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
    finally([this] { resource_.call("close"_n); });
  }
  Closing(const Closing&) = delete;
  Closing& operator=(const Closing&) = delete;

 private:
  Object resource_;
};

}  // namespace host
