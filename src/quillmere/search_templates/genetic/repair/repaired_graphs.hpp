// Turns one failed result into repaired graphs, by the plans of the package's reactions.
#pragma once

#include "genetic.hpp"

namespace genetic {

// The functions that a repair may put into a graph of this search, and their names.
extern Function<Object(Ref)> safe_reaction_rotations;
extern Function<Object(Ref)> safe_reaction_rotation_names;

// A list of improvements, dictionaries with "graph", "reaction_plan", "source_result" and
// "improvement_depth": (context, result, limit of plans, graphs to take further data from)
extern Function<Object(Ref, Ref, Ref, Ref)> derive_reaction_improvements;
extern Function<Object(Ref, Ref)> derive_reaction_improvement;  // the first, or None

}  // namespace genetic
