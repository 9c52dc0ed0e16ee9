// What a run of the search knows while it lasts, and what its generations and their improvement
// rounds do with it alike.
#pragma once

#include "genetic.hpp"
#include "run/seen_graphs.hpp"

namespace genetic {

struct Run {
  Object context;
  Object config;
  Object process_count;

  long long batch_index = 0;
  Object prior_results = make_list();  // the next generation is bred from these
  bool force_restart = false;          // or from nothing
  Object best_score;                   // null before the first passing result
  long long stagnant_batches = 0;      // generations since it last rose
  Object seen_graph_keys = make_seen_graphs();

  long long candidate_count = 0;
  long long duplicate_graph_count = 0;
  long long improvement_round_count = 0;
  long long failure_count = 0;
  double elapsed_simulation_seconds = 0.0;
  bool metrics_recorded = false;
};

void record_run_metrics(Run& run, Ref terminal_reason);

// The results of a batch: a list of records. When the batch failed as a whole, each says so, and
// `error` is set.
struct Evaluated {
  Object results;
  Object error;
};

// Evaluates graphs. A failure that ends the search is reported and leaves as the error it is.
Evaluated evaluate(Run& run, Ref graphs);

// Stores and submits records; what was stored or submitted before is left alone.
void keep(const Run& run, Ref results);

// The same for the records of one batch, which also count for the run from now on. Their simulation
// seconds are the caller's to add.
void take_in(Run& run, const Evaluated& evaluated);

}  // namespace genetic
