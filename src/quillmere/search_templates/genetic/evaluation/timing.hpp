// The timing of a candidate's backtest: a record of the timing module outside, whose copies may
// travel in several places of a candidate result. Before it is recorded or submitted, all of them
// have to agree.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref)> validated_process_backtest_timing;
// The timing that this process recorded for the backtest of a graph: (graph, submission payload)
extern Function<Object(Ref, Ref)> consumed_process_backtest_timing;
// (graph, attempt evidence, submission payload), where the backtest ran
extern Function<Object(Ref, Ref, Ref)> process_backtest_timing;
extern Function<Object(Ref, Ref)> validated_graph_process_backtest_timing;
extern Function<Object(Ref, Ref)> validated_graph_backtest_timing;
extern Function<Object(Ref, Ref)> graph_bound_process_backtest_timing;

// The timing that all places of a candidate result agree on: (context, result, whether it has to
// name the process that ran the backtest)
extern Function<Object(Ref, Ref, bool)> candidate_backtest_timing_payload;

// Every place of a result that holds a timing, with its name, in the order in which they count.
struct TimingPlace {
  const char* name;
  Object timing;
};
std::vector<TimingPlace> timing_places(Ref candidate);

}  // namespace genetic
