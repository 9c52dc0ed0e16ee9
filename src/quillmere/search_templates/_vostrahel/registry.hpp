// What the backtester's function registry knows of a rotation: whether it can be built, and how
// its parameters are declared there.
#pragma once

#include "host/host.hpp"
#include "metadata.hpp"

#include <optional>
#include <span>
#include <vector>

namespace vostrahel {

// The registry's entry for a function, null when it knows none; nothing when this is no registry
// that could be asked.
std::optional<host::Object> find_registry_entry(host::Ref registry, host::Ref name);

// The registry of a search context, or None.
extern host::Function<host::Object(host::Ref)> runtime_registry;

// Why the registry cannot build a function, or None.
extern host::Function<host::Object(host::Ref, host::Ref)> registry_safety_reason;
extern host::Function<bool(host::Ref)> lazy_factory_resolves;

// The vocabulary's entry overlaid with the registry's; the entry itself when there is none.
extern host::Function<Metadata(const Metadata&, host::Ref)> registry_function_metadata;

// Parameters to be found by name. Callers know them as a dictionary.
class NamedParameters {
 public:
  explicit NamedParameters(host::Ref by_name) : by_name_(by_name) {}
  explicit NamedParameters(const std::vector<Parameter>& parameters) : parameters_(parameters) {}

  operator host::Object() const;
  // The last one of this name, or null; valid until the next call.
  const Parameter* find(host::Ref name) const;

 private:
  mutable host::Object by_name_;  // null until it is seen
  std::span<const Parameter> parameters_;
  mutable std::optional<Parameter> found_;
};

// The usable parameters of a schema.
extern host::Function<std::vector<Parameter>(host::Ref)> schema_param_list;
// (registry parameter, vocabulary parameters by name)
extern host::Function<Parameter(const Parameter&, const NamedParameters&)> merge_param_metadata;
// (vocabulary schema, registry schema, declared arity or None)
extern host::Function<Schema(const Schema&, const Schema&, host::Ref)> merge_registry_param_schema;

}  // namespace vostrahel
