/*
 * Evaluates a batch of candidate graphs in worker processes and returns their results in the order
 * of the batch. BatchRun works in rounds: each takes the first remaining candidates, up to the
 * chunk limit, hands the evaluator callbacks bound to the current ledger, and drops those that got
 * a result. Results arrive through the intake closure while the evaluator runs, or are made from
 * its error when a worker failed or timed out. Any other error goes to end_with, which queues what
 * is recorded, closes the open attempts and rethrows.
 */
#include "evaluation/batch.hpp"

#include "evaluation/evaluation.hpp"
#include "evaluation/process_results.hpp"
#include "evaluation/recording.hpp"
#include "evaluation/submission.hpp"
#include "evaluation/worker.hpp"
#include "evaluation/worker_count.hpp"
#include "graph.hpp"

#include <algorithm>

using graph_data::is_map;

namespace genetic {

// Used both for results that workers sent and for failures made in the parent. The ledger learns
// the outcome either way, and it is told of a failed recording before the error is raised, because
// raising leaves no later chance here.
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

// Binds the queues of the ledger that is current when a round starts. A closure kept from an
// earlier round would still talk to the replaced ledger, so evaluate_next makes a new one each
// time.
Object make_simulate(Ref context, Ref ledger, Ref found_paths) {
  return make_closure("_evaluate_candidate_batch.<locals>._simulate(candidate)", context, ledger,
                      found_paths, [](Ref context, Ref ledger, Ref found_paths, Ref candidate) {
    return process_simulate_candidate({context, candidate, found_paths,
                                       ledger.attr("_backtest_boundary_queue"_n),
                                       ledger.attr("_backtest_acknowledgement_queues"_n)});
  });
}

// Takes in the result of a candidate as soon as its worker has sent it.
Object make_intake(Ref context, Ref ledger, bool submits_at_once, Ref results) {
  return make_closure(
      "_evaluate_candidate_batch.<locals>._record_completed_process_result(process_result)",
      context, ledger, submits_at_once, results,
      [](Ref context, Ref ledger, bool submits_at_once, Ref results, Ref process_result) {
    const Object index = process_result.attr("candidate_index"_n);
    const Object result = candidate_result_from_process_result(process_result);
    // The evidence of the worker goes into the ledger before the attempt is looked up and before
    // the result is recorded, since recording marks the candidate as finalized.
    ledger.call("apply_child_evidence"_n, index, result.item_or("attempt_evidence"_n, None));
    const Object attempt_id = ledger.call("source_attempt_id"_n, index);
    if (!attempt_id.is_none()) {
      result.set_item("source_attempt_id"_n, attempt_id);
      const Object payload = result.item_or("submission_payload"_n, None);
      // The payload gets the attempt id too, under its own key with a leading underscore, so that
      // a submission made from it can be traced to the attempt.
      if (is_map(payload)) payload.set_item("_source_attempt_id"_n, attempt_id);
    }
    results.set_item(index, result);  // as soon as it is on record, the end of a batch queues it
    record_process_candidate_result_in_parent(context, ledger, index, result);
    if (submits_at_once) submit_candidate(context, result);
  });
}

// One that contains itself would keep the evaluator looking for its features for ever. Like the
// evaluator, this takes only lists and tuples for children.
void refuse_endless(Ref graph) {
  // Anything that is no map has no children to follow and ends the descent. The guard counts the
  // depth, so a graph that contains itself raises an error instead of recursing without end.
  if (!is_map(graph)) return;
  const RecursionGuard guard;
  const Object children = graph_data::children(graph);
  if (!is_list_or_tuple(children)) return;
  for (const Object& child : iterate(children)) refuse_endless(child);
}

// The index is the position in the original batch and stays the same over all rounds. It is the
// key in results_ and in the calls to the ledger.
struct Candidate {
  Object index;
  Object graph;
};

class BatchRun {
 public:
  // All graphs are checked before a ledger exists, so a refused graph fails the call with no
  // attempts to close. The index is the size before the push: three graphs get 0, 1 and 2.
  BatchRun(Ref context, Ref graphs, Ref timeout) : context_(context), timeout_(timeout) {
    for (const Object& graph : iterate(graphs)) {
      refuse_endless(graph);
      remaining_.push_back({to_object(remaining_.size()), graph});
    }
  }
  ~BatchRun() {
    finally([this] { replace_ledger({}); });
  }
  BatchRun(const BatchRun&) = delete;
  BatchRun& operator=(const BatchRun&) = delete;

