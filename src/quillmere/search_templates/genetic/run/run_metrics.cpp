/*
 * Gathers the figures of a run into one dictionary and passes it as keywords to the recorder of
 * the search context, if there is one. Six of the keywords are first held against the recorder's
 * signature and dropped where it does not take them, so a recorder with fewer parameters can still
 * be called. The others are passed unasked, and the recorder has to accept them.
 */
#include "run/run_metrics.hpp"

#include "values.hpp"

namespace genetic {

Function<bool(Ref, Ref)> callable_accepts_keyword{
    "_callable_accepts_keyword(callable_obj, keyword)", [](Ref callable, Ref keyword) {
  const auto parameters = parameters_of(callable);
  // Without parameters to look at, the keyword is taken as accepted; a callable that refuses it
  // then fails in the call itself.
  if (!parameters) return true;
  for (const auto [name, parameter] : entries(*parameters)) {
    const Object kind = parameter.attr("kind"_n);
    // A parameter like **kwargs takes any keyword, whatever its own name is.
    if (kind.equals(parameter.attr("VAR_KEYWORD"_n))) return true;
    // A positional-only parameter of the same name does not count, because Python does not let it
    // be passed by keyword.
    if (name.equals(keyword) && (kind.equals(parameter.attr("POSITIONAL_OR_KEYWORD"_n)) ||
                                 kind.equals(parameter.attr("KEYWORD_ONLY"_n))))
      return true;
  }
  return false;
}};

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> record_search_run_metrics{
    "_record_search_run_metrics(ctx, config, *, process_count, candidate_count, "
    "generated_graph_count, unique_graph_count, duplicate_graph_count, improvement_round_count, "
    "terminal_reason, failure_count, elapsed_simulation_seconds)",
    [](Ref context, Ref config, Ref process_count, Ref candidate_count, Ref generated_count,
       Ref unique_count, Ref duplicate_count, Ref round_count, Ref terminal_reason,
       Ref failure_count, Ref elapsed_seconds) -> Object {
  const Object recorder = context.attr_or("record_search_run_metrics"_n, None);
  // A context without a callable recorder is no error: nothing is built and the answer is None.
  if (!is_callable(recorder)) return None;

  const Object metrics = make_dict();
  metrics.set_item("batch_size"_n, config.attr("_batch_size"_n));
  metrics.set_item("process_count"_n, to_int(process_count));
  metrics.set_item("candidate_count"_n, to_int(candidate_count));
  metrics.set_item("generated_graph_count"_n, to_int(generated_count));
  metrics.set_item("unique_graph_count"_n, to_int(unique_count));
  metrics.set_item("duplicate_graph_count"_n, to_int(duplicate_count));
  // Keeps the ratio from dividing by zero: 30 unique graphs of 40 generated give 0.75, and none
  // generated give 0.0.
  const bool has_graphs = to_int(generated_count).greater(to_object(0));
  metrics.set_item("unique_ratio"_n,
                   has_graphs ? to_double(unique_count) / to_double(generated_count) : 0.0);
  metrics.set_item("seed"_n, config.attr("_seed"_n));
  metrics.set_item("improvement_round_count"_n, to_int(round_count));
  metrics.set_item("terminal_reason"_n, to_text(terminal_reason));
  metrics.set_item("failure_count"_n, to_int(failure_count));
  metrics.set_item("elapsed_simulation_seconds"_n, to_double(elapsed_seconds));
  // Holds the seed and the process count a second time, so a recorder that takes this entry but no
  // "seed" still learns the seed.
  metrics.set_item(
      "determinism_metadata"_n,
      make_dict({"seed"_k = config.attr("_seed"_n), "process_count"_k = to_int(process_count),
                 "tie_semantics"_k = bound("TIE_SEMANTICS"_n)}));

  for (const Ref name :
       {"determinism_metadata"_n, "generated_graph_count"_n, "unique_graph_count"_n,
        "duplicate_graph_count"_n, "unique_ratio"_n, "seed"_n})
    if (!callable_accepts_keyword(recorder, name)) metrics.call("pop"_n, name);
  return recorder.apply(make_tuple(), metrics);
}};

}  // namespace genetic
