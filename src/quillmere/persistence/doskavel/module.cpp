// What the module offers: records, runners, the worker, and the default set of runners.

#include "history.hpp"
#include "records.hpp"
#include "row_values.hpp"
#include "runner.hpp"
#include "worker.hpp"

using namespace doskavel;

namespace {

// Makes one runner for each family of history. They share the repository, the consent gate and the
// batch size, and differ in the family's name and in the loader. Signals and strategies use the
// same kind of loader, made for a different product.
Function build_default_runners{
    "build_default_contributor_backfill_runners(*, repository: object, "
    "consent_gate: ContributorEventConsentGate, batch_size: int = 128) "
    "-> tuple[ContributorEventBackfillRunner, ...]",
    [](Ref repository, Ref consent_gate, Ref batch_size) {
  const auto runner = [&](Ref family, const Object& loader) {
    return bound("ContributorEventBackfillRunner"_n)(
        "repository"_k = repository, "source_family"_k = family, "consent_gate"_k = consent_gate,
        "load_records"_k = loader, "batch_size"_k = batch_size);
  };
  // Made in separate statements because C++ does not fix the order in which a call's arguments are
  // evaluated. This way the runners are built in the order in which the tuple lists them.
  const Object simulations = runner("simulations"_n, simulation_loader(repository));
  const Object signals = runner("signal_evaluations"_n, evaluation_loader(repository, "signal"_n));
  const Object strategies =
      runner("strategy_evaluations"_n, evaluation_loader(repository, "strategy"_n));
  return make_tuple(simulations, signals, strategies);
}};

}  // namespace

HOST_MODULE(doskavel,
            "Replays retained simulations and evaluations into the contributor event stream: each "
            "once, in order, as far as the contributor's consent allows, and across restarts.") {
  module.imports("json");
  module.imports("threading");
  module.imports_from("collections.abc", "Callable");
  module.imports_from("collections.abc", "Sequence");
  module.imports_from("typing", "Any");
  module.imports_from("quillmere.persistence.belvassor", "ContributorAdmissionBackpressure");
  module.imports_from("quillmere.persistence.belvassor", "_utc_now");
  module.imports_from("quillmere.persistence.contributor_event_consent",
                      "ContributorEventConsentGate");

  module.bind(backfill_record, batch_result);
  module.bind(row_get, json_value, json_object, nullable_json_object, nullable_json_list);
  // A class of its own under RuntimeError, so that code can catch this case apart from other
  // runtime errors.
  module.set("_Overtaken",
             ClassBody{"_Overtaken", "Another process has gone on with the replay meanwhile."}.make(
                 {PyExc_RuntimeError}));
  // source_key looks this class up by name whenever it makes a key, so the name here and the one
  // there must stay the same. build_default_runners finds the runner class below in the same way.
  module.set("_SourceKey", make_source_key_class());
  module.set("ContributorEventBackfillRunner", make_runner_class());
  module.set("ContributorEventBackfillWorker", make_worker_class());
  module.bind(simulation_loader, evaluation_loader, build_default_runners);
}
