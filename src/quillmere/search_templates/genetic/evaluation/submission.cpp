/*
 * Ranks the passing candidates of a batch and hands their payloads to the context's queue. The
 * candidate dict carries the state: it must bear the mark of recording before it may be queued,
 * and gets a second mark once the queue has taken it. Ranking has no side effects on that state,
 * so it may be called on its own.
 */
#include "evaluation/submission.hpp"

#include "evaluation/evaluation.hpp"
#include "evaluation/payload.hpp"
#include "graphs.hpp"
#include "ranking.hpp"
#include "result.hpp"
#include "values.hpp"

namespace genetic {

namespace {

const Global score_candidate{"score_candidate"};

}  // namespace

Function<Object(Ref, Ref)> submit_candidate{"_submit_candidate(ctx, candidate)",
                                            [](Ref context, Ref candidate) -> Object {
  if (candidate.item_or("_submission_enqueued"_n, Py_False).truth()) return None;
  if (!candidate.item_or("_parent_recorded"_n, Py_False).truth())
    raise(PyExc_RuntimeError,
          "genetic candidate cannot enqueue before parent evaluation persistence");
  const Object payload = ensure_candidate_submission_payload(context, candidate);
  // An empty payload means there is nothing to submit; the candidate is left without the queued
  // mark.
  if (!payload.truth()) return None;
  const Object enqueue = context.attr_or("_enqueue_deferred_submission_payload"_n, None);
  if (!is_callable(enqueue))
    raise(PyExc_RuntimeError, "genetic search requires canonical submission enqueue");
  const Uninterrupted queueing{patience};  // broken off, it could take along what is written next
  const Object answer = enqueue(payload);
  // Just the value False counts as a refusal, which leaves the candidate unmarked and open to
  // another try. An answer of None still marks it as queued.
  if (!answer.is(Py_False)) candidate.set_item("_submission_enqueued"_n, true);
  return answer;
}};

Function<void(Ref, Ref)> submit_submittable_candidates{
    "_submit_submittable_candidates(ctx, candidates)", [](Ref context, Ref candidates) {
  const Uninterrupted queueing{patience};  // what is on record as passed has to be queued
  for (const Object& candidate : iterate(rank_submittable_candidates(candidates)))
    submit_candidate(context, candidate);
}};

Function<Object(Ref)> rank_submittable_candidates{"rank_submittable_candidates(candidates)",
                                                  [](Ref candidates) {
  std::vector<Object> passing;
  for (const Object& candidate : iterate(candidates))
    if (passes(candidate)) passing.push_back(candidate);

  const Object keys = make_list();
  for (const Object& candidate : passing) {
    // Scored without siblings, so a candidate's score does not depend on which others share its
    // batch.
    const Object score =
        score_candidate({candidate, "sibling_correlations"_k = make_tuple(),
                         "pool_correlation"_k = candidate.item_or("correlation"_n, None)});
    const Object index = to_int(candidate.item_or("candidate_index"_n, to_object(0)));
    const Object graph = canonical_graph_string(candidate.item_or("graph"_n, None));
    // The lowest key comes first, hence the negated score: 1.5 and 0.9 become -1.5 and -0.9, and
    // 1.5 leads. Equal scores fall back on the smaller candidate index, then on the graph's text,
    // which keeps the order repeatable.
    append(keys, make_tuple(negated(score), index, graph));
  }
  Object ranked = make_list();
  // The places index into passing, so keys must hold one entry per passing candidate in the same
  // order.
  for (const std::size_t place : lowest_first(keys)) append(ranked, passing[place]);
  return ranked;
}};

}  // namespace genetic
