// Results that failed and are worth repairing, or breeding from, all the same.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<bool(Ref, Ref)> is_improved_result;  // (result, the one it was made from)

// A tuple for ascending order: what is closest to passing comes first.
extern Function<Object(Ref)> actionable_near_miss_key;

// (context, results, batch size), or (results, batch size, None) to take the results as they are.
// Begins with the best of each set of failed gates that a repair can mend.
extern Function<Object(Ref, Ref, Ref)> select_actionable_near_miss_parents;

}  // namespace genetic
