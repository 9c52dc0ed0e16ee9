// What an observer is told about a lookup: numbers that describe it, never the names themselves.
// This package comes without a telemetry backend, so that every observer is refused, until someone
// binds other functions to the two hooks.

#include "catalog.hpp"

namespace gristhollow {
namespace {

const Global surface{"_GRISTHOLLOW_SURFACE"};
// record_observation goes through this module name instead of calling record_surface_observation
// itself, so that a function bound to the name later takes effect.
const Global record_hook{"_record_surface_observation"};

}  // namespace

Function<void(Ref)> telemetry_unavailable{
    "_quillmere_sdk_internal_telemetry_unavailable(observer: Any) -> None", [](Ref observer) {
  // None means that nobody observes and passes silently. Whatever else is given raises, even a
  // false value such as 0.
  if (!observer.is_none())
    raise(PyExc_RuntimeError,
          "internal telemetry observers are unavailable in Quillmere SDK companion modules");
}};

// With None it has nothing to flush and returns; a real observer is refused just as when
// recording.
Function<void(Ref)> flush_surface_observer{"flush_surface_observer_sync(observer: Any) -> None",
                                           [](Ref observer) { telemetry_unavailable(observer); }};

// Surface, behaviour, value and tags are ignored here. They are in the signature so that a
// replacement for the hook receives them.
Function<void(Ref, Ref, Ref, Ref, Ref)> record_surface_observation{
    "record_surface_observation(observer: Any, *, surface: str, behaviour: str, value: float, "
    "tags: Mapping[str, Any] | None = None) -> None",
    [](Ref observer, Ref, Ref, Ref, Ref) { telemetry_unavailable(observer); }};

// Builds a new dict per call. get_engine_definition calls it with the name alone before the
// lookup, then with either the result or the error.
Function<Object(Ref, Ref, Ref, Ref)> lookup_shape_tags{
    "_engine_definition_lookup_shape_tags(registered_name: Any, *, "
    "result: EngineDefinition | None = None, status: str | None = None, "
    "error: BaseException | None = None) -> dict[str, Any]",
    [](Ref registered_name, Ref result, Ref status, Ref error) {
  const bool named_by_text = is_text(registered_name);
  // The name itself stays out. "abc" gives 1, 1 and 3; the number 7 gives 1, 0 and 0; None gives
  // 0, 0 and 0. The size is taken of text only, as other values need not have one.
  Object tags =
      make_dict("registered_name_present_shape"_k = int{!registered_name.is_none()},
                "registered_name_text_shape"_k = int{named_by_text},
                "registered_name_length_shape"_k = named_by_text ? registered_name.size() : 0);
  // The counts, including that of the whole catalog, are added only after a successful lookup;
  // otherwise these keys are absent instead of zero.
  if (!result.is_none()) {
    const Object engine_type = result.attr("engine_type"_n);
    const auto count = [result](Ref field) { return result.attr(field).size(); };
    const Object shapes = make_dict(
        {"definition_count_shape"_k = catalog.get().size(), "result_present_shape"_k = 1,
         "result_cost_engine_shape"_k = int{engine_type.equals("cost"_n)},
         "result_pnl_engine_shape"_k = int{engine_type.equals("pnl"_n)},
         "default_param_count_shape"_k = count("default_params"_n),
         "required_liquidity_feature_count_shape"_k = count("required_liquidity_features"_n),
         "column_label_count_shape"_k = count("column_labels"_n),
         "breakdown_label_count_shape"_k = count("breakdown_labels"_n),
         "warmup_key_count_shape"_k = count("warmup_metadata"_n)});
    checked(PyDict_Update(tags.get(), shapes.get()));
  }
  if (!status.is_none()) tags.set_item("status"_n, status);
  // Even the type of the error is told only by the length of its name: a KeyError gives 8.
  if (!error.is_none())
    tags.set_item("error_type_length_shape"_n, Ref{error.type()}.attr("__name__"_n).size());
  return tags;
}};

Function<Object(Ref, Ref, Ref, Ref)> record_observation{
    "_record_gristhollow_observation(observer: Any, *, behaviour: str, value: float, "
    "tags: Mapping[str, Any] | None = None) -> Any",
    [](Ref observer, Ref behaviour, Ref value, Ref tags) {
  // The surface is filled in here, so callers supply only what differs between observations.
  return record_hook(observer, "surface"_k = surface.get(), "behaviour"_k = behaviour,
                     "value"_k = value, "tags"_k = tags);
}};

}  // namespace gristhollow
