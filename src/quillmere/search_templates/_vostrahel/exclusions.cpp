/*
 * Writes one log line for something left out of a search, with the labels of that search, its name
 * and the reason. log_exclusion gets the three labels from halvaric_log_context, which fills gaps
 * in the caller's context through generation_log_context, and gets the log method from
 * exclusion_logger. The level depends on how the reason's text begins, so the wording of reasons
 * built elsewhere is part of the contract.
 */
#include "exclusions.hpp"

namespace vostrahel {

namespace {

bool begins_with(Ref text, Ref opening) {
  // The direction -1 matches at the start of the text. A reason that is not a text matches no
  // opening and is logged as a warning.
  return PyUnicode_Check(text.get()) &&
         checked(PyUnicode_Tailmatch(text.get(), opening.get(), 0, PY_SSIZE_T_MAX, -1)) != 0;
}

}  // namespace

Function<Object(Ref, Ref, Ref, Ref)> generation_log_context{
    "_signal_generation_log_context(log_context=None, template_name='signal_generation', "
    "stage='fresh_candidates', generator='signal_generation')",
    [](Ref log_context, Ref template_name, Ref stage, Ref generator) {
  const auto label = [log_context](Ref key, Ref fallback) {
    const Object own =
        PyDict_Check(log_context.get()) ? log_context.item_or(key, None) : Object{None};
    // An empty label counts as missing, and a context that is not a dictionary gives no labels at
    // all. Both take the fallback, so the three keys are present in the result in any case.
    return to_text(own.truth() ? Ref{own} : fallback);
  };
  const Object labels = make_dict();
  labels.set_item("template"_n, label("template"_n, template_name));
  labels.set_item("stage"_n, label("stage"_n, stage));
  labels.set_item("generator"_n, label("generator"_n, generator));
  return labels;
}};

Function<Labels(Ref)> halvaric_log_context{"_halvaric_log_context(log_context=None)",
                                           [](Ref log_context) -> Labels {
  const Object labels =
      generation_log_context(log_context, "template_name"_k = "halvaric"_n,
                             "stage"_k = "fresh_candidates"_n, "generator"_k = "halvaric_graphs"_n);
  return {labels.item("template"_n), labels.item("stage"_n), labels.item("generator"_n)};
}};

Function<Labels(Ref)> generation_context{
    "_signal_generation_context(log_context=None)",
    [](Ref log_context) { return halvaric_log_context(log_context); }};

Function<Object(Ref)> exclusion_logger{"_halvaric_exclusion_logger(reason)", [](Ref reason) {
  // A value that only the user can choose is no fault; one that was declared wrongly is.
  const Object logger = bound("logger"_n);
  // These openings must stay equal to the ones config_child writes. "config param 'window' ..." is
  // logged as an error, while "unsupported config param type ..." has the words in another place
  // and stays a warning.
  if (begins_with(reason, "rotation requires explicit config param "_n))
    return logger.attr("debug"_n);
  if (begins_with(reason, "config param "_n)) return logger.attr("error"_n);
  return logger.attr("warning"_n);
}};

Function<void(Ref, Ref, Ref)> log_exclusion{
    "_halvaric_log_exclusion(reason, name, log_context=None)",
    [](Ref reason, Ref name, Ref log_context) {
  const auto [template_name, stage, generator] = halvaric_log_context(log_context);
  exclusion_logger(reason)(
      "signal_generation_template_excluded template=%s stage=%s generator=%s function=%s "
      "reason=%s"_n,
      template_name, stage, generator, name, reason);
}};

}  // namespace vostrahel
