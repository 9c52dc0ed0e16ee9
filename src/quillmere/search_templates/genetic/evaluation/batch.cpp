#include "evaluation/batch.hpp"

#include "evaluation/attempt_ledger.hpp"
#include "evaluation/process_results.hpp"
#include "evaluation/recording.hpp"
#include "evaluation/submission.hpp"
#include "evaluation/worker.hpp"
#include "evaluation/worker_count.hpp"
#include "graph.hpp"

#include <algorithm>

using namespace host;
using graph_data::is_map;

namespace genetic {

Function<void(Ref, Ref, Ref, Ref)> record_process_candidate_result_in_parent{
    "_record_process_candidate_result_in_parent(ctx, attempt_ledger, candidate_index, "
    "candidate_result)",
    [](Ref context, Ref ledger, Ref index, Ref result) {
  if (!record_candidate_result_in_parent(context, result)) {
    ledger.call("acknowledge_parent_persistence_failure"_n, index);
    raise(
        PyExc_RuntimeError,
        "genetic candidate parent evaluation persistence failed: candidate_index=", to_int(index));
  }
  ledger.call("mark_parent_finalized"_n, index);
}};

namespace {

Object make_simulate(Ref context, Ref ledger, Ref found_paths) {
  return make_closure("_evaluate_candidate_batch.<locals>._simulate(candidate)", context, ledger,
                      found_paths, [](Ref context, Ref ledger, Ref found_paths, Ref candidate) {
    const Object attempt = candidate.attr("metadata"_n).item_or("process_attempt"_n, to_object(0));
    return process_simulate_candidate(context, candidate, found_paths,
                                      ledger.attr("_backtest_boundary_queue"_n),
                                      answer_queues(ledger, attempt));
  });
}

// Takes in the result of a candidate as soon as its worker has sent it.
Object make_intake(Ref context, Ref ledger, bool submits_at_once, Ref completed) {
  return make_closure(
      "_evaluate_candidate_batch.<locals>._record_completed_process_result(process_result)",
      context, ledger, submits_at_once, completed,
      [](Ref context, Ref ledger, bool submits_at_once, Ref completed, Ref process_result) {
    const Object index = process_result.attr("candidate_index"_n);
    const Object result = candidate_result_from_process_result(process_result);
    ledger.call("apply_child_evidence"_n, index, result.item_or("attempt_evidence"_n, None));
    const Object attempt_id = ledger.call("source_attempt_id"_n, index);
    if (!attempt_id.is_none()) {
      result.set_item("source_attempt_id"_n, attempt_id);
      const Object payload = result.item_or("submission_payload"_n, None);
      if (is_map(payload)) payload.set_item("_source_attempt_id"_n, attempt_id);
    }
    record_process_candidate_result_in_parent(context, ledger, index, result);
    if (submits_at_once) submit_candidate(context, result);
    completed.set_item(index, result);
  });
}

struct Candidate {
  Object index;
  Object graph;
};
using Candidates = std::vector<Candidate>;

class BatchRun {
 public:
  BatchRun(Ref context, Ref graphs, Ref timeout) : context_(context), timeout_(timeout) {
    for (const Object& graph : iterate(graphs)) {
      // One that contains itself would keep the evaluator looking for its features for ever.
      graph_data::walk(graph, [](Ref, const graph_data::Path&) {});
      remaining_.push_back({to_object(remaining_.size()), graph});
    }
  }

  Object run() {
    if (remaining_.empty()) return make_list();
    const std::size_t count = remaining_.size();
    open_ledger();
    if (is_cancelled()) {
      close_ledger("tarnwick_cancelled");
      return make_list();
    }
    found_paths_ =
        or_close("found_pnl_prefetch_failed", [&] { return prefetch_found_pnl_files(context_); });
    if (timeout_.is_none())
      timeout_ = tarnwick.get().attr("DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS"_n);
    submits_at_once_ =
        count == 1 || parallel_evaluation_requested_jobs(context_).greater(to_object(1));
    const long long chunk_size = saturated(or_close("process_capacity_resolution_failed", [&] {
      return parent_prefetch_chunk_size(context_, to_object(count));
    }));
    prepare_ledger(ledger_);

    while (!remaining_.empty() && !is_cancelled())
      if (!evaluate_next(std::min<std::size_t>(chunk_size, remaining_.size()))) break;
    close_ledger("process_result_missing");

    Object results = make_list();
    for (std::size_t index = 0; index < count; ++index) {
      const Object result = results_.item_or(to_object(index), None);
      if (!result.is_none()) append(results, result);
    }
    return results;
  }

