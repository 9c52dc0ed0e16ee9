/*
 * Reaches the Python services that the batch code needs, such as the clock, pickling, semaphores
 * and the platform's name. Each call looks its module or function up again and keeps nothing for
 * the next, so a replaced entry takes effect at once.
 */
#include "outside.hpp"

namespace tarnwick {

double seconds(Ref name) { return to_double(bound(name)); }

double monotonic() { return to_double(bound("time"_n).call("monotonic"_n)); }

void sleep_for(double seconds) { bound("time"_n).call("sleep"_n, seconds); }

bool unreplaced(Ref module, std::initializer_list<const char*> functions) {
  for (const std::string_view name : functions) {
    // A Python function put in the place fails the exact type check, and a different builtin fails
    // the comparison with its C-level name. A missing attribute counts as replaced too.
    const Object function = module.find_attr(to_object(name));
    if (!function || !PyCFunction_CheckExact(function.get()) ||
        reinterpret_cast<PyCFunctionObject*>(function.get())->m_ml->ml_name != name)
      return false;
  }
  return true;
}

Object own_context() { return import_from("multiprocessing.context", "ForkContext")(); }

// With a count of 0 the first acquire blocks until somebody releases.
Object closed_semaphore() { return own_context().call("Semaphore"_n, 0); }

namespace {

Object pickler() { return import_from("multiprocessing.reduction", "ForkingPickler"); }

}  // namespace

Object pickled(Ref message) { return pickler().call("dumps"_n, message); }

Object unpickled(Ref message) { return pickler().call("loads"_n, message); }

std::string platform() { return from_object<std::string>(bound("sys"_n).attr("platform"_n)); }

bool on_linux() { return platform().starts_with("linux"); }

bool on_darwin() { return platform() == "darwin"; }

Object wait_for_sentinels(Ref sentinels, std::optional<double> timeout) {
  return bound("_wait_for_process_sentinels"_n)(sentinels, "timeout"_k = timeout);
}

}  // namespace tarnwick
