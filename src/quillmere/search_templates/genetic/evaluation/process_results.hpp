// Between the batch evaluator's results and errors and the search's own candidate results.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref)> candidate_result_from_process_result;

// The failed result of a graph that an error of the batch evaluator kept from being evaluated:
// (graph, error)
extern Function<Object(Ref, Ref)> candidate_tarnwick_error_result;

}  // namespace genetic
