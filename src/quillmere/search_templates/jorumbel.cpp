// Turns the failures of an evaluated candidate into repaired candidates. The repair plans, and the
// way to apply them, come from the package's `reactions`; here they are screened, varied with peer
// graphs as further data children, applied, and ordered so that different repairs come first.

#include "graph_data/graph.hpp"

using namespace host;
using graph_data::add_key;
using graph_data::is_map;

namespace {

using Objects = std::vector<Object>;

const Global deepcopy{"_deepcopy"};
const Global combinations{"_combinations"};
const Global reactions{"_reactions"};
// Limits the variants with extra children for one plan. The plan itself is not counted, so a plan
// gives at most 1 + 8 = 9 candidates.
const Constant<Py_ssize_t> max_extra_data_variants{"MAX_EXTRA_DATA_VARIANTS", 8};
const Global redundant_repeat_guards{"_REDUNDANT_REPEAT_GUARDS"};

// An exception without text is reported by its type: `ValueError()` gives "ValueError", so an
// entry in the error list is not blank.
Function reaction_error_message{"_reaction_error_message(exc)", [](Ref exc) {
  const Object message = to_text(exc);
  return message.truth() ? message : Ref{exc.type()}.attr("__name__"_n);
}};

// --- data children ------------------------------------------------------------------------

// The further data children that a step lists: only maps count.
Objects listed_data_children(Ref step) {
  Objects graphs;
  if (!is_map(step)) return graphs;
  // A missing key and a value that is neither list nor tuple both mean no children. Of a list such
  // as [graph, None, 3] only the graph remains, and only it counts towards what the step already
  // has.
  const Object listed = step.item_or("additional_data_children"_n, make_tuple());
  if (!is_list_or_tuple(listed)) return graphs;
  for (const Object& child : iterate(listed))
    if (is_map(child)) graphs.push_back(child);
  return graphs;
}

// Deep copies keep the plans independent: the same peer graph can go into several variants, and a
// change made through one must not show in another.
void append_copy(Objects& graphs, Ref graph) {
  graphs.push_back(graph_data::deep_copy(graph, deepcopy.get()));
}

Function additional_data_children{"_additional_data_children(step)", [](Ref step) {
  Objects copies;
  for (const Object& child : listed_data_children(step)) append_copy(copies, child);
  return copies;
}};

// Counts are the host's integers: a plan may declare any number.
Function required_extra_data_child_count{"_required_extra_data_child_count(step)",
                                         [](Ref step) -> Object {
  const Object none = to_object(0);
  if (!is_map(step)) return none;
  const Object declared = step.item_or("data_child_count"_n, to_object(1));
  // A missing or unreadable count is taken as 1, which the graph being repaired already fills, so
  // such a step asks for nothing.
  const Object count = if_readable([&] { return to_int(declared); }).value_or(to_object(1));
  // The graph that the plan is applied to is the first data child.
  const Object present = to_object(1 + std::ssize(listed_data_children(step)));
  // With 3 declared and one child listed, 1 + 1 are present and 1 is missing. With 1 declared and
  // one listed the difference is -1, which becomes 0.
  const Object missing = minus(count, present);
  return missing.greater(none) ? missing : none;
}};

// The greatest need of a step, not the sum, because the steps share the extra graphs: steps
// lacking 1 and 2 children need two graphs, not three.
Function plan_required_extra_data_child_count{"_plan_required_extra_data_child_count(plan)",
                                              [](Ref plan) {
  Object most = to_object(0);
  if (!is_list_or_tuple(plan)) return most;
  for (const Object& step : iterate(plan))
    if (Object count = required_extra_data_child_count(step); count.greater(most)) most = count;
  return most;
}};

// Every step that lacks data children takes them from the start of the same graphs.
Function plan_with_additional_data_children{
    "_plan_with_additional_data_children(plan, extra_children)", [](Ref plan, Ref extra_children) {
  Objects steps;
  for (const Object& step : iterate(plan)) {
    if (!is_map(step)) {
      steps.push_back(step);
      continue;
    }
    // The step is copied before its children are replaced, because the same plan is used again for
    // the next variant and as a candidate of its own.
    const Object copy = to_dict(step);
    steps.push_back(copy);
    const Object missing = required_extra_data_child_count(copy);
    if (!missing.truth()) continue;
    // Children already listed stay in front, and the extra graphs follow them.
    Objects children = additional_data_children(copy);
    // Slicing with the host's integer avoids narrowing the count. From the extras (g1, g2), a step
    // lacking one takes g1 and a step lacking two takes both. A slice does not fail on too few
    // graphs, so the caller has to supply enough.
    const Object needed = Object::take(PySlice_New(nullptr, missing.get(), nullptr));
    for (const Object& child : iterate(extra_children.item(needed))) append_copy(children, child);
    copy.set_item("additional_data_children"_n, children);
  }
  return to_object(steps);
}};

// --- variants of a plan -------------------------------------------------------------------

Function unique_extra_data_graphs{
    "_unique_extra_data_graphs(result, extra_data_graphs, structural_key)",
    [](Ref result, Ref extra_data_graphs, Ref structural_key) {
  const Object source_key = structural_key(result.item_or("graph"_n, None));
  Objects unique;
  if (!extra_data_graphs.truth()) return unique;
  const Object seen = make_set();
  for (const Object& graph : iterate(extra_data_graphs)) {
    if (!is_map(graph)) continue;
    const Object key = structural_key(graph);
    // Drops graphs with the structure of the one being repaired, and later duplicates; the order
    // stays. If the source is A, then A, B, B, C leaves B, C.
    if (!key.equals(source_key) && add_key(seen, key)) unique.push_back(graph);
  }
  return unique;
}};

Function plan_extra_data_variants{
    "_plan_extra_data_variants(plan, result, extra_data_graphs, structural_key)",
    [](Ref plan, Ref result, Ref extra_data_graphs, Ref structural_key) {
  Objects variants;
  const Object required = plan_required_extra_data_child_count(plan);
  // A plan that lacks no children has no variants here; `derive_reaction_improvements` still tries
  // it as it stands.
  if (!required.greater(to_object(0))) return variants;
  const Objects graphs = unique_extra_data_graphs(result, extra_data_graphs, structural_key);
  // With too few distinct graphs no step is filled halfway. This also stops a huge declared count
  // before it reaches `combinations`, which cannot take a number beyond the platform's size type.
  if (required.greater(to_object(graphs.size()))) return variants;
  // Combinations keep the order of the graphs and never pair one with itself. Five graphs taken
  // two at a time give ten pairs, of which the loop below keeps the first eight.
  const Object chosen = combinations(graphs, required);
  for (const Object& children : iterate(chosen)) {
    variants.push_back(plan_with_additional_data_children(plan, children));
    if (std::ssize(variants) >= max_extra_data_variants) break;
  }
  return variants;
}};

// --- repeats ------------------------------------------------------------------------------

Function first_plan_step{"_first_plan_step(plan)", [](Ref plan) -> Object {
  // None stands for no usable first step, whether the plan is missing, empty, or begins with
  // something other than a map.
  if (!is_list_or_tuple(plan) || plan.size() == 0) return None;
  const Object step = plan.item(0);
  return is_map(step) ? step : None;
}};

Function has_failure{"_has_failure(result, names)", [](Ref result, Ref names) {
  if (!is_map(result)) return false;
  const Object failures = result.item_or("failures"_n, None);
  if (!is_map(failures)) return false;
  // Only the presence of the name counts, not the value stored under it.
  for (const Object& name : iterate(names))
    if (failures.contains(name)) return true;
  return false;
}};

// A key missing on both sides counts as equal, so two steps without a subfamily still match.
bool same_value(Ref a, Ref b, Ref key) { return a.item_or(key, None).equals(b.item_or(key, None)); }

// The kind of step that must not be repeated for the first guarded failure of a result, or null.
Object guarded_kind(Ref result) {
  const Object guards = redundant_repeat_guards;
  // Each guard pairs failure names with a step kind. Later guards are not consulted once one
  // matches, even if the result fails those too.
  for (const Object& guard : iterate(guards))
    if (has_failure(result, guard.item(0))) return guard.item(1);
  return {};
}

// Whether a plan begins like the one that made this result, which still fails what such a step
// is for.
Function is_redundant_reaction_repeat{"_is_redundant_reaction_repeat(result, plan)",
                                      [](Ref result, Ref plan) {
  const Object next = first_plan_step(plan);
  const Object prior = first_plan_step(result.item_or("reaction_plan"_n, None));
  if (next.is_none() || prior.is_none()) return false;
  // If the result still has `max_weight_max` and came from a plan starting with
  // `max_weight_condition`, another plan starting with that kind is redundant when family and
  // subfamily agree. A different family makes it worth trying.
  const Object kind = guarded_kind(result);
  return kind && next.item_or("kind"_n, None).equals(kind) &&
         prior.item_or("kind"_n, None).equals(kind) &&
         same_value(next, prior, "function_family"_n) &&
         same_value(next, prior, "function_subfamily"_n);
}};

// --- improvements -------------------------------------------------------------------------

Function plan_signature{"_plan_signature(plan)", [](Ref plan) {
  const Object step = first_plan_step(plan);
  // Plans without a usable first step share this one signature. It differs from that of a map
  // lacking the three keys, which gives None three times.
  if (step.is_none()) return make_tuple("", "", "");
  return make_tuple({step.item_or("kind"_n, None), step.item_or("function_family"_n, None),
                     step.item_or("function_subfamily"_n, None)});
}};

// Reorders without dropping: the first improvement of each signature moves ahead, and both groups
// keep their order. Signatures A, A, B, A come out as A, B, A, A.
Function prioritize_diverse_reaction_improvements{
    "_prioritize_diverse_reaction_improvements(improvements)", [](Ref improvements) {
  const Object signatures = make_set();
  Objects first;
  Objects rest;
  for (const Object& improvement : iterate(improvements)) {
    const Object signature = plan_signature(improvement.item_or("reaction_plan"_n, None));
    (add_key(signatures, signature) ? first : rest).push_back(improvement);
  }
  first.insert(first.end(), rest.begin(), rest.end());
  return to_object(first);
}};

// The repaired graph, or null when the plan cannot be applied: then its text joins `errors`.
Object apply(Ref result, Ref plan, Ref validator, Objects& errors) {
  // Stays null if the call below fails, which is how the caller recognizes a failed plan.
  Object repaired;
  tolerate([&] {
    repaired = reactions.get().call("apply_reaction_plan"_n, result.item("graph"_n), plan,
                                    "validator"_k = validator);
  }, [&](Ref error) { errors.push_back(reaction_error_message(error)); });
  return repaired;
}

// Besides returning the improvements, this writes error texts into `result` when plans fail, so
// the caller's map can change.
Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> derive_reaction_improvements{
    "derive_reaction_improvements(result, *, vocabulary, safe_rotation_specs, validator, "
    "structural_key, improvement_depth, max_plans=None, extra_data_graphs=())",
    [](Ref result, Ref vocabulary, Ref safe_rotation_specs, Ref validator, Ref structural_key,
       Ref improvement_depth, Ref max_plans, Ref extra_data_graphs) {
  Object failures = result.item_or("failures"_n, None);
  if (!failures.truth()) failures = make_dict();
  const Object plans = reactions.get().call("reaction_plans_for_failures"_n, failures, vocabulary,
                                            "safe_rotation_specs"_k = safe_rotation_specs,
                                            "max_plans"_k = max_plans);
  // Returns before anything is written to `result`.
  if (!plans.truth()) return make_list();

  Objects improvements;
  Objects errors;
  // Shared by all plans, so when two lead to the same structure, only the first is kept, together
  // with its plan.
  const Object seen = make_set();
  for (const Object& plan : iterate(plans)) {
    if (is_redundant_reaction_repeat(result, plan)) continue;
    Objects candidates = plan_extra_data_variants(plan, result, extra_data_graphs, structural_key);
    // The unvaried plan goes first and so wins over a variant that yields the same structure.
    candidates.insert(candidates.begin(), plan);
    for (const Object& candidate : candidates) {
      const Object graph = apply(result, candidate, validator, errors);
      // The null test must come first: there is no graph to take a key from after a failure.
      if (!graph || !add_key(seen, structural_key(graph))) continue;
      improvements.push_back(make_dict("graph"_k = graph, "reaction_plan"_k = candidate,
                                       "source_result"_k = result,
                                       "improvement_depth"_k = improvement_depth));
    }
  }
  if (!errors.empty()) {
    // The list holds every failure, even when other candidates succeeded. The single
    // `reaction_error` is set only when nothing came through, and holds the last text.
    result.set_item("reaction_errors"_n, errors);
    if (improvements.empty()) result.set_item("reaction_error"_n, errors.back());
  }
  return prioritize_diverse_reaction_improvements(to_object(improvements));
}};

}  // namespace

HOST_MODULE(jorumbel, "Parent-side reaction planning helpers for genetic search.") {
  // The names given last must match the `Global` objects above, which look them up in this module.
  module.imports_from("copy", "deepcopy", "_deepcopy");
  module.imports_from("itertools", "combinations", "_combinations");
  module.imports_from("quillmere.search_templates", "reactions", "_reactions");
  module.bind(max_extra_data_variants, reaction_error_message, additional_data_children,
              required_extra_data_child_count, plan_required_extra_data_child_count,
              plan_with_additional_data_children, unique_extra_data_graphs,
              plan_extra_data_variants, first_plan_step, has_failure);
  // The first guard whose failures a result has decides.
  module.set("_REDUNDANT_REPEAT_GUARDS",
             evaluate("((('max_weight_max', 'max_weight_exceeded'), 'max_weight_condition'),"
                      " (('delta_exposure_max', 'delta_exposure_exceeded'),"
                      " 'delta_exposure_condition'))"));
  module.bind(is_redundant_reaction_repeat, plan_signature,
              prioritize_diverse_reaction_improvements, derive_reaction_improvements);
}
