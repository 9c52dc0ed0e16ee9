// The features that may stand at the leaves of a graph, and under which rotations.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

// (feature vocabulary, log context)
extern host::Function<host::Object(host::Ref, host::Ref)> feature_specs;

// Names by the rotation family that accepts them, and all names under the any-family key.
extern host::Function<host::Object(host::Ref)> feature_names_by_rotation_family;

// The rotations that some feature can stand under.
extern host::Function<host::Object(host::Ref, host::Ref)> leaf_safe_rotations;

extern host::Function<host::Object(host::Ref)> feature_family_for_rotation;
extern host::Function<host::Object()> any_feature_family;

}  // namespace vostrahel