  Object run() {
    const std::size_t count = remaining_.size();
    if (count == 0) return make_list();
    // Opened before the check for cancellation, so that a search stopped by then still has a
    // ledger through which to close its candidates.
    open_ledger(count);
    if (is_cancelled()) {
      close_ledger("tarnwick_cancelled");
      return make_list();
    }
    try {
      evaluate_all();
    } catch (const Error&) {
      const Caught error;
      end_with(error);
    }
    // Results are gathered by index and not by arrival. Candidates without one are left out: if
    // only 0 and 2 of three have results, the list has two entries, so a position in it need not
    // be the candidate's index.
    Object results = make_list();
    for (std::size_t index = 0; index < count; ++index) {
      const Object result = results_.item_or(to_object(index), None);
      if (!result.is_none()) append(results, result);
    }
    return results;
  }

 private:
  bool is_cancelled() const { return context_.call("_submission_cancelled"_n).truth(); }

  // --- the ledger of one call of the evaluator, which counts attempts anew in each -----------

  void open_ledger(std::size_t size) {
    // Takes the first candidates of remaining_, which must be the same ones that evaluate_next
    // then hands to the evaluator. Both therefore use the same size, and remaining_ must not
    // change in between.
    const Object graphs = make_list();
    for (std::size_t i = 0; i < size; ++i)
      append(graphs, make_tuple(remaining_[i].index, remaining_[i].graph));
    replace_ledger(bound("_ProcessAttemptLedger"_n)(context_, graphs));
  }
  template <class... Detail>
  void close_ledger(const char* reason, Detail&&... detail) const {
    ledger_.call("finalize_all_open"_n, reason, std::forward<Detail>(detail)...);
  }
  // Its queues are closed with it, in finalizers, where an interrupt would get lost.
  void replace_ledger(Object by) {
    const Uninterrupted replacing;
    ledger_ = std::move(by);
  }

  // --- from the first candidate to the last --------------------------------------------------

  void evaluate_all() {
    const std::size_t count = remaining_.size();
    // Set before each step that can fail, so that end_with closes the attempts with the reason of
    // the step that was running. As this comes first, the reason is never null there.
    blame_ = "found_pnl_prefetch_failed";
    found_paths_ = prefetch_found_pnl_files(context_);
    if (timeout_.is_none())
      timeout_ = tarnwick.get().attr("DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS"_n);
    blame_ = "process_capacity_resolution_failed";
    // A single candidate, or more than one requested job, has each result submitted on arrival.
    // With several candidates and one job, the intake only records them, and run() does not submit
    // them when it ends normally.
    submits_at_once_ =
        count == 1 || parallel_evaluation_requested_jobs(context_).greater(to_object(1));
    const std::size_t limit = saturated(parent_prefetch_chunk_size(context_, to_object(count)));
    // With 10 candidates and a limit of 4, the ledger of all 10 is replaced by one for the first
    // 4. The rounds then take 4, 4 and 2 if each candidate gets its result.
    if (limit < count) open_ledger(limit);  // the first one is for the whole batch
    ledger_.call("prepare_for_processes"_n);

    while (!remaining_.empty() && !is_cancelled()) {
      const std::size_t size = std::min(limit, remaining_.size());
      blame_ = "tarnwick_aborted";
      // False in the first round, whose ledger is already prepared. Later rounds close the old
      // ledger before opening the next, and candidates left without a result come first again: if
      // 3 of the first 4 finish, the second round takes the fourth and the next three.
      if (remaining_.size() < count) {
        close_ledger("process_attempt_retried");
        open_ledger(size);
        ledger_.call("prepare_for_processes"_n);
      }
      evaluate_next(size);
      const auto has_result = [&](const Candidate& one) { return results_.contains(one.index); };
      // Keeps the order of the others. A round that settled nobody would leave the same candidates
      // at the front, so the loop would not end without this break.
      if (std::erase_if(remaining_, has_result) == 0) break;  // another try would end like this one
    }
    // Reached when all have results, after a cancellation and after a round without progress. What
    // is still open by then is closed as missing its result.
    close_ledger("process_result_missing");
  }

