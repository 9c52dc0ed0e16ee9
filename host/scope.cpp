#include "scope.hpp"

#include "closure.hpp"
#include "kinds.hpp"
#include "module.hpp"

#include <chrono>
#include <csignal>
#include <map>

namespace host {

namespace {

// Whatever a program has put in the place of imports: without this no signal can be held.
Object signal_module() {
  if (Object loaded = Object::adopt(PyImport_GetModule("_signal"_n.get()))) return loaded;
  return import_module("_signal");
}

}  // namespace

// Holds signals while it lives, and keeps what is raised, or leaves that to an outer one. Within
// one that is as patient, and on other threads than the main one, it only keeps.
class detail::Hold {
 public:
  explicit Hold(double patience) : patience_(patience) {
    if (interpreter::is_main_thread() && !interpreter::is_finalizing() &&
        (current() == nullptr || current()->patience_ < patience)) {
      outer_ = std::exchange(innermost, this);
      take_note();
    } else {
      call_pending();
    }
  }

  ~Hold() {
    if (!attached()) return;
    PyObject* const error = PyErr_GetRaisedException();
    if (innermost == this) {
      takes_note_ = false;
      for (const auto& [signal, one] : replaced_) replace(signal, one.note, one.handler);
      innermost = outer_;
      if (Hold* const outer = current()) outer->keep_error([this] { raise_kept(); });
      let_in();
    }
    let_out(error);
  }

  // The one that takes note now. A process that was forked meanwhile has only a copy.
  static Hold* current() {
    if (!interpreter::is_main_thread() || innermost == nullptr) return nullptr;
    return innermost->takes_note_ && innermost->process_ == getpid() ? innermost : nullptr;
  }

  void take_note() {
    const Object handler_of = signal_module().attr("getsignal"_n);
    for (int signal = 1; signal < NSIG; ++signal) {
      const Object handler = handler_of(signal);
      const auto known = replaced_.find(signal);
      if (known != replaced_.end() && known->second.note.is(handler)) continue;
      replaced_.erase(signal);
      if (!is_callable(handler)) continue;
      const Object note = make_note(handler);
      if (replace(signal, handler, note)) replaced_.insert({signal, {handler, note}});
    }
    call_pending();
    takes_note_ = true;
  }

  // The handlers that have waited get the frame that they would get if their signal came now.
  void let_in() {
    takes_note_ = false;
    const Object frame = Ref{reinterpret_cast<PyObject*>(PyEval_GetFrame())};
    for (auto& [signal, own] : replaced_)
      if (std::exchange(own.waits_since, 0.0) != 0.0)
        keep_error([&] { own.handler(signal, frame ? Ref{frame} : None); });
  }

  // Runs `act`, and keeps what it raises; what was kept before becomes the context of that.
  template <class Act>
  bool keep_error(Act act) {
    try {
      act();
      return false;
    } catch (const Error&) {
      const Object error = Object::adopt(PyErr_GetRaisedException());
      if (kept_) PyException_SetContext(error.get(), kept_.release());
      kept_ = error;
      return true;
    }
  }

  void raise_kept() {
    if (!kept_) return;
    ++interrupts;
    PyErr_SetRaisedException(kept_.release());
    throw Error{};
  }

  // Rises before one leaves `interruptible`. Handlers run on the main thread alone.
  static inline thread_local std::uint64_t interrupts = 0;

 private:
  struct Replaced {
    Object handler;
    Object note;
    double waits_since = 0.0;  // when its signal came
  };

  // Others may find a note in place of the handler, and put it back at any time, as fork hooks do.
  static Object make_note(Ref handler) {
    return make_closure("note(signum, frame)", handler, [](Ref handler, int signal, Ref frame) {
      Hold* const hold = current();
      if (hold != nullptr && hold->can_wait(signal, handler)) return;
      interruptible([&] {
        ++interrupts;
        handler(signal, frame);
        --interrupts;  // it has raised nothing
      });
    });
  }

