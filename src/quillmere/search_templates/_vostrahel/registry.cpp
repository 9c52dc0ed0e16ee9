#include "registry.hpp"

#include "numbers.hpp"
#include "parameters.hpp"

#include <algorithm>

namespace vostrahel {

namespace {

Object by_name(const std::vector<Object>& parameters) {
  const Object named = make_dict();
  for (const Object& parameter : parameters)
    if (const Object name = parameter.item_or("name"_n, None); is_filled_text(name))
      named.set_item(name, parameter);
  return named;
}

}  // namespace

std::optional<Object> find_registry_entry(Ref registry, Ref name) {
  const Object has = registry.attr_or("has"_n, None);
  const Object get_entry = registry.attr_or("get_entry"_n, None);
  if (!is_callable(has) || !is_callable(get_entry)) return std::nullopt;
  return if_it_works([&] {
    return has(name).truth() ? get_entry(name) : Object{};
  }).value_or(Object{});
}

Function<Object(Ref)> runtime_registry{"_halvaric_runtime_registry(ctx)", [](Ref ctx) -> Object {
  return if_it_works([ctx] {
    return ctx.attr_or("_backtester"_n, None).attr_or("registry"_n, None);
  }).value_or(None);
}};

Function<Object(Ref, Ref)> registry_safety_reason{
    "_halvaric_registry_safety_reason(name, registry)", [](Ref name, Ref registry) -> Object {
  // A registry that makes the classes itself is trusted with every function.
  if (registry.is_none() || is_callable(registry.attr_or("get_class"_n, None))) return None;
  const std::optional<Object> entry = find_registry_entry(registry, name);
  if (!entry) return None;
  if (!*entry) return "SDK runtime registry has no entry for function"_n;
  if (!entry->attr_or("factory"_n, None).is_none() || lazy_factory_resolves(*entry)) return None;
  return "SDK runtime registry entry has no SDK-local factory metadata"_n;
}};

Function<bool(Ref)> lazy_factory_resolves{"_halvaric_lazy_factory_resolves(entry)", [](Ref entry) {
  const Object module_path = entry.attr_or("module_path"_n, None);
  const Object class_name = entry.attr_or("class_name"_n, None);
  if (!module_path.truth() || !class_name.truth()) return false;
  if (bound("_is_retired_runtime_transform_module_path"_n)(module_path).truth()) return false;
  return if_it_works([&] {
    return bound("importlib"_n)
        .call("import_module"_n, to_text(module_path))
        .attr(to_text(class_name));
  }).has_value();
}};

Function<std::vector<Object>(Ref)> schema_param_list{"_halvaric_schema_param_list(schema)",
                                                     [](Ref schema) {
  std::vector<Object> params;
  if (PyDict_Check(schema.get()) || is_list_or_tuple(schema))
    read_parameters(schema, [&params](const Object& param, Ref) {
      if (!param.is_none()) params.push_back(param);
      return true;
    });
  return params;
}};

Function<Object(Ref, Ref)> merge_param_metadata{
    "_halvaric_merge_param_metadata(param, source_by_name)", [](Ref param, Ref source_by_name) {
  const Object merged = to_dict(param);
  const Object source = source_by_name.item_or(param.item_or("name"_n, ""_n), None);
  if (source.is_none()) return merged;
  for (const Ref key :
       {"default"_n, "min"_n, "max"_n, "required"_n, "choices"_n, "options"_n, "enum"_n}) {
    if (!merged.item_or(key, None).is_none()) continue;
    if (const Object value = source.item_or(key, None); !value.is_none())
      merged.set_item(key, value);
  }
  return merged;
}};

Function<Object(Ref, Ref, Ref)> merge_registry_param_schema{
    "_halvaric_merge_registry_param_schema(source_schema, registry_schema, arity)",
    [](Ref source_schema, Ref registry_schema, Ref arity) -> Object {
  const std::vector<Object> registry_params = schema_param_list(registry_schema);
  if (registry_params.empty()) return source_schema.is_none() ? registry_schema : source_schema;
  const std::vector<Object> source_params = schema_param_list(source_schema);
  if (source_params.empty()) return registry_schema;

  const Object source_by_name = by_name(source_params);
  std::vector<Object> merged;
  for (const Object& param : registry_params)
    merged.push_back(merge_param_metadata(param, source_by_name));
  if (std::any_of(registry_params.begin(), registry_params.end(), is_input))
    return to_object(merged);

  // The data inputs that only the vocabulary lists come first, if their number is right.
  const Object merged_by_name = by_name(merged);
  std::vector<Object> completed;
  long long inputs = 0;
  for (const Object& param : source_params) {
    const Object name = param.item_or("name"_n, None);
    if (!is_input(param) || !is_filled_text(name)) continue;
    ++inputs;
    if (!merged_by_name.contains(name)) completed.push_back(to_dict(param));
  }
  if (!arity.is_none() && saturated(arity) != inputs) return to_object(merged);
  completed.insert(completed.end(), merged.begin(), merged.end());
  return to_object(completed);
}};

Function<Object(Ref, Ref)> registry_function_metadata{
    "_halvaric_registry_function_metadata(fn, registry)", [](Ref fn, Ref registry) -> Object {
  if (registry.is_none() || !PyDict_Check(fn.get())) return fn;
  const Object name = fn.item_or("name"_n, None);
  if (!is_filled_text(name)) return fn;
  const Object entry = find_registry_entry(registry, name).value_or(Object{});
  if (!entry) return fn;

  const Object merged = to_dict(fn);
  const auto overlay = [&](Ref attribute, Ref key) {
    if (const Object value = entry.attr_or(attribute, None); !value.is_none())
      merged.set_item(key, value);
  };
  overlay("function_type"_n, "function_type"_n);
  overlay("family"_n, "function_family"_n);
  overlay("subfamily"_n, "function_subfamily"_n);
  if (const Object schema = entry.attr_or("param_schema"_n, None); !schema.is_none()) {
    const Object arity = read_int(entry.attr_or("arity"_n, None), None);
    merged.set_item("param_schema"_n,
                    merge_registry_param_schema(fn.item_or("param_schema"_n, None), schema, arity));
  }
  overlay("stateful"_n, "stateful"_n);
  overlay("arity"_n, "arity"_n);
  overlay("engine_only"_n, "engine_only"_n);
  return merged;
}};

}  // namespace vostrahel