 private:
  bool is_cancelled() const { return context_.call("_submission_cancelled"_n).truth(); }

  void open_ledger() {
    const Object pairs = make_list();
    for (const auto& [index, graph] : remaining_) append(pairs, make_tuple(index, graph));
    ledger_ = bound("_ProcessAttemptLedger"_n)(context_, pairs);
  }
  void close_ledger(const char* reason, Ref detail = None) const {
    ledger_.call("finalize_all_open"_n, reason, detail);
  }

  // Ends the batch with an error, which stays the one that the caller sees.
  [[noreturn]] void close_and_rethrow(const Caught& error, const char* reason, Ref detail) const {
    try {
      close_ledger(reason, detail);
    } catch (const Error&) {
      const Caught another;
      if (!another.is(PyExc_Exception)) another.rethrow();
      error.value().call("add_note"_n, text("an attempt could not be closed: ", another.value()));
    }
    error.rethrow();
  }

  // What `act` returns. Whatever it raises closes the ledger first, for this reason.
  template <class Act>
  std::invoke_result_t<Act> or_close(const char* reason, Act act) const {
    try {
      return act();
    } catch (const Error&) {
      const Caught error;
      close_and_rethrow(error, reason, error.value());
    }
  }

  // Evaluates the first of the remaining candidates together. False when none of them got anywhere.
  bool evaluate_next(std::size_t size) {
    const Candidates chunk(remaining_.begin(), remaining_.begin() + size);
    make_ready_for(chunk);
    const Object candidates = make_list();
    for (const auto& [index, graph] : chunk)
      append(candidates, tarnwick.get().call("CandidateEvaluation"_n, "candidate_index"_k = index,
                                             "graph"_k = graph));
    const Object simulate = make_simulate(context_, ledger_, found_paths_);
    const Object completed = make_dict();
    const Object config = make_config(make_intake(context_, ledger_, submits_at_once_, completed));
    Object process_results;
    try {
      process_results = tarnwick.get().call("evaluate_candidate_batch"_n, candidates, simulate,
                                            "config"_k = config);
    } catch (const Error&) {
      const Caught error;
      if (!error.is(tarnwick.get().attr("ProcessEvaluationError"_n)))
        close_and_rethrow(error, "tarnwick_aborted", error.value());
      const std::optional<End> end =
          or_close("tarnwick_aborted", [&] { return settle_failures(error.value(), completed); });
      if (end) close_and_rethrow(error, end->reason, end->detail);
      return true;
    }
    for (const Object& process_result : iterate(process_results)) {
      const Object index = process_result.attr("candidate_index"_n);
      if (!completed.contains(index))
        completed.set_item(index, candidate_result_from_process_result(process_result));
    }
    settle(completed);
    return completed.size() > 0;
  }

  // The evaluator counts attempts anew in every call. So candidates that an earlier call has left
  // unfinished, whose workers are gone, need another ledger.
  void make_ready_for(const Candidates& chunk) {
    const Object dispatched = ledger_.attr("_current_attempt"_n);
    std::vector<Object> indexes;
    for (const Candidate& candidate : chunk) indexes.push_back(candidate.index);
    if (std::ranges::any_of(indexes, [&](Ref index) { return dispatched.contains(index); })) {
      close_ledger("process_attempt_retried");
      open_ledger();
      prepare_ledger(ledger_);
    }
    renew_retry_queues(ledger_, indexes);

    const Object graphs = make_list();
    for (const Candidate& candidate : chunk) append(graphs, candidate.graph);
    or_close("candidate_feature_prefetch_failed", [&] {
      return tarnwick.get().call("prefetch_candidate_features"_n, context_, graphs);
    });
  }

