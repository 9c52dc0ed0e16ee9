// The template as callers see it: its settings, and the choice between evaluating the graphs
// itself and only yielding them.

#include "halvaric.hpp"
#include "search_run.hpp"

using search_run::set_unless_frozen;
using search_run::store;

namespace halvaric {

namespace {

const Global template_class{"_HalvaricTemplate"};

}  // namespace

// One message serves both refusals: a value that `to_int` cannot read, and one below 1. So 0 is
// refused and 1 passes. The result is the parsed integer, not the value as given.
Function<Object(Ref, Ref)> positive_int{"_positive_int(value, name)", [](Ref value, Ref name) {
  const Object refusal = text("halvaric ", name, " must be a positive integer");
  Object parsed =
      read_or_refuse([&] { return to_int(value); }, PyExc_ValueError, [&](Ref) { return refusal; });
  if (less(parsed, 1)) raise(PyExc_ValueError, refusal);
  return parsed;
}};

Function<Object(Ref, Ref)> positive_float{"_positive_float(value, name)", [](Ref value, Ref name) {
  const Object refusal = text("halvaric ", name, " must be positive");
  const double parsed = read_or_refuse([&] { return to_double(value); }, PyExc_ValueError,
                                       [&](Ref) { return refusal; });
  // Written so that a value that is not a number is refused, too.
  if (!(parsed > 0.0)) raise(PyExc_ValueError, refusal);
  return to_object(parsed);
}};

// Each lookup has a default, so a context without `_backtester` gives None, then None again for
// `run_backtest`, which is not callable: the answer is false and no attribute error arises.
Function<bool(Ref)> can_run_managed{"_can_run_managed_halvaric(ctx)", [](Ref context) {
  if (!context.attr_or("_quillmere_runtime_search"_n, Py_False).truth()) return false;
  return is_callable(context.attr_or("_backtester"_n, None).attr_or("run_backtest"_n, None));
}};

namespace {

// Called as a caller would, with just these arguments: either may have been replaced.
template <class... Template>
Object run(Ref context, Template&&... settings) {
  // Settings matter only to the managed run. The plain generator gets the context alone, so batch
  // size and timeout have no effect there.
  if (can_run_managed(context))
    return bound("_run_managed_halvaric"_n)(context, std::forward<Template>(settings)...);
  return bound("_halvaric_graphs"_n)(context);
}

Method template_init{
    "_HalvaricTemplate.__init__(self, *, batch_size=_search_settings.DEFAULT_BATCH_SIZE, "
    "process_timeout_seconds=_search_settings.DEFAULT_PROCESS_TIMEOUT_SECONDS)",
    [](Ref self, Ref batch_size, Ref timeout) {
  // `store` goes past the class's own `__setattr__`. Freezing comes last, after both values have
  // passed their checks; if one is refused, the error leaves the constructor with `_frozen` still
  // false.
  store(self, "_frozen"_n, false);
  store(self, "_batch_size"_n, positive_int(batch_size, "batch_size"_n));
  store(self, "_process_timeout_seconds"_n, positive_float(timeout, "process_timeout_seconds"_n));
  store(self, "_frozen"_n, true);
}};

Method template_setattr{
    "_HalvaricTemplate.__setattr__(self, name, value)",
    [](Ref self, Ref name, Ref value) { set_unless_frozen(self, name, value, "halvaric"); }};

Method template_batch_size{"_HalvaricTemplate.batch_size(self)",
                           [](Ref self) { return self.attr("_batch_size"_n); }};

Method template_timeout{"_HalvaricTemplate.process_timeout_seconds(self)",
                        [](Ref self) { return self.attr("_process_timeout_seconds"_n); }};

// The template passes itself as the settings, so the managed run can read them from its
// properties.
Method template_call{"_HalvaricTemplate.__call__(self, ctx)",
                     [](Ref self, Ref context) { return run(context, self); }};

}  // namespace

// The slot names must match those that the constructor stores and the properties read. A further
// setting needs a slot, a `store` and a property.
Object make_template_class() {
  return search_run::template_class("_HalvaricTemplate",
                                    {"_batch_size", "_process_timeout_seconds"})
      .methods(template_init, template_setattr)
      .property(template_batch_size)
      .property(template_timeout)
      .methods(template_call)
      .make();
}

Function<Object(Ref, Ref)> with_config{
    "with_config(*, batch_size=_search_settings.DEFAULT_BATCH_SIZE, "
    "process_timeout_seconds=_search_settings.DEFAULT_PROCESS_TIMEOUT_SECONDS)",
    [](Ref batch_size, Ref timeout) {
  // Nothing is checked here: the constructor refuses bad settings, so they fail now and not when
  // the search starts.
  return template_class("batch_size"_k = batch_size, "process_timeout_seconds"_k = timeout);
}};

// Unlike a configured template, this passes no settings on, so the managed run is called with the
// context alone.
Function<Object(Ref)> default_template{
    "halvaric(ctx)\n"
    "Yield random-weighted SIGNAL graphs from readable strategy code.",
    [](Ref context) { return run(context); }};

Function<Object(Ref)> analyze{"analyze_halvaric(ctx)",
                              [](Ref context) { return support("analyze_halvaric"_n, context); }};

}  // namespace halvaric
