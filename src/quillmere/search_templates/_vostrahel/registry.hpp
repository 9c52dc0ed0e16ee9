// What the backtester's function registry knows of a rotation: whether it can be built, and how
// its parameters are declared there.
#pragma once

#include "host/host.hpp"

#include <optional>
#include <vector>

namespace vostrahel {

using namespace host;

// The registry's entry for a function, null when it knows none; nothing when this is no registry
// that could be asked.
std::optional<Object> find_registry_entry(Ref registry, Ref name);

// The registry of a search context, or None.
extern Function<Object(Ref)> runtime_registry;

// Why the registry cannot build a function, or None.
extern Function<Object(Ref, Ref)> registry_safety_reason;
extern Function<bool(Ref)> lazy_factory_resolves;

// The vocabulary's entry overlaid with the registry's; the entry itself when there is none.
extern Function<Object(Ref, Ref)> registry_function_metadata;

// The usable parameters of a schema.
extern Function<std::vector<Object>(Ref)> schema_param_list;
// (registry parameter, vocabulary parameters by name)
extern Function<Object(Ref, Ref)> merge_param_metadata;
// (vocabulary schema, registry schema, declared arity or None)
extern Function<Object(Ref, Ref, Ref)> merge_registry_param_schema;

}  // namespace vostrahel
