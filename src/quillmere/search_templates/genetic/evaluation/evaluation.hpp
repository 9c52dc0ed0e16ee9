// Evaluates graphs, and hands on those that pass. Every result is recorded once and queued once,
// whoever asks again.
#pragma once

#include "evaluation/attempt_ledger.hpp"
#include "evaluation/attempt_records.hpp"
#include "evaluation/batch.hpp"
#include "evaluation/candidate.hpp"
#include "evaluation/payload.hpp"
#include "evaluation/pool_gates.hpp"
#include "evaluation/process_results.hpp"
#include "evaluation/recording.hpp"
#include "evaluation/run_context.hpp"
#include "evaluation/submission.hpp"
#include "evaluation/timing.hpp"
#include "evaluation/worker.hpp"
#include "evaluation/worker_count.hpp"
