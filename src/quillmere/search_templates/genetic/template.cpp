/*
 * Builds the Python classes through which the search is set up and started. A configured template
 * checks its settings once, freezes itself and runs the search when called; its random state alone
 * moves on afterwards. The default template holds no settings: it reads the module's constants at
 * each access and makes a new configured template for each call. The callable module class passes
 * calls and unknown attributes on to that default template, so the module can be used like a
 * template itself.
 */
#include "template.hpp"

#include "graphs.hpp"
#include "search_run.hpp"
#include "settings.hpp"

// The parameters of a template and of `with_config`.
#define SETTINGS                                                    \
  "batch_size=DEFAULT_BATCH_SIZE, "                                 \
  "initial_candidates=None, "                                       \
  "restart_threshold=DEFAULT_RESTART_THRESHOLD, "                   \
  "elite_fraction=DEFAULT_ELITE_FRACTION, "                         \
  "diversity_weight=DEFAULT_DIVERSITY_WEIGHT, "                     \
  "parsimony_weight=DEFAULT_PARSIMONY_WEIGHT, "                     \
  "operator_rates=None, "                                           \
  "max_improvement_depth=DEFAULT_MAX_IMPROVEMENT_DEPTH, "           \
  "max_improvement_candidates=DEFAULT_MAX_IMPROVEMENT_CANDIDATES, " \
  "max_improvement_rounds=DEFAULT_MAX_IMPROVEMENT_ROUNDS, "         \
  "process_timeout_seconds=_tarnwick.DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS"

using search_run::set_unless_frozen;
using search_run::store;

