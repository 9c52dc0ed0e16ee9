/*
 * Checks backtest timings through the timing module and settles which copy counts. Where the
 * backtest ran, the timing comes from the attempt evidence or, failing that, from what this
 * process recorded, and is bound to its graph by a key. Where a finished candidate arrives, the
 * copies in it are gathered, validated and compared, and the one they agree on is checked against
 * the graph. A disagreement raises an error instead of one copy being preferred.
 */
#include "evaluation/timing.hpp"

#include "graph.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

const Global consume_timing{"consume_recorded_backtest_timing_payload"};
const Global graph_timing_key{"graph_timing_key"};
const Global validate_timing{"validate_backtest_timing_payload"};
const Global validate_graph_timing{"validate_graph_backtest_timing_payload"};
const Global validate_process_timing{"validate_process_backtest_timing_payload"};

// What a function of the timing module returns; what it refuses is refused as this candidate's.
template <class... A>
Object ask(const Global& function, A&&... arguments) {
  // The module's functions go through here, so that a refusal reaches callers as a RuntimeError
  // that speaks of the candidate, with the module's own message at its end.
  return read_or_refuse(
      [&] { return function(std::forward<A>(arguments)...); }, PyExc_RuntimeError,
      [](Ref error) { return text("genetic candidate has invalid backtest timing: ", error); });
}

}  // namespace

Function<Object(Ref)> validated_process_backtest_timing{
    "_validated_process_backtest_timing(timing)",
    [](Ref timing) { return ask(validate_timing, timing); }};

Function<Object(Ref, Ref)> consumed_process_backtest_timing{
    "_consumed_process_backtest_timing(graph, payload)", [](Ref graph, Ref payload) {
  // The key's presence decides, not its value: a payload whose backtest_timing is None still
  // passes that None on to the module.
  if (is_map(payload) && payload.contains("backtest_timing"_n))
    return ask(consume_timing, graph, payload.item("backtest_timing"_n),
               "include_identity"_k = true);
  return ask(consume_timing, graph, "include_identity"_k = true);
}};

Function<Object(Ref, Ref, Ref)> process_backtest_timing{
    "_process_backtest_timing(graph, attempt_evidence, payload)",
    [](Ref graph, Ref evidence, Ref payload) {
  const Object recorded = entry_of(evidence, "backtest_timing"_n);
  // Evidence without a timing falls back on the one recorded in this process; the comparison with
  // the payload below then does not take place here.
  if (recorded.is_none()) return consumed_process_backtest_timing(graph, payload);

  const Object timing = graph_bound_process_backtest_timing(graph, recorded);
  // Both copies are bound to the same graph before they are compared. Otherwise a copy that has
  // its graph key already would differ from one that lacks it, though the timings are the same.
  if (is_map(payload) && payload.contains("backtest_timing"_n)) {
    const Object submitted =
        graph_bound_process_backtest_timing(graph, payload.item("backtest_timing"_n));
    if (!submitted.equals(timing))
      raise(PyExc_RuntimeError,
            "genetic candidate attempt evidence backtest timing disagrees with submission payload "
            "backtest timing");
  }
  return timing;
}};

Function<Object(Ref, Ref)> validated_graph_process_backtest_timing{
    "_validated_graph_process_backtest_timing(graph, timing)",
    [](Ref graph, Ref timing) { return ask(validate_process_timing, graph, timing); }};

Function<Object(Ref, Ref)> validated_graph_backtest_timing{
    "_validated_graph_backtest_timing(graph, timing)",
    [](Ref graph, Ref timing) { return ask(validate_graph_timing, graph, timing); }};

Function<Object(Ref, Ref)> graph_bound_process_backtest_timing{
    "_graph_bound_process_backtest_timing(graph, timing)", [](Ref graph, Ref timing) {
  Object bound_timing = validated_graph_backtest_timing(graph, timing);
  // Replaces a key that the timing may already hold, so the result names the graph given here.
  bound_timing.set_item("graph_key"_n, graph_timing_key(graph));
  return bound_timing;
}};

std::vector<TimingPlace> timing_places(Ref candidate) {
  std::vector<TimingPlace> places;
  const auto look_into = [&](const char* name, Ref holder) {
    // A holder that is not a map, and an entry of None, count as no timing. A candidate with None
    // at the top and a timing in its payload thus yields one place, "submission payload".
    if (!is_map(holder)) return;
    Object timing = holder.item_or("backtest_timing"_n, None);
    if (!timing.is_none()) places.push_back({name, std::move(timing)});
  };
  look_into("candidate", candidate);
  look_into("attempt evidence", candidate.item_or("attempt_evidence"_n, None));
  look_into("submission payload", candidate.item_or("submission_payload"_n, None));
  return places;
}

Function<Object(Ref, Ref, bool)> candidate_backtest_timing_payload{
    "_candidate_backtest_timing_payload(_ctx, candidate, *, require_process_identity=False)",
    [](Ref, Ref candidate, bool require_process_identity) {
  std::vector<TimingPlace> places = timing_places(candidate);
  if (places.empty())
    raise(PyExc_RuntimeError, "genetic candidate is missing serialized backtest timing");
  // Every copy is replaced by its validated form first, so the comparison below works on what the
  // validator returned, not on the raw input.
  for (TimingPlace& place : places) place.timing = validated_process_backtest_timing(place.timing);

  // The first place found is the measure for the others. If the candidate and its payload differ,
  // the error names the submission payload; with a single place there is nothing to compare.
  const Object& timing = places.front().timing;
  for (const TimingPlace& place : places)
    if (&place != &places.front() && !place.timing.equals(timing))
      raise(PyExc_RuntimeError, "genetic candidate backtest timing disagrees with ", place.name,
            " backtest timing");

  // One check against the graph is enough here, since the copies are known to be equal. The
  // stricter one is chosen for results that came from a worker.
  const Object graph = candidate.item_or("graph"_n, None);
  return require_process_identity ? validated_graph_process_backtest_timing(graph, timing)
                                  : validated_graph_backtest_timing(graph, timing);
}};

}  // namespace genetic
