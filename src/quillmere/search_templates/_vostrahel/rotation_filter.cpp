#include "rotation_filter.hpp"

#include "exclusions.hpp"
#include "registry.hpp"
#include "rotation_schema.hpp"

namespace vostrahel {

namespace {

const Global retired_token_name{"_is_retired_runtime_transform_token_name"};
const Global retired_package_path{"_is_retired_transform_package_module_path"};
const Global retired_module_path{"_is_retired_runtime_transform_module_path"};

bool is_retired_token(Ref name) { return retired_token_name(name).truth(); }

bool is_retired_module(Ref module_path) {
  return retired_package_path(module_path).truth() || retired_module_path(module_path).truth();
}

// The registry's view of a function. What the vocabulary excludes, the registry cannot admit.
Object judged_metadata(Ref name, Ref entry, Ref registry) {
  const bool engine_only = entry.item_or("engine_only"_n, None).truth();
  const bool public_alias = entry.item_or("public_alias"_n, None).truth();
  const bool runtime_transform = is_runtime_transform(name, entry);
  const bool withheld = entry.item_or("submittable"_n, None).is(Py_False);
  const Object fn = registry_function_metadata(entry, registry);
  if (engine_only) fn.set_item("engine_only"_n, true);
  if (public_alias) fn.set_item("public_alias"_n, true);
  if (runtime_transform) fn.set_item("_halvaric_source_runtime_transform"_n, true);
  if (withheld) fn.set_item("submittable"_n, false);
  return fn;
}

// Collects what a filter run finds.
class Findings {
 public:
  Findings(bool log, Ref log_context) : log_(log), log_context_(log_context) {}

  void exclude(Ref name, Ref reason) const {
    if (log_) log_exclusion(reason, name, log_context_);
  }
  void refuse(Ref name, Ref reason) const {
    exclude(name, reason);
    refused_.set_item(name, reason);
  }
  // With a verdict that says more than the log.
  void refuse(Ref name, Ref reason, Ref function_type, Ref schema_reason) const {
    exclude(name, reason);
    refused_.set_item(name, unsafe_function_reason(function_type, schema_reason, log_context_));
  }
  void accept(Ref spec) { safe_.push_back(spec); }

  std::tuple<Object, Object> both() const { return {to_object(safe_), refused_}; }

 private:
  bool log_;
  Ref log_context_;
  std::vector<Object> safe_;
  Object refused_ = make_dict();
};

// What all functions of one run are judged by.
struct Terms {
  Ref window_limit, node_limit, registry;
};

void judge_parameters(Ref name, Ref type, Ref fn, const Terms& terms, Findings& findings) {
  const Object schema = rotation_schema(fn, terms.window_limit, terms.node_limit);
  if (!schema.item_or("safe"_n, None).truth()) {
    const Object shown = schema.item_or("reason"_n, "unsupported rotation metadata"_n);
    return findings.refuse(name, shown, type, schema.item_or("reason"_n, None));
  }
  findings.accept(make_dict({"name"_k = as_text(name), "function_type"_k = "rotation"_n,
                             "function_family"_k = fn.item_or("function_family"_n, ""_n),
                             "function_subfamily"_k = fn.item_or("function_subfamily"_n, ""_n),
                             "stateful"_k = fn.item_or("stateful"_n, None).truth(),
                             "data_params"_k = schema.item("data_params"_n),
                             "config_children"_k = schema.item("config_children"_n)}));
}

void judge(Ref entry, const Terms& terms, Findings& findings) {
  if (!PyDict_Check(entry.get()))
    return findings.exclude("<function_entry>"_n, "function entry must be dict metadata"_n);
  const Object name = entry.item_or("name"_n, None);
  if (!is_filled_text(name))
    return findings.exclude("<missing_name>"_n, "function metadata missing name"_n);

  const Object fn = judged_metadata(name, entry, terms.registry);
  const Object type = fn.item_or("function_type"_n, None);
  if (!type.equals("rotation"_n))
    return findings.refuse(name, text("function_type=", to_repr(type), " is not rotation"), type,
                           None);
  if (fn.item_or("submittable"_n, None).is(Py_False))
    return findings.refuse(name, "function is not submittable"_n);
  if (fn.item_or("engine_only"_n, None).truth() || fn.item_or("public_alias"_n, None).truth() ||
      is_runtime_transform(name, fn))
    return findings.refuse(name, "runtime transform or public alias"_n);
  const Object registry_reason = registry_safety_reason(name, terms.registry);
  if (!registry_reason.is_none()) return findings.refuse(name, registry_reason);
  judge_parameters(name, type, fn, terms, findings);
}

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> safe_rotations{
    "_signal_generation_safe_rotations(functions, window_limit=None, node_limit=None, "
    "registry=None, log_context=None, template_name='signal_generation', "
    "stage='fresh_candidates', generator='signal_generation')",
    [](Ref functions, Ref window_limit, Ref node_limit, Ref registry, Ref log_context,
       Ref template_name, Ref stage, Ref generator) {
  const Object labels = generation_log_context(log_context, "template_name"_k = template_name,
                                               "stage"_k = stage, "generator"_k = generator);
  return std::get<0>(function_safety(functions, true, window_limit, node_limit, registry, labels));
}};

Function<std::tuple<Object, Object>(Ref, bool, Ref, Ref, Ref, Ref)> function_safety{
    "_halvaric_function_safety(functions, log_reasons, window_limit=None, node_limit=None, "
    "registry=None, log_context=None)",
    [](Ref functions, bool log_reasons, Ref window_limit, Ref node_limit, Ref registry,
       Ref log_context) {
  Findings findings{log_reasons, log_context};
  if (!PyList_Check(functions.get())) {
    findings.exclude("<function_vocabulary>"_n, "function vocabulary must be a list"_n);
    return findings.both();
  }
  const Terms terms{window_limit, node_limit, registry};
  for (const Object& entry : iterate(functions)) judge(entry, terms, findings);
  return findings.both();
}};

Function<bool(Ref, Ref)> is_runtime_transform{"_halvaric_runtime_transform_function(name, fn)",
                                              [](Ref name, Ref fn) {
  if (is_retired_token(name)) return true;
  if (!PyDict_Check(fn.get())) return false;
  if (fn.item_or("_halvaric_source_runtime_transform"_n, None).truth()) return true;

  const Object declared = fn.item_or("module_path"_n, None);
  const Object module_path = declared.truth() ? to_text(declared) : Object{""_n};
  if (is_retired_module(module_path)) return true;
  Object subfamily = fn.item_or("function_subfamily"_n, None);
  if (!subfamily.truth()) subfamily = fn.item_or("subfamily"_n, None);
  return subfamily.truth() && to_text(subfamily).equals("runtime_transform"_n);
}};

Function<Object(Ref, Ref, Ref)> unsafe_function_reason{
    "_halvaric_unsafe_function_reason(function_type, schema_reason, log_context=None)",
    [](Ref function_type, Ref schema_reason, Ref log_context) -> Object {
  const Object template_name = std::get<0>(generation_context(log_context));
  if (!function_type.equals("rotation"_n))
    return text("function_type=", to_repr(function_type),
                " is not a SIGNAL-safe rotation; SIGNAL generation for ", template_name,
                " can only synthesize expression graphs from rotations");
  if (is_filled_text(schema_reason)) return schema_reason;
  return text("unsupported rotation metadata for SIGNAL-safe ", template_name, " generation");
}};

}  // namespace vostrahel
