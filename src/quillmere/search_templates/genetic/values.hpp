// Loosely typed values of candidate results, what callers' functions take, and functions of modules
// that are loaded only when they are needed.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> number;  // as a float, or the given default
Object negated(Ref number);
extern Function<Object(Ref)> optional_correlation;  // None or a finite float; refuses the rest
// The reason and the detail that a failed candidate records for an exception.
extern Function<Object(Ref)> evaluation_exception_failure;

// The parameters of any callable, by name, or nothing when it does not tell.
std::optional<Object> parameters_of(Ref callable);
Object entry_of(Ref value, Ref key);  // of a dictionary; None when it has none or is none

extern Function<Object(Ref, Ref)> build_attempt_column_inventory;
extern Function<Object(Ref)> attempt_json_ready;
extern Function<Object()> not_evaluated_verdict;

}  // namespace genetic
