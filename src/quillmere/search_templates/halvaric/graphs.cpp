// Draws random graphs without end, more often from names that did well before.

#include "halvaric.hpp"

#include <memory>

namespace halvaric {

namespace {

const Global random_module{"_random"};
const Global default_log_context{"_HALVARIC_LOG_CONTEXT"};
const Global feature_entries{"_feature_entries"};
const Global function_entries_for_kind{"_function_entries_for_kind"};
const Global generate_expression{"generate_random_signal_expression"};

// Keeps the order of the specs and any repeated names, so position i in the result belongs to spec
// i.
Object names_of(Ref specs) {
  Object names = make_list();
  for (const Object& spec : iterate(specs)) append(names, spec.item("name"_n));
  return names;
}

// The level is the name of the logger method to call, such as "error" or "info". The values after
// the message are passed on separately, for the logger to fill into the %r places.
template <class... A>
void log(Ref level, A&&... message) {
  engine.get().attr("logger"_n).call(level, std::forward<A>(message)...);
}

// The result is false in every case, so that a check can log its reason and fail in one statement.
template <class... A>
bool refuse(const char* reason, A&&... values) {
  log("error"_n, reason, std::forward<A>(values)...);
  return false;
}

constexpr const char* too_few_nodes =
    "halvaric disabled: node budget %r cannot produce a rotation root";

// Draws graph after graph. What the vocabulary and the era allow is settled before the first
// one, the weights follow the context's analytics.
class Graphs final : public Steps {
 public:
  Graphs(Ref context, Ref rng, Ref log_context, Ref template_name)
      : context_(context), random_(rng), log_context_(log_context), template_name_(template_name) {}

  // Set-up waits for the first request, so its checks and log messages come then and not when the
  // generator is made. ready_ turns true only after set_up succeeds; otherwise a null object is
  // returned in place of a graph.
  Object next(Ref) override {
    if (!ready_ && !set_up()) return {};
    ready_ = true;
    return draw();
  }

  // The list matches the Object members declared below one for one; a new Object member has to be
  // added here as well.
  void visit(Visit show, void* context) const override {
    for (const Object* held :
         {&context_, &random_, &log_context_, &template_name_, &max_depth_, &names_, &specs_,
          &leaf_names_, &feature_names_, &features_by_family_, &analytics_, &weights_,
          &leaf_weights_, &feature_weights_})
      show(*held, context);
  }

 private:
  // False, with the reason in the log, when no graph is possible.
  bool set_up() {
    // Comes first because the support calls below are given the log context.
    choose_log_context();
    const Object requested_depth = read_depth();
    if (!requested_depth) return false;

    const Object functions = function_entries_for_kind(context_.attr("vocabulary"_n), "rotation");
    const Object features = feature_entries(context_.attr("vocabulary"_n));
    const Object window_limit = support("_halvaric_window_limit"_n, context_, requested_depth);
    const Object node_limit = support("_halvaric_node_limit"_n, context_);
    // A limit of 1 is refused and 2 is the smallest that goes on. The registry and the rotations
    // are not asked for when this fails.
    if (less(node_limit, 2)) return refuse(too_few_nodes, node_limit);

    const Object registry = support("_halvaric_runtime_registry"_n, context_);
    Object rotations =
        support("_signal_generation_safe_rotations"_n, functions, window_limit, node_limit,
                registry, "log_context"_k = log_context_, "template_name"_k = template_name_,
                "stage"_k = "fresh_candidates", "generator"_k = "halvaric_graphs");
    const Object feature_specs =
        support("_halvaric_feature_specs"_n, features, "log_context"_k = log_context_);
    feature_names_ = names_of(feature_specs);
    features_by_family_ = support("_halvaric_feature_names_by_rotation_family"_n, feature_specs);
    // The leaf rotations and the depth limit below are both derived from this narrowed list, so
    // the narrowing has to come before them.
    rotations = support("_halvaric_rotations_within_node_budget"_n, rotations, node_limit,
                        "log_context"_k = log_context_);
    const Object leaf_rotations =
        support("_halvaric_leaf_safe_rotations"_n, rotations, features_by_family_);
    max_depth_ =
        support("_halvaric_max_depth_within_node_budget"_n, rotations, requested_depth, node_limit);

    // All that is missing is told at once.
    bool possible = true;
    if (!rotations.truth())
      possible = refuse("halvaric disabled: no SIGNAL-safe rotation functions available");
    if (!leaf_rotations.truth())
      possible = refuse("halvaric disabled: no feature-compatible rotation functions available");
    if (!feature_names_.truth())
      possible = refuse("halvaric disabled: no valid features available");
    if (!possible) return false;
    // Checked again because the node budget may have lowered the depth: a requested depth of 5
    // that is cut to 1 passes read_depth but is refused here.
    if (less(max_depth_, 2)) return refuse(too_few_nodes, node_limit);
    if (max_depth_.less(requested_depth))
      log("info"_n, "halvaric capped max_depth from %r to %r to stay within node budget %r",
          requested_depth, max_depth_, node_limit);

    // A generator given by the caller is kept; otherwise the module itself serves, as draw needs
    // only an object with randint that generate_expression also takes.
    if (random_.is_none()) random_ = random_module;
    names_ = names_of(rotations);
    leaf_names_ = names_of(leaf_rotations);
    specs_ = make_dict();
    // Keyed by name, so that a drawn name leads to its spec. Of two specs with the same name the
    // later one stays.
    for (const Object& spec : iterate(rotations)) specs_.set_item(spec.item("name"_n), spec);
    return true;
  }

