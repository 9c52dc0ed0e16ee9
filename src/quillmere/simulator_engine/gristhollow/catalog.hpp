// The catalog of the simulator's engines. Engine modules register themselves while they load; the
// simulator lists and looks up what they registered, and takes column labels from it.
#pragma once

#include "host/host.hpp"

namespace gristhollow {

using namespace host;

inline const Global catalog{"_GRISTHOLLOW_BY_NAME"};  // in the order of registration
inline const Global engine_types{"_ENGINE_TYPES"};

// definition.cpp
extern Record engine_definition;
extern Function<Object(Ref)> normalize_for_json;

// registration.cpp
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> register_engine;

// builtin_engines.cpp
extern Function<void()> import_builtin_engine_modules;
void bind_builtin_order(Module& module);
void bind_builtin_modules(Module& module);

// observation.cpp
extern Function<void(Ref)> telemetry_unavailable;
extern Function<void(Ref)> flush_surface_observer;
extern Function<void(Ref, Ref, Ref, Ref, Ref)> record_surface_observation;
extern Function<Object(Ref, Ref, Ref, Ref)> lookup_shape_tags;
extern Function<Object(Ref, Ref, Ref, Ref)> record_observation;

// queries.cpp
extern Function<Object()> list_engines;
extern Function<Object(Ref)> iterate_engines;
extern Function<Object(Ref)> find_engine;
extern Function<Object(Ref, Ref)> get_engine_definition;

// column_labels.cpp
extern Function<Object(Ref, Ref, Ref)> entry_value;
extern Function<Object(Ref, Ref, Ref)> require_engine_name;
extern Function<Object(Ref, Ref, Ref, Ref)> catalog_labels;
extern Function<Object(Ref, Ref, Ref, Ref, Ref)> declared_or_catalog_labels;
extern Function<Object(Ref, Ref)> compute_column_labels;

// parity.cpp
extern Function<void(Ref, Ref)> validate_registry_parity;

// The representation of a list of names in ascending order.
Object show_sorted(Ref names);

}  // namespace gristhollow