  // Evaluates the first of the remaining candidates together.
  void evaluate_next(std::size_t size) {
    const Object graphs = make_list();
    for (std::size_t i = 0; i < size; ++i) append(graphs, remaining_[i].graph);
    blame_ = "candidate_feature_prefetch_failed";
    // Runs for the candidates of this round only, and under its own blame, which is set back
    // before the evaluator starts.
    tarnwick.get().call("prefetch_candidate_features"_n, context_, graphs);
    blame_ = "tarnwick_aborted";
    const Object candidates = make_list();
    for (std::size_t i = 0; i < size; ++i)
      append(candidates,
             tarnwick.get().call("CandidateEvaluation"_n, "candidate_index"_k = remaining_[i].index,
                                 "graph"_k = remaining_[i].graph));
    const Object simulate = make_simulate(context_, ledger_, found_paths_);
    const Object config = make_config();
    try {
      const Object process_results = tarnwick.get().call("evaluate_candidate_batch"_n, candidates,
                                                         simulate, "config"_k = config);
      for (const Object& process_result : iterate(process_results)) {
        const Object index = process_result.attr("candidate_index"_n);
        // A result that the intake has already stored is kept, because it is the one that carries
        // the attempt id and went through recording. A second conversion would replace it with a
        // bare one.
        if (!results_.contains(index))
          results_.set_item(index, candidate_result_from_process_result(process_result));
      }
    } catch (const Error&) {
      const Caught error;
      // The type is tested first, since concerns_only_candidates reads attributes of the
      // evaluator's own error and also sets the blame. If the error names only candidates, they
      // have their failed results by now and the round counts as finished.
      if (!error.is(tarnwick.get().attr("ProcessEvaluationError"_n)) ||
          !concerns_only_candidates(error.value()))
        error.rethrow();
    }
  }

  // Built anew for each round because most callbacks are bound to the current ledger. The intake
  // gets the results_ object itself, so what it stores is visible to the loop in evaluate_all. The
  // timeout is no longer None here, as evaluate_all has filled in the default.
  Object make_config() const {
    const Object usual_priority = bound("_search_settings"_n).attr("DEFAULT_PROCESS_PRIORITY"_n);
    return tarnwick.get().call(
        "ProcessEvaluationConfig"_n,
        {"n_jobs"_k = parallel_evaluation_requested_jobs(context_), "max_retries"_k = 1,
         "timeout_seconds"_k = timeout_,
         "process_priority"_k = context_.attr_or("_process_priority"_n, usual_priority),
         "worker_memory_limit_bytes"_k = context_worker_memory_limit_bytes(context_),
         "worker_processes"_k = context_.attr_or("_worker_processes"_n, None),
         "pre_dispatch_callback"_k = ledger_.attr("pre_dispatch"_n),
         "lifecycle_callback"_k = ledger_.attr("lifecycle"_n),
         "progress_callback"_k = ledger_.attr("progress"_n),
         "completed_result_callback"_k = make_intake(context_, ledger_, submits_at_once_, results_),
         "parent_poll_callback"_k = ledger_.attr("poll_backtest_boundaries"_n),
         "stop_requested"_k = context_.attr_or("_submission_cancelled"_n, None),
         "drain_terminal_timeouts"_k = true});
  }

  // --- when something fails ------------------------------------------------------------------

