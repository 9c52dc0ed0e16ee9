// The evaluation epochs, and where each applies: to which categories of artifacts, types of
// submissions and roles of processes.

#include "host/host.hpp"

#include <algorithm>

using namespace host;

namespace {

// Defines an enumeration of evaluation epochs and answers which of them apply to a category, a
// submission type or a process role. The answers for submissions and processes are drawn from the
// epochs that the "aggregations" category admits, picked out by a test on the epoch's text and
// returned in definition order. Roles are first brought to one spelling, then matched against
// fixed lists, and last against the epoch names themselves. Input that matches nothing ends in a
// ValueError that quotes it. The enumeration must exist before the sets and the category table,
// which are built from it.
const Global epoch_name{"EpochName"};
const Global standard_epochs{"_STANDARD_EPOCH_NAMES"};
const Global all_epochs{"_ALL_EPOCH_NAMES"};
const Global epochs_by_category{"_VALID_EPOCHS_BY_CATEGORY"};

// As an f-string shows a value.
Object formatted(Ref value) { return Object::take(PyObject_Format(value.get(), nullptr)); }

// Only builds the exception, so a caller can raise it directly or, as known does, chain it to the
// error that led to it.
Object unknown(const char* what, Ref value) {
  return Ref{PyExc_ValueError}(text("Unknown ", what, " '", formatted(value), "'"));
}

// What `look_up` finds. An error of this kind becomes the cause of one that names the value.
template <class LookUp>
Object known(const char* what, Ref value, PyObject* kind, LookUp look_up) {
  try {
    return look_up();
  } catch (const Error&) {
    const Caught error;
    // An error of another kind leaves unchanged. The two callers expect different kinds,
    // ValueError from the enumeration and KeyError from the category table, and both come out as a
    // ValueError.
    if (!error.is(kind)) error.rethrow();
    raise_from(error.value(), unknown(what, value));
  }
}

Method epoch_from_str{
    "EpochName.from_str(cls, value) -> EpochName\n"
    "Return the epoch with this value.",
    [](Ref type, Ref value) -> Object {
  // A member comes back as it is. Other values are looked up by epoch value, not by member name:
  // "signal_os" is found and "SIGNAL_OS" is refused.
  if (value.isinstance(type)) return value;
  return known("epoch", value, PyExc_ValueError, [&] { return type(to_text(value)); });
}};

Function valid_epochs_for_category{
    "valid_epochs_for_category(category: str) -> frozenset[EpochName]\n"
    "Return the epochs that a category of artifacts admits.",
    [](Ref category) {
  return known("epoch category", category, PyExc_KeyError,
               [&] { return epochs_by_category.get().item(to_text(category)); });
}};

// The epochs of aggregations that pass a test, in their order.
template <class Test>
Object aggregation_epochs(Test test) {
  const Object admitted = valid_epochs_for_category("aggregations"_n);
  const Object chosen = make_list();
  // Walks the enumeration and not the admitted set, because a frozenset has no order to rely on,
  // while an enumeration yields its members as they were defined. SIGNAL_IS_POOL is not admitted
  // for aggregations, so it appears in none of the results built here.
  for (const Object& epoch : iterate(epoch_name))
    if (admitted.contains(epoch) && test(epoch.attr("value"_n))) append(chosen, epoch);
  return to_tuple(chosen);
}

Function standard_aggregation_epochs{"_standard_aggregation_epochs() -> tuple[EpochName, ...]",
                                     [] { return aggregation_epochs([](Ref) { return true; }); }};

Function epoch_partition{"_epoch_partition(prefix: str) -> tuple[EpochName, ...]", [](Ref prefix) {
  // The underscore makes the prefix match a whole word. "signal" becomes "signal_", which picks
  // SIGNAL_IS and SIGNAL_OS in that order.
  const Object start = text(formatted(prefix), "_");
  return aggregation_epochs([&](Ref value) { return value.call("startswith"_n, start).truth(); });
}};

Function normalize_process_role{"_normalize_process_role(role: str | None) -> str", [](Ref role) {
  const Object name = role.truth() ? to_text(role) : Object{""_n};
  // " Signal_OS " becomes "signal-os". Submission types go through the same steps, so the names
  // that callers compare with must be lower case with hyphens.
  return name.call("strip"_n).call("lower"_n).call("replace"_n, "_", "-");
}};

Function epochs_for_submission_type{
    "epochs_for_submission_type(submission_type: str | None) -> tuple[EpochName, ...]\n"
    "Return the epochs that a signal or a strategy goes through.",
    [](Ref submission_type) {
  // The normalized form is what gets tested, while the refusal below quotes the value as it was
  // given. None normalizes to an empty string and is refused.
  const Object type = normalize_process_role(submission_type);
  if (!is_text(type, "signal") && !is_text(type, "strategy"))
    raise_object(unknown("submission type", submission_type));
  return epoch_partition(type);
}};

bool is_one_of(Ref role, std::initializer_list<const char*> names) {
  return std::any_of(names.begin(), names.end(), [&](auto name) { return is_text(role, name); });
}

// A process may serve one epoch alone: as "signal-os" or "signal-os-only".
Object epochs_named_by(Ref role) {
  // The role already has hyphens, so the epoch's underscores are changed to match:
  // "signal-os-only" loses its ending and equals "signal_os" written as "signal-os". Epoch values
  // are distinct, so at most one is found, and "signal-is-pool" finds none because the pool epoch
  // is not among the aggregation epochs.
  const Object epoch = role.call("removesuffix"_n, "-only");
  return aggregation_epochs(
      [&](Ref value) { return epoch.equals(value.call("replace"_n, "_", "-")); });
}

Function epochs_for_process_role{
    "epochs_for_process_role(role: str | None) -> tuple[EpochName, ...]\n"
    "Return the epochs that a process serves; without a role, all of the standard ones.",
    [](Ref given) {
  // Only None means that no role was given. An empty or blank string is normalized to "", matches
  // none of the lists or epochs, and is refused as unknown.
  if (given.is_none()) return standard_aggregation_epochs();
  const Object role = normalize_process_role(given);
  if (is_one_of(role, {"api", "api-server", "all", "all-serving", "server"}))
    return standard_aggregation_epochs();
  if (is_one_of(role, {"backtest", "correlation", "mi", "signal", "signal-backtest",
                       "signal-correlation", "signal-mi", "signal-validation"}))
    return epochs_for_submission_type("signal"_n);
  if (is_one_of(role, {"strategy", "strategy-mi", "strategy-validation"}))
    return epochs_for_submission_type("strategy"_n);
  // Reached when no fixed list holds the role. An empty result means that it names no epoch
  // either, which is the one way this function refuses.
  const Object epochs = epochs_named_by(role);
  if (epochs.size() == 0) raise_object(unknown("process role", given));
  return epochs;
}};

}  // namespace

