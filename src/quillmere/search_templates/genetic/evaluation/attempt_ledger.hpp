// The parent's record of all attempts that workers make at the candidates of one batch. A worker
// that is about to start a backtest asks, and waits until its attempt is on the tracker; so no
// backtest runs unrecorded, and candidates that fail earlier leave no trace there.
#pragma once

#include "genetic.hpp"

namespace genetic {

Object make_attempt_ledger_class();

// Opens the ledger for the workers that are started next, and lets a worker's question wake the
// batch evaluator.
void prepare_ledger(Ref ledger);

// New queues for the answers to the second attempts at these candidates. A worker that was killed
// while it waited for its answer leaves a locked queue, and perhaps the answer in it.
void renew_retry_queues(Ref ledger, const std::vector<Object>& candidate_indexes);

// The queues on which this attempt gets its answer, by candidate.
Object answer_queues(Ref ledger, Ref attempt_number);

}  // namespace genetic
