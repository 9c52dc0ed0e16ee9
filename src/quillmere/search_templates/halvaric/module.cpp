/*
 * Builds the Python module: it imports the collaborators first, then publishes the native
 * functions, the settings class and the analyzer under the names by which Python callers and the
 * native code find them. Native code looks up entries such as `_run_managed_halvaric` when it
 * runs, so the names here must agree with the ones used there.
 */
#include "halvaric.hpp"

using namespace host;
using namespace halvaric;

HOST_MODULE(halvaric, "Readable random-weighted template.") {
  constexpr const char* package = "quillmere.search_templates";
  module.imports("random", "_random");
  module.imports("time", "_time");
  module.imports_from("quillmere.config", "search_settings", "_search_settings");
  module.imports_from("quillmere.simulation.evaluation_verdicts", "gate_verdict", "_gate_verdict");
  for (const char* name : {"consume_recorded_backtest_timing_payload", "extract_backtest_row_count",
                           "extract_max_row_elapsed_seconds", "record_backtest_timing",
                           "validate_process_backtest_timing_payload"})
    module.imports_from("quillmere.simulation.backtest_timing", name);
  module.imports_from(package, "_engine");
  module.imports_from("quillmere.search_templates.generation_core",
                      "generate_random_signal_expression");
  module.imports_from(package, "tarnwick", "_tarnwick");
  constexpr const char* vocabulary_schema = "quillmere.search_templates.vocabulary_schema";
  module.imports_from(vocabulary_schema, "feature_entries", "_feature_entries");
  module.imports_from(vocabulary_schema, "function_entries_for_kind", "_function_entries_for_kind");

  module.bind(process_count, simulate_candidate, backtest_timing_payload, record_result,
              record_run_metrics);
  module.set("_HALVARIC_LOG_CONTEXT",
             make_dict("template"_k = "halvaric", "stage"_k = "fresh_candidates",
                       "generator"_k = "halvaric_graphs"));
  module.bind(graphs, run_managed, can_run_managed, positive_int, positive_float);
  // `with_config` looks the class up under this name, so the two have to change together.
  module.set("_HalvaricTemplate", make_template_class());
  module.bind(with_config, default_template);
  // Works only after `default_template` is bound. The mark is the one that `template_class` puts
  // on configured templates, so both forms show it.
  bound("halvaric"_n).set_attr("_quillmere_manages_evaluation"_n, true);
  module.bind(analyze);
}