HOST_MODULE(marrowtide, "Evaluation epochs and where they apply.") {
  // The class is made first because the expressions below name EpochName. With str as a base, a
  // member is also text and compares equal to its value.
  epoch_name.set(ClassBody{"EpochName", "An evaluation epoch."}
                     .set("SIGNAL_IS", "signal_is")
                     .set("SIGNAL_IS_POOL", "signal_is_pool")
                     .set("SIGNAL_OS", "signal_os")
                     .set("STRATEGY_IS", "strategy_is")
                     .set("STRATEGY_OS", "strategy_os")
                     .class_method(epoch_from_str)
                     .make({&PyUnicode_Type, import_from("enum", "Enum")}));
  // Defined by subtraction, so an epoch added to the class becomes standard unless it is taken out
  // here as well.
  standard_epochs.set(evaluate("frozenset(EpochName) - {EpochName.SIGNAL_IS_POOL}"));
  all_epochs.set(evaluate("frozenset(EpochName)"));
  // "signals" is the one category that admits SIGNAL_IS_POOL, and "strategies" is limited to the
  // two strategy epochs. The functions above depend on the "aggregations" entry being present.
  const Object by_category = make_dict(
      {"aggregations"_k = standard_epochs.get(), "features"_k = standard_epochs.get(),
       "signals"_k = all_epochs.get(), "universes"_k = standard_epochs.get(),
       "strategies"_k = evaluate("frozenset({EpochName.STRATEGY_IS, EpochName.STRATEGY_OS})")});
  epochs_by_category.set(Object::take(PyDictProxy_New(by_category.get())));
  module.bind(valid_epochs_for_category, standard_aggregation_epochs, epoch_partition,
              normalize_process_role, epochs_for_submission_type, epochs_for_process_role);
}
