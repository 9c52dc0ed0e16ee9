// The features that may stand at the leaves of a graph, and under which rotations.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

using namespace host;

// (feature vocabulary, log context)
extern Function<Object(Ref, Ref)> feature_specs;

// Names by the rotation family that accepts them, and all names under the any-family key.
extern Function<Object(Ref)> feature_names_by_rotation_family;

// The rotations that some feature can stand under.
extern Function<Object(Ref, Ref)> leaf_safe_rotations;

extern Function<Object(Ref)> feature_family_for_rotation;
extern Function<Object()> any_feature_family;

}  // namespace vostrahel
