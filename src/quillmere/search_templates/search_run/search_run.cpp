/*
 * Holds what self-evaluating templates share: reading the stop event and job count, reporting a
 * reduced worker count, and making classes that lock after construction. For the lock,
 * `template_class` reserves `_frozen`, the constructor sets it through `store`, and
 * `set_unless_frozen` refuses later assignments.
 */
#include "search_run.hpp"

namespace search_run {

bool is_set(Ref stop_event) { return !stop_event.is_none() && stop_event.call("is_set"_n).truth(); }

Object requested_jobs(Ref context) {
  const Object one = to_object(1);
  const Object jobs =
      if_readable([&] { return to_int(context.attr_or("_n_jobs"_n, one)); }).value_or(one);
  // Values below one, such as 0 or -1, become 1, as does a missing or unreadable one.
  return jobs.less(one) ? one : jobs;
}

void log_worker_count(Ref resolution, Ref context, const char* scope) {
  bound("_tarnwick"_n)
      .call("log_worker_count_reduction"_n, bound("_engine"_n).attr("logger"_n), resolution,
            "scope"_k = scope, "cache_owner"_k = context,
            "detail"_k =
                "public search n_jobs remains unchanged; this cap applies only to child evaluator "
                "processes spawned for this candidate batch");
}

ClassBody template_class(const char* name, std::initializer_list<const char*> settings) {
  // Copies and unpickled templates are filled slot by slot, in this order.
  const Object slots = make_list();
  for (const char* setting : settings) append(slots, setting);
  append(slots, "_frozen");
  ClassBody body{name};
  body.set("__slots__", to_tuple(slots));
  body.set("_quillmere_manages_evaluation", true);
  return body;
}

void set_unless_frozen(Ref self, Ref name, Ref value, const char* kind) {
  // An unset slot reads as false, so a copy can be filled until `_frozen` arrives.
  if (self.attr_or("_frozen"_n, Py_False).truth())
    raise(PyExc_AttributeError, kind, " template configuration is immutable");
  store(self, name, value);
}

}  // namespace search_run