  bool can_wait(int signal, Ref handler) {
    const std::chrono::duration<double> now = std::chrono::steady_clock::now().time_since_epoch();
    Replaced& own = replaced_[signal];
    own.handler = handler;
    if (own.waits_since == 0.0) own.waits_since = now.count();
    return now.count() - own.waits_since < patience_;
  }

  // Puts one handler in the place of another, unless the program has set a third one there. What
  // others have put below the interpreter's handler stays. Before it exchanges its own, the
  // interpreter calls those whose signals have come. When one raises, nothing is exchanged yet.
  bool replace(int signal, Ref former, Ref by) {
    struct sigaction below;
    Object found;
    do {
      sigaction(signal, nullptr, &below);
    } while (keep_error([&] { found = signal_module().call("signal"_n, signal, by); }));
    if (is_callable(by)) sigaction(signal, &below, nullptr);
    if (!found.is(former)) replace(signal, by, found);
    return found.is(former);
  }

  void call_pending() {
    while (keep_error([] { checked(Py_MakePendingCalls()); })) {
    }
  }

  // With the error that was on its way out, or null.
  void let_out(PyObject* error) {
    const auto raise_again = [](void* kept) {
      PyErr_SetRaisedException(static_cast<PyObject*>(kept));
      return -1;
    };
    // Only the main thread has a next check that can be asked for.
    if (kept_ && error == nullptr && interpreter::is_main_thread() &&
        Py_AddPendingCall(raise_again, kept_.get()) == 0)
      kept_.release();
    if (kept_ && error != nullptr) PyException_SetContext(kept_.get(), error);
    PyErr_SetRaisedException(kept_ ? kept_.release() : error);
    if (error == nullptr && PyErr_Occurred()) PyErr_WriteUnraisable(nullptr);
  }

  static inline Hold* innermost = nullptr;

  const double patience_;
  const pid_t process_ = getpid();
  Hold* outer_ = nullptr;
  bool takes_note_ = false;
  std::map<int, Replaced> replaced_;  // by signal
  Object kept_;
};

using detail::Hold;

void finally(const std::function<void()>& act) noexcept {
  if (!attached()) return;
  detail::run_to_the_end([&] {
    PyObject* const error = PyErr_GetRaisedException();
    Hold hold{patience};
    hold.keep_error([&] {
      tolerate(act, [](Ref dropped) {
        PyErr_SetRaisedException(Py_NewRef(dropped.get()));
        PyErr_WriteUnraisable(nullptr);
      });
    });
    PyErr_SetRaisedException(error);
  });
}

Uninterrupted::Uninterrupted(double patience) : hold_(std::make_unique<Hold>(patience)) {}

Uninterrupted::~Uninterrupted() = default;

void interruptible(const std::function<void()>& act) {
  Hold* const hold = Hold::current();
  if (hold == nullptr) return act();
  run_both([&] {
    hold->let_in();
    hold->raise_kept();
    act();
  }, [&] {
    hold->take_note();
    hold->raise_kept();
  });
}

void tolerate(const std::function<void()>& act, const std::function<void(Ref)>& report) {
  const bool held = Hold::current() != nullptr;
  const Uninterrupted counting{patience};
  const auto before = Hold::interrupts;
  try {
    held ? act() : interruptible(act);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_Exception) || Hold::interrupts != before) error.rethrow();
    report(error.value());
  }
}

Entered::Entered(Ref manager) : manager_(manager), value_(manager.call("__enter__"_n)) {}

Entered::~Entered() {
  finally([this] { manager_.call("__exit__"_n, None, None, None); });
}

// The host enters a `Condition` in Python, where an interrupt may leave it locked for good.
Locked::Locked(Ref lock)
    : Entered(lock.isinstance(import_from("threading", "Condition")) ? lock.attr("_lock"_n)
                                                                     : Object{lock}) {}

}  // namespace host