  // A missing context is built only for a template name other than "halvaric". For "halvaric"
  // itself it stays None and, like an empty context from the caller, is replaced by the default.
  void choose_log_context() {
    if (log_context_.is_none() && !template_name_.equals("halvaric"_n))
      log_context_ = make_dict("template"_k = to_text(template_name_),
                               "stage"_k = "fresh_candidates", "generator"_k = "halvaric_graphs");
    if (!log_context_.truth()) log_context_ = default_log_context;
  }

  // The depth that the era asks for; null when it is none that a graph can have.
  Object read_depth() {
    const auto read = [this] {
      return support("_halvaric_required_era_value"_n, context_, "max_depth");
    };
    const auto depth = if_readable([&] { return to_int(read()); });
    if (!depth) {
      // The value is read anew for the message, because the failed attempt left nothing to show.
      refuse("halvaric disabled: invalid max_depth %r", read());
      return {};
    }
    if (less(*depth, 2)) {
      refuse("halvaric disabled: max_depth %r cannot produce a rotation root", *depth);
      return {};
    }
    return *depth;
  }

  Object draw() {
    // Both ends of randint are included: with a max_depth_ of 4 the depth is 2, 3 or 4. The depth
    // is drawn before the expression from the same source, so swapping the two would change what a
    // seeded source produces.
    const Object depth = random_.call("randint"_n, 2, max_depth_);
    // Fetched for each graph but compared by identity, so the weights are computed again only when
    // the context offers another object, not when the same one has changed inside.
    const Object analytics = support("_halvaric_current_analytics"_n, context_);
    // Null until the first graph, so that analytics of None count as new there.
    if (!analytics.is(analytics_)) weigh(analytics);
    return generate_expression(names_, specs_, weights_, leaf_names_, leaf_weights_,
                               features_by_family_, feature_weights_, depth, "rng"_k = random_);
  }

  void weigh(Ref analytics) {
    const Object maps = support("_halvaric_yield_maps"_n, analytics, names_, feature_names_);
    const Object functions = maps.item(0);
    const Object features = maps.item(1);
    // Each set of weights is made from the same names that draw passes next to it, the full list
    // and the leaf list separately, so that names and weights stay matched.
    weights_ = support("_halvaric_cum_weights"_n, names_, functions);
    leaf_weights_ = support("_halvaric_cum_weights"_n, leaf_names_, functions);
    feature_weights_ =
        support("_halvaric_feature_cum_weights_by_family"_n, features_by_family_, features);
    // Held, not only remembered: a later object could otherwise get the same address.
    analytics_ = analytics;
  }

  Object context_;
  Object random_;
  Object log_context_;
  Object template_name_;
  // Set once by next; the members up to features_by_family_ are not changed after that.
  bool ready_ = false;

  Object max_depth_;
  Object names_;
  Object specs_;
  Object leaf_names_;
  Object feature_names_;
  Object features_by_family_;

  // These four are replaced together by weigh. analytics_ is assigned last, so if a weight call
  // raises, the next draw computes them again.
  Object analytics_;
  Object weights_;
  Object leaf_weights_;
  Object feature_weights_;
};

}  // namespace

Function<Object(Ref, Ref, Ref, Ref)> graphs{
    "_halvaric_graphs(ctx, rng=None, log_context=None, template_name='halvaric')",
    [](Ref context, Ref rng, Ref log_context, Ref template_name) {
  return make_generator("_halvaric_graphs",
                        std::make_unique<Graphs>(context, rng, log_context, template_name));
}};

}  // namespace halvaric