namespace genetic {

namespace {

// The two objects are reached through their names in the module: with_config makes instances of
// the first, and the callable module turns to the second.
const Global template_class{"_GeneticTemplate"};
const Global default_template{"_default_genetic_template"};

// The parameters follow the order of SETTINGS, here and in with_config; a setting moved or added
// there has to move in both.
Method template_init{
    "_GeneticTemplate.__init__(self, " SETTINGS ")",
    [](Ref self, Ref batch_size, Ref initial_candidates, Ref restart_threshold, Ref elite_fraction,
       Ref diversity_weight, Ref parsimony_weight, Ref rates, Ref improvement_depth,
       Ref improvement_candidates, Ref improvement_rounds, Ref timeout) {
  // Stays false until all settings have passed their checks, so a constructor that throws leaves
  // no frozen template behind.
  store(self, "_frozen"_n, false);
  store(self, "_batch_size"_n, positive_int(batch_size, "batch_size"_n));
  // Kept in a plain form, from which the property of the same name makes graphs again.
  store(self, "_initial_candidates"_n, plain_initial_candidates(initial_candidates));
  // The seed is drawn, not given: each template gets its own, and its random state begins from it.
  const Object seed = generate_run_seed();
  store(self, "_seed"_n, seed);
  store(self, "_rng_state"_n, managed_rng_state(seed));
  store(self, "_restart_threshold"_n, positive_int(restart_threshold, "restart_threshold"_n));
  // Together with the check below this allows the range above 0 up to and including 1: 0.25 and
  // 1.0 are accepted, 0 and 1.5 are refused.
  const Object fraction = positive_float(elite_fraction, "elite_fraction"_n);
  store(self, "_elite_fraction"_n, fraction);
  if (fraction.greater(to_object(1.0)))
    raise(PyExc_ValueError, "genetic elite_fraction must be <= 1");
  store(self, "_diversity_weight"_n, nonnegative_float(diversity_weight, "diversity_weight"_n));
  store(self, "_parsimony_weight"_n, nonnegative_float(parsimony_weight, "parsimony_weight"_n));
  // The template keeps the complete map, with the defaults filled in, and not the dictionary it
  // was given.
  store(self, "_operator_rates"_n, operator_rates(rates));
  store(self, "_max_improvement_depth"_n,
        optional_nonnegative_int(improvement_depth, "max_improvement_depth"_n));
  // For this limit and the one on rounds, None means no limit, and 0 means that no improvement is
  // evaluated.
  store(self, "_max_improvement_candidates"_n,
        optional_nonnegative_int(improvement_candidates, "max_improvement_candidates"_n));
  store(self, "_max_improvement_rounds"_n,
        optional_nonnegative_int(improvement_rounds, "max_improvement_rounds"_n));
  store(self, "_process_timeout_seconds"_n, positive_float(timeout, "process_timeout_seconds"_n));
  // From here on a plain assignment to an attribute is refused by __setattr__.
  store(self, "_frozen"_n, true);
}};

// Guards assignments from Python code. The template's own methods write with store, which still
// works when it is frozen.
Method template_setattr{
    "_GeneticTemplate.__setattr__(self, name, value)",
    [](Ref self, Ref name, Ref value) { set_unless_frozen(self, name, value, "genetic"); }};

// The attribute name is a template argument, so each getter is a plain function that needs no
// state of its own.
template <Literal Name>
Object stored(Ref self) {
  return self.attr(interned<Name>());
}

// Two reads without a store between them give generators that draw the same numbers. What is drawn
// takes effect on the template only if the generator goes back through _store_rng_state.
Object rng_at_stored_state(Ref self) { return rng_from_state(self.attr("_rng_state"_n)); }

// The list is made anew for each read, so a caller who adds to it does not change the template.
// None stays None and is not turned into an empty list.
Object thawed_initial_candidates(Ref self) {
  const Object frozen = self.attr("_initial_candidates"_n);
  if (frozen.is_none()) return None;
  Object graphs = make_list();
  for (const Object& graph : iterate(frozen)) append(graphs, thaw_graph_data(graph));
  return graphs;
}

// The values are handed out as stored, save for three: the candidates are thawed, the generator is
// built from its state, and the operator rates are given as a new dictionary, so that changes to
// it do not reach the frozen template.
Method<Object(Ref)> template_properties[] = {
    {"_GeneticTemplate.batch_size(self)", stored<"_batch_size">},
    {"_GeneticTemplate.initial_candidates(self)", thawed_initial_candidates},
    {"_GeneticTemplate.rng(self)", rng_at_stored_state},
    {"_GeneticTemplate.seed(self)", stored<"_seed">},
    {"_GeneticTemplate.restart_threshold(self)", stored<"_restart_threshold">},
    {"_GeneticTemplate.elite_fraction(self)", stored<"_elite_fraction">},
    {"_GeneticTemplate.diversity_weight(self)", stored<"_diversity_weight">},
    {"_GeneticTemplate.parsimony_weight(self)", stored<"_parsimony_weight">},
    {"_GeneticTemplate.operator_rates(self)",
     [](Ref self) { return to_dict(self.attr("_operator_rates"_n)); }},
    {"_GeneticTemplate.max_improvement_depth(self)", stored<"_max_improvement_depth">},
    {"_GeneticTemplate.max_improvement_candidates(self)", stored<"_max_improvement_candidates">},
    {"_GeneticTemplate.max_improvement_rounds(self)", stored<"_max_improvement_rounds">},
    {"_GeneticTemplate.process_timeout_seconds(self)", stored<"_process_timeout_seconds">}};

// Does the same as the rng property. A batch that draws from it has to give it back to
// _store_rng_state, or the next batch begins with the same numbers.
Method<Object(Ref)> template_rng_for_batch{"_GeneticTemplate._rng_for_batch(self)",
                                           rng_at_stored_state};

// The counterpart of _rng_for_batch. None is ignored, so a caller without a generator may pass on
// what it has, and the old state stays.
Method template_store_rng_state{"_GeneticTemplate._store_rng_state(self, rng)",
                                [](Ref self, Ref rng) {
  if (!rng.is_none()) store(self, "_rng_state"_n, rng.call("getstate"_n));
}};

Method template_call{"_GeneticTemplate.__call__(self, ctx)", [](Ref self, Ref context) {
  // The search is looked up by name at the time of the call, so a replacement put into the module
  // is the one that runs.
  return bound("_run_genetic_search"_n)(context, self);
}};

// What the module holds under this name now.
template <Literal Name>
Object current(Ref) {
  // A template made by with_config fixes its values when it is made; the default one follows later
  // changes to the module's constants.
  return bound(interned<Name>());
}

// The default template has no seed, generator or candidates to show, because each of its calls
// makes a template with a seed of its own.
Object nothing(Ref) { return None; }

Method<Object(Ref)> default_properties[] = {
    {"_DefaultGeneticTemplate.batch_size(self)", current<"DEFAULT_BATCH_SIZE">},
    {"_DefaultGeneticTemplate.initial_candidates(self)", nothing},
    {"_DefaultGeneticTemplate.rng(self)", nothing},
    {"_DefaultGeneticTemplate.seed(self)", nothing},
    {"_DefaultGeneticTemplate.restart_threshold(self)", current<"DEFAULT_RESTART_THRESHOLD">},
    {"_DefaultGeneticTemplate.elite_fraction(self)", current<"DEFAULT_ELITE_FRACTION">},
    {"_DefaultGeneticTemplate.diversity_weight(self)", current<"DEFAULT_DIVERSITY_WEIGHT">},
    {"_DefaultGeneticTemplate.parsimony_weight(self)", current<"DEFAULT_PARSIMONY_WEIGHT">},
    {"_DefaultGeneticTemplate.operator_rates(self)",
     [](Ref) { return to_dict(bound("DEFAULT_OPERATOR_RATES"_n)); }},
    {"_DefaultGeneticTemplate.max_improvement_depth(self)",
     current<"DEFAULT_MAX_IMPROVEMENT_DEPTH">},
    {"_DefaultGeneticTemplate.max_improvement_candidates(self)",
     current<"DEFAULT_MAX_IMPROVEMENT_CANDIDATES">},
    {"_DefaultGeneticTemplate.max_improvement_rounds(self)",
     current<"DEFAULT_MAX_IMPROVEMENT_ROUNDS">},
    {"_DefaultGeneticTemplate.process_timeout_seconds(self)",
     [](Ref) { return bound("_tarnwick"_n).attr("DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS"_n); }}};

// Builds a template from the defaults and runs it at once. Two calls share no seed and no random
// state, and with_config is looked up anew each time.
Object search_by_default(Ref context) { return bound("with_config"_n)()(context); }

Method default_call{"_DefaultGeneticTemplate.__call__(self, ctx)",
                    [](Ref, Ref context) { return search_by_default(context); }};

// Calling the module is calling the default template: arguments and keywords go on unchanged, so a
// wrong number of them is refused there.
Method module_call{"_CallableGeneticModule.__call__(self, *args, **kwargs)",
                   [](Ref, Ref arguments, Ref keywords) {
  return default_template.get().apply(arguments, keywords);
}};

// Python asks __getattr__ only when the normal lookup has failed, so the module's own names come
// before the properties of the default template.
Method module_getattr{"_CallableGeneticModule.__getattr__(self, name)", [](Ref, Ref name) {
  const Object found = default_template.get().find_attr(name);
  // The error carries the missing name alone and is raised from None, so no inner error is shown
  // as its cause.
  if (!found) raise_from(None, Ref{PyExc_AttributeError}(name));
  return found;
}};

}  // namespace

// Names the attributes that the constructor stores, apart from the frozen flag. A new setting
// belongs in this list as well as in SETTINGS, the constructor, the getters and with_config.
Object make_template_class() {
  ClassBody body = search_run::template_class(
      "_GeneticTemplate",
      {"_batch_size", "_initial_candidates", "_rng_state", "_seed", "_restart_threshold",
       "_elite_fraction", "_diversity_weight", "_parsimony_weight", "_operator_rates",
       "_max_improvement_depth", "_max_improvement_candidates", "_max_improvement_rounds",
       "_process_timeout_seconds"});
  body.methods(template_init, template_setattr);
  for (auto& getter : template_properties) body.property(getter);
  return body.methods(template_rng_for_batch, template_store_rng_state, template_call).make();
}

// Checks nothing itself: the constructor refuses bad values. Passing by keyword ties each value to
// its name and not to its place.
Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> with_config{
    "with_config(" SETTINGS ")",
    [](Ref batch_size, Ref initial_candidates, Ref restart_threshold, Ref elite_fraction,
       Ref diversity_weight, Ref parsimony_weight, Ref rates, Ref improvement_depth,
       Ref improvement_candidates, Ref improvement_rounds, Ref timeout) {
  return template_class(
      "batch_size"_k = batch_size, "initial_candidates"_k = initial_candidates,
      "restart_threshold"_k = restart_threshold, "elite_fraction"_k = elite_fraction,
      "diversity_weight"_k = diversity_weight, "parsimony_weight"_k = parsimony_weight,
      "operator_rates"_k = rates, "max_improvement_depth"_k = improvement_depth,
      "max_improvement_candidates"_k = improvement_candidates,
      "max_improvement_rounds"_k = improvement_rounds, "process_timeout_seconds"_k = timeout);
}};

// The class gets no constructor or __setattr__ here, as it has no settings to check or freeze; its
// properties read the module instead.
Object make_default_template_class() {
  ClassBody body{"_DefaultGeneticTemplate"};
  body.set("_quillmere_manages_evaluation", true);
  for (auto& getter : default_properties) body.property(getter);
  return body.methods(default_call).make();
}

// Shares its code with the call of the default template, so both ways of starting a search with
// the defaults behave alike.
Function<Object(Ref)> default_search{"genetic(ctx)", search_by_default};

// Python looks for __call__ on the type of an object, not on the object, so a module can be called
// only if its class defines it. Deriving from ModuleType keeps such an object a real module.
Object make_callable_module_class() {
  return ClassBody{"_CallableGeneticModule"}
      .methods(module_call, module_getattr)
      .make({bound("_types"_n).attr("ModuleType"_n)});
}

}  // namespace genetic
