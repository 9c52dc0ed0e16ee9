// What the catalog keeps of an engine.

#include "catalog.hpp"

namespace gristhollow {
namespace {

// Runs as the last step of constructing a definition, so one that breaks a rule is never handed
// out. The engine type is checked first because the last two rules depend on it.
Method check_fields{"EngineDefinition.__post_init__(self) -> None", [](Ref self) {
  const Object engine_type = self.attr("engine_type"_n);
  if (!engine_types.get().contains(engine_type))
    raise(PyExc_ValueError, {"EngineDefinition engine_type must be one of ", to_repr(engine_types),
                             "; got ", to_repr(engine_type)});
  const Object registered_name = self.attr("registered_name"_n);
  // Checked before the label and the factory, since their messages quote this name to say which
  // engine is at fault.
  if (!registered_name.truth())
    raise(PyExc_ValueError, "EngineDefinition.registered_name must be non-empty");
  if (!self.attr("name"_n).truth())
    raise(PyExc_ValueError, "EngineDefinition.name must be non-empty");
  if (!self.attr("display_label"_n).truth())
    raise(PyExc_ValueError, "EngineDefinition for ", to_repr(registered_name),
          " must declare a non-empty display_label");
  if (!is_callable(self.attr("factory"_n)))
    raise(PyExc_TypeError, "EngineDefinition.factory for ", to_repr(registered_name),
          " must be callable");
  // Labels belong to one kind each: column_labels to PnL engines, breakdown_labels to cost
  // engines. The test is for content, so the empty tuple that register_class passes for the other
  // kind is accepted.
  if (engine_type.equals("pnl"_n) && self.attr("breakdown_labels"_n).truth())
    raise(PyExc_ValueError, "PnL engine ", to_repr(registered_name),
          " must not declare breakdown_labels; use column_labels instead");
  if (engine_type.equals("cost"_n) && self.attr("column_labels"_n).truth())
    raise(PyExc_ValueError, "Cost engine ", to_repr(registered_name),
          " must not declare column_labels; use breakdown_labels instead");
}};

// The factory is left out, since a callable has no JSON form. The tuples of the definition come
// out as lists.
Method describe{
    "EngineDefinition.to_dict(self) -> dict[str, Any]\n"
    "Return the JSON-ready form for SDK and API consumers.",
    [](Ref self) {
  const Object result = make_dict();
  for (const Ref field : {"registered_name"_n, "name"_n, "display_label"_n, "engine_type"_n})
    result.set_item(field, self.attr(field));
  result.set_item("default_params"_n, to_dict(self.attr("default_params"_n)));
  for (const Ref field : {"required_liquidity_features"_n, "column_labels"_n, "breakdown_labels"_n})
    result.set_item(field, to_list(self.attr(field)));
  // Converted at every depth, whereas default_params above is turned into a dict at its top level
  // only.
  result.set_item("warmup_metadata"_n, normalize_for_json(self.attr("warmup_metadata"_n)));
  return result;
}};

}  // namespace

Record engine_definition{
    "EngineDefinition(registered_name: str, name: str, display_label: str, engine_type: str, "
    "factory: Callable[[], Any], default_params: Mapping[str, Any] = field(default_factory=dict), "
    "required_liquidity_features: tuple[str, ...] = (), column_labels: tuple[str, ...] = (), "
    "breakdown_labels: tuple[str, ...] = (), "
    "warmup_metadata: Mapping[str, Any] = field(default_factory=dict))\n"
    "One engine entry in the simulator engine catalog.",
    {.frozen = true},
    [](ClassBody& body) { body.methods(check_fields, describe); }};

Function<Object(Ref)> normalize_for_json{"_normalize_for_json(value: Any) -> Any",
                                         [](Ref value) -> Object {
  // The function calls itself once per level of nesting, and a value that contains itself has no
  // last level, so the descent needs a bound.
  const RecursionGuard guard;
  if (is_mapping(value)) {
    Object result = make_dict();
    for (const auto [key, item] : entries(value)) {
      // JSON objects have text keys only, so the key 1 becomes "1". If the mapping also holds "1",
      // the two share one place and the later entry wins.
      const Object name = is_text(key) ? Object{key} : to_text(key);
      result.set_item(name, normalize_for_json(item));
    }
    return result;
  }
  // Text, numbers, None and other types, sets among them, are returned untouched. Lists and tuples
  // are rebuilt as lists: (1, (2, 3)) becomes [1, [2, 3]].
  if (!is_list_or_tuple(value)) return value;
  Object result = make_list();
  for (const Object& item : iterate(value)) append(result, normalize_for_json(item));
  return result;
}};

}  // namespace gristhollow
