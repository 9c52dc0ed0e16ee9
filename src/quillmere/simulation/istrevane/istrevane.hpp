// Telemetry of the cases in which a simulation contract's projection differs between this machine
// and the service.
#pragma once

#include "host/host.hpp"

namespace istrevane {

using namespace host;

inline const Global tag_keys{"_TAG_KEYS"};
inline const Global parent_home{"_PARENT_HOME"};

// description.cpp
extern Function<Object(Ref)> mismatch_reason;
extern Function<Object(Ref)> projection_hash;
extern Function<Object(Ref, Ref, Ref)> make_tags;
extern Function<Object(Ref, Ref)> shape_axes;
extern Function<Object(Ref)> projection_version;
extern Function<Object(Ref)> json_safe;
extern Function<Object(Ref, Py_ssize_t)> bounded_text;

// telemetry.cpp
Object make_telemetry_class();
extern Function<Object()> default_telemetry;
extern Function<Object(Ref)> configure_telemetry;
extern Function<Object(Ref, Ref, Ref, Ref)> record_mismatch;

}  // namespace istrevane