  Object make_config(Ref intake) const {
    const Object usual_priority = bound("_search_settings"_n).attr("DEFAULT_PROCESS_PRIORITY"_n);
    return tarnwick.get().call(
        "ProcessEvaluationConfig"_n, "n_jobs"_k = parallel_evaluation_requested_jobs(context_),
        "max_retries"_k = 1, "timeout_seconds"_k = timeout_,
        "process_priority"_k = context_.attr_or("_process_priority"_n, usual_priority),
        "worker_memory_limit_bytes"_k = context_worker_memory_limit_bytes(context_),
        "worker_processes"_k = context_.attr_or("_worker_processes"_n, None),
        "pre_dispatch_callback"_k = ledger_.attr("pre_dispatch"_n),
        "lifecycle_callback"_k = ledger_.attr("lifecycle"_n),
        "progress_callback"_k = ledger_.attr("progress"_n), "completed_result_callback"_k = intake,
        "parent_poll_callback"_k = ledger_.attr("poll_backtest_boundaries"_n),
        "stop_requested"_k = context_.attr_or("_submission_cancelled"_n, None),
        "drain_terminal_timeouts"_k = true);
  }

  // Why a batch ends before all of its candidates have results.
  struct End {
    const char* reason;
    Object detail;
  };

  // Gives the candidates that an error of the evaluator names their failed results. An error that
  // speaks of more than its candidates ends the batch.
  std::optional<End> settle_failures(Ref process_error, Ref completed) {
    if (tarnwick_error_is_search_fatal(process_error))
      return End{"fatal_tarnwick_failure", process_error};

    Object errors = process_error.attr_or("terminal_errors"_n, None);
    if (!errors.truth()) errors = make_tuple(process_error);
    const Object failed = make_dict();
    for (const Object& error : iterate(errors)) {
      if (!is_isolated(error)) return End{"unsupported_tarnwick_failure", error};
      const Object index = error.attr_or("candidate_index"_n, None);
      if (failed.contains(index) || completed.contains(index)) continue;
      const auto candidate = std::ranges::find_if(
          remaining_, [&](const Candidate& one) { return one.index.equals(index); });
      if (candidate == remaining_.end()) return End{"unmatched_tarnwick_failure", error};
      failed.set_item(index, record_failure(*candidate, error));
    }
    settle(failed);
    settle(completed);
    return std::nullopt;
  }

  static bool is_isolated(Ref error) {
    const Object reason = error.attr_or("terminal_reason"_n, None);
    return reason.equals(tarnwick.get().attr("TERMINAL_WORKER_FAILED"_n)) ||
           reason.equals(tarnwick.get().attr("TERMINAL_WORKER_TIMEOUT"_n));
  }

  Object record_failure(const Candidate& candidate, Ref error) const {
    Object result = candidate_tarnwick_error_result(candidate.graph, error);
    const Object tracking = result.item("tracking_metric_kwargs"_n);
    const Object reason = tracking.item("failure_reason"_n);
    const Object detail = tracking.item_or("failure_detail"_n, None);
    const Object attempt_id = ledger_.call("source_attempt_id"_n, candidate.index);
    if (!attempt_id.is_none()) result.set_item("source_attempt_id"_n, attempt_id);
    result.set_item("attempt_evidence"_n,
                    ledger_.call("failure_evidence"_n, candidate.index, reason, detail));
    record_process_candidate_result_in_parent(context_, ledger_, candidate.index, result);
    return result;
  }

  // These candidates have their results. An earlier one stays.
  void settle(Ref results) {
    for (const auto [index, result] : entries(results))
      results_.call("setdefault"_n, index, result);
    std::erase_if(remaining_, [&](const Candidate& one) { return results.contains(one.index); });
  }

  Ref context_;
  Object timeout_;
  Candidates remaining_;          // without a result so far, in the order of the batch
  Object results_ = make_dict();  // by candidate index
  Object ledger_;
  Object found_paths_;
  bool submits_at_once_ = false;
};

}  // namespace

Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch{
    "_evaluate_candidate_batch(ctx, batch, process_timeout_seconds=None)",
    [](Ref context, Ref graphs, Ref timeout) { return BatchRun{context, graphs, timeout}.run(); }};

}  // namespace genetic
