// What has to happen when a scope is left, also when an error or the end of the process leaves it,
// and what no signal may break off.
//
// The interpreter calls a program's signal handlers on its main thread, in the middle of whatever
// runs there, and they may raise anything. To hold signals means, in this order:
//
//   1. put a note in the place of each handler, which only remembers that its signal has come
//   2. call the handlers whose signals had come before
//   3. do what must not be interrupted
//   4. put all handlers back
//   5. call those whose signals have come meanwhile
//
// An interrupt, which is what a handler raises, never breaks off one of the steps: it is kept, and
// comes out after the last one. Only a caller's code in step 3 may never end: once a signal has
// waited for `patience` there, the next one of its kind lets in all that wait, which may break it
// off.
#pragma once

#include "object.hpp"

#include <unistd.h>
#include <functional>
#include <limits>
#include <memory>
#include <optional>

namespace host {

inline constexpr double patience = 2.0;  // seconds

// Runs `act` from a destructor, as a `finally` block would, while signals are held. An ordinary
// error that it raises is reported and dropped, any other is an interrupt. An error that was set
// before stays set, or becomes the context of an interrupt; without one, an interrupt comes out at
// the interpreter's next check, which is no later than the return to the caller. Does nothing on a
// thread that the interpreter has let go.
void finally(const std::function<void()>& act) noexcept;

namespace detail {
class Hold;
}

// While one lives on the main thread, signals are held: for what must not break off between doing
// something and taking note of it. An interrupt comes out as from `finally`. A step that calls a
// caller's code names the `patience`; one of ours, which has an end, needs none.
class Uninterrupted {
 public:
  explicit Uninterrupted(double patience = std::numeric_limits<double>::infinity());
  ~Uninterrupted();

 private:
  const std::unique_ptr<detail::Hold> hold_;
};

// Runs a caller's code, during which signals are handled as they come, first those that wait.
void interruptible(const std::function<void()>& act);

// Handles the signals that wait, and raises what a handler raises.
inline void let_interrupts_in() {
  interruptible([] {});
}

// Runs a caller's code that need not succeed: `report` is given an ordinary error of it, while an
// interrupt passes, whatever kind of error that is. Signals are handled as they come, unless held.
void tolerate(const std::function<void()>& act, const std::function<void(Ref)>& report);

// What a caller's code returns, or nothing when it has raised an ordinary error.
template <class Act>
auto if_it_works(Act act) {
  std::optional<decltype(act())> result;
  tolerate([&] { result = act(); }, [](Ref) {});
  return result;
}

// `with`: enters a file, a listing or anything else, and leaves it when the scope ends.
class Entered {
 public:
  explicit Entered(Ref manager);
  ~Entered();
  Entered(const Entered&) = delete;
  Entered& operator=(const Entered&) = delete;

  Ref value() const { return value_; }

 private:
  Object manager_;
  Object value_;
};

// `with` for a lock.
class Locked : public Entered {
 public:
  explicit Locked(Ref lock);
};

namespace detail {

// Runs what destructors call. A thread that the interpreter ends in the middle of it cannot be
// unwound through them: it waits here for the end of the process. No `catch` may take this while an
// error is being handled, but a destructor may, in a frame that lets exceptions pass.
template <class Act>
[[gnu::noinline]] void run_to_the_end(Act act) {
  struct Course {
    ~Course() {
      while (!is_over) pause();
    }
    bool is_over = false;
  } course;
  act();
  course.is_over = true;
}

}  // namespace detail

}  // namespace host