  // Gives the candidates that an error of the evaluator names their failed results. False if it
  // speaks of more than them, which ends the batch.
  bool concerns_only_candidates(Ref process_error) {
    const auto end = [this](const char* reason, Ref detail) {
      blame_ = reason;
      blame_detail_ = detail;
      return false;
    };
    if (tarnwick_error_is_search_fatal(process_error))
      return end("fatal_tarnwick_failure", process_error);

    // An error without a list of terminal errors, or with an empty one, stands for itself as the
    // only entry.
    Object errors = process_error.attr_or("terminal_errors"_n, None);
    if (!errors.truth()) errors = make_tuple(process_error);
    // Entries are handled in order, so failures before an unsupported or unmatched one are already
    // recorded when the batch ends. The blame detail is then that entry and not the error around
    // it.
    for (const Object& error : iterate(errors)) {
      if (!is_isolated(error)) return end("unsupported_tarnwick_failure", error);
      const Object index = error.attr_or("candidate_index"_n, None);
      const auto candidate = std::ranges::find_if(
          remaining_, [&](const Candidate& one) { return one.index.equals(index); });
      if (candidate == remaining_.end()) return end("unmatched_tarnwick_failure", error);
      // A candidate whose result came in before the error keeps it, and its failure is not
      // recorded a second time.
      if (!results_.contains(index)) results_.set_item(index, record_failure(*candidate, error));
    }
    return true;
  }

  // Only a failed worker or a timeout is tied to one candidate. Any other terminal reason, a
  // missing one included, ends the batch.
  static bool is_isolated(Ref error) {
    const Object reason = error.attr_or("terminal_reason"_n, None);
    return reason.equals(tarnwick.get().attr("TERMINAL_WORKER_FAILED"_n)) ||
           reason.equals(tarnwick.get().attr("TERMINAL_WORKER_TIMEOUT"_n));
  }

  // Reason and detail are taken from the tracking arguments of the result, so the ledger's
  // evidence and the recorded failure say the same. Id and evidence are added before the
  // recording, which reads the result and then marks the candidate as finalized. If recording
  // raises, the result never reaches results_.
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

  // The only way out with an error, which stays the one that the caller sees: first, what is on
  // record is queued, and what is open closed.
  [[noreturn]] void end_with(const Caught& error) const {
    const Uninterrupted ending{patience};
    // A failure while cleaning up becomes a note on the original error instead of taking its
    // place.
    const auto try_to = [&](const char* complaint, auto act) {
      tolerate(act,
               [&](Ref another) { error.value().call("add_note"_n, text(complaint, another)); });
    };
    // Queueing comes first, and closing is attempted even if queueing throws past try_to, so a
    // failed submission does not leave attempts open.
    run_both([&] {
      try_to("a signal could not be queued: ", [&] {
        const Object recorded = make_list();
        // Only results that are marked as recorded are queued. The intake stores a result before
        // recording it, so results_ can hold one whose recording failed.
        for (const auto [index, result] : entries(results_))
          if (result.item_or("_parent_recorded"_n, Py_False).truth()) append(recorded, result);
        submit_submittable_candidates(context_, recorded);
      });
    }, [&] {
      try_to("an attempt could not be closed: ", [&] {
        close_ledger(blame_, blame_detail_ ? Ref{blame_detail_} : Ref{error.value()});
      });
    });
    error.rethrow();
  }

  Ref context_;
  Object timeout_;
  std::vector<Candidate> remaining_;  // without a result so far, in the order of the batch
  // One dict for the whole run, shared with the intake closures. Assigning a new one during a
  // round would cut them off.
  Object results_ = make_dict();      // by candidate index
  // Looked up once before the first round and handed to the simulate closure of every round.
  Object found_paths_;
  bool submits_at_once_ = false;
  Object ledger_;
  // Why an error closes the attempts that are open: the step that failed, and the detail, unless
  // that is the error itself.
  const char* blame_ = nullptr;
  Object blame_detail_;
};

}  // namespace

// The BatchRun is a temporary, so its ledger is released when this call ends, whether it returns
// or throws.
Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch{
    "_evaluate_candidate_batch(ctx, batch, process_timeout_seconds=None)",
    [](Ref context, Ref graphs, Ref timeout) { return BatchRun{context, graphs, timeout}.run(); }};

}  // namespace genetic
