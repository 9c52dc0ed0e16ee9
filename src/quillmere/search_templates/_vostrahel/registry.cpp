#include "registry.hpp"

#include "numbers.hpp"

#include <algorithm>

using namespace host;

namespace vostrahel {

namespace {

// Adds to a parameter what only the other one tells.
template <Literal... Keys>
void complete(Parameter& parameter, const Parameter& other) {
  const auto add = [&]<Literal Key>() {
    if (!parameter.get<Key>().is_none()) return;
    if (const Ref value = other.get<Key>(); !value.is_none()) parameter.set<Key>(value);
  };
  (add.template operator()<Keys>(), ...);
}

bool is_input(const Parameter& parameter) { return parameter.type() == ParameterType::data; }

}  // namespace

NamedParameters::operator Object() const {
  if (!by_name_) {
    by_name_ = make_dict();
    for (const Parameter& parameter : parameters_)
      if (const Object name = parameter.get<"name">(); is_filled_text(name))
        by_name_.set_item(name, parameter);
  }
  return by_name_;
}

const Parameter* NamedParameters::find(Ref name) const {
  if (by_name_) {
    found_ = from_object<std::optional<Parameter>>(by_name_.item_or(name, None));
    return found_ ? &*found_ : nullptr;
  }
  if (!is_filled_text(name)) return nullptr;
  const auto found =
      std::find_if(parameters_.rbegin(), parameters_.rend(), [name](const Parameter& one) {
    const Ref own = one.get<"name">();
    return is_text(own) && is_same_text(own, name);
  });
  return found != parameters_.rend() ? &*found : nullptr;
}

std::optional<Object> find_registry_entry(Ref registry, Ref name) {
  const Object has = registry.attr_or("has"_n, None);
  const Object get_entry = registry.attr_or("get_entry"_n, None);
  if (!is_callable(has) || !is_callable(get_entry)) return std::nullopt;
  return attempt({PyExc_Exception}, [&] {
    return has(name).truth() ? get_entry(name) : Object{};
  }).value_or(Object{});
}

Function<Object(Ref)> runtime_registry{"_halvaric_runtime_registry(ctx)", [](Ref ctx) -> Object {
  return attempt({PyExc_Exception}, [ctx] {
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
  return attempt({PyExc_Exception}, [&] {
    return bound("importlib"_n)
        .call("import_module"_n, to_text(module_path))
        .attr(to_text(class_name));
  }).has_value();
}};

Function<std::vector<Parameter>(Ref)> schema_param_list{"_halvaric_schema_param_list(schema)",
                                                        [](Ref schema) {
  std::vector<Parameter> params;
  if (!PyDict_Check(schema.get()) && !is_list_or_tuple(schema)) return params;
  params.reserve(schema.size());
  read_parameters(schema, [&params](std::optional<Parameter> param, const Position&) {
    if (param) params.push_back(*std::move(param));
    return true;
  });
  return params;
}};

Function<Parameter(const Parameter&, const NamedParameters&)> merge_param_metadata{
    "_halvaric_merge_param_metadata(param, source_by_name)",
    [](const Parameter& param, const NamedParameters& source_by_name) {
  Parameter merged = param;
  merged.copy();
  if (const Parameter* const source = source_by_name.find(param.get<"name">(""_n)))
    complete<"default", "min", "max", "required", "choices", "options", "enum">(merged, *source);
  return merged;
}};

Function<Schema(const Schema&, const Schema&, Ref)> merge_registry_param_schema{
    "_halvaric_merge_registry_param_schema(source_schema, registry_schema, arity)",
    [](const Schema& source_schema, const Schema& registry_schema, Ref arity) -> Schema {
  const std::vector<Parameter> registry_params = schema_param_list(registry_schema);
  if (registry_params.empty())
    return Object{source_schema}.is_none() ? registry_schema : source_schema;
  const std::vector<Parameter> source_params = schema_param_list(source_schema);
  if (source_params.empty()) return registry_schema;

  const NamedParameters source_by_name{source_params};
  std::vector<Parameter> merged;
  merged.reserve(registry_params.size());
  for (const Parameter& param : registry_params)
    merged.push_back(merge_param_metadata(param, source_by_name));
  if (std::any_of(registry_params.begin(), registry_params.end(), is_input))
    return Schema{std::move(merged)};

  // The data inputs that only the vocabulary lists come first, if their number is right.
  const NamedParameters merged_by_name{merged};
  std::vector<Parameter> completed;
  long long inputs = 0;
  for (const Parameter& param : source_params) {
    const Object name = param.get<"name">();
    if (!is_input(param) || !is_filled_text(name)) continue;
    ++inputs;
    if (merged_by_name.find(name) == nullptr) completed.emplace_back(param).copy();
  }
  if (!arity.is_none() && saturated(arity) != inputs) return Schema{std::move(merged)};
  completed.insert(completed.end(), merged.begin(), merged.end());
  return Schema{std::move(completed)};
}};

Function<Metadata(const Metadata&, Ref)> registry_function_metadata{
    "_halvaric_registry_function_metadata(fn, registry)",
    [](const Metadata& fn, Ref registry) -> Metadata {
  if (registry.is_none() || !fn.is_dict()) return fn;
  const Ref name = fn.get<"name">();
  if (!is_filled_text(name)) return fn;
  const Object entry = find_registry_entry(registry, name).value_or(Object{});
  if (!entry) return fn;

  Metadata merged = fn;
  merged.copy();
  const auto overlay = [&]<Literal Key>(Ref attribute) {
    if (const Object value = entry.attr_or(attribute, None); !value.is_none())
      merged.set<Key>(value);
  };
  overlay.operator()<"function_type">("function_type"_n);
  overlay.operator()<"function_family">("family"_n);
  overlay.operator()<"function_subfamily">("subfamily"_n);
  const Object schema = entry.attr_or("param_schema"_n, None);
  const Object arity = entry.attr_or("arity"_n, None);
  if (!schema.is_none())
    merged.set_schema(
        merge_registry_param_schema(fn.schema(), Schema{schema}, read_int(arity, None)));
  overlay.operator()<"stateful">("stateful"_n);
  if (!arity.is_none()) merged.set<"arity">(arity);
  overlay.operator()<"engine_only">("engine_only"_n);
  return merged;
}};

}  // namespace vostrahel
