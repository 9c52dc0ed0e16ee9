// Where mismatches are recorded: a telemetry runtime that keeps the newest of them.

#include "istrevane.hpp"

namespace istrevane {
namespace {

const Global call_site_name{"_CALL_SITE_NAME"};
// Holds None until default_telemetry first runs; configure_telemetry replaces what it holds.
const Global shared_telemetry{"_DEFAULT_TELEMETRY"};
const Global telemetry_class{"SimulationContractSdkTelemetry"};
const Global runtime_class{"TelemetryRuntime"};
const Global severity{"Severity"};
const Global module_file{"__file__"};

Method init{
    "SimulationContractSdkTelemetry.__init__(self, runtime: TelemetryRuntime | None = None, *, "
    "clock_ns: Callable[[], int] = time.time_ns) -> None",
    [](Ref self, Ref given, Ref clock_ns) {
  // A runtime made here has one lane and room for 128 records. A runtime that is passed in keeps
  // its own settings and may be shared with other code.
  const Object runtime = given.truth() ? Object{given}
                                       : runtime_class("component"_k = "quillmere_sdk",
                                                       "lanes"_k = 1, "ring_capacity"_k = 128);
  self.set_attr("runtime"_n, runtime);
  self.set_attr("_clock_ns"_n, clock_ns);
  // The call site is registered once, on this very runtime, and warn_of_mismatch passes it back
  // with each record. Runtime and site therefore belong together, and changing to another runtime
  // takes a new instance, as configure_telemetry makes. The fields in the message template are all
  // names of fixed tags.
  const Object site = runtime.call(
      "register_call_site"_n,
      {"name"_k = call_site_name.get(),
       "description"_k =
           "Quillmere SDK observed a local/server simulation-contract projection mismatch.",
       "message_template"_k = "simulation contract projection mismatch reason={reason_code} "
                              "market={market_id} era={era_number} hash={projection_hash}",
       "value_unit"_k = "mismatches", "severity_default"_k = severity.get().attr("WARN"_n),
       "file"_k = module_file.get(), "line"_k = 47, "tag_keys"_k = tag_keys.get()});
  self.set_attr("_projection_mismatch_site"_n, site);
}};

// Asks the runtime on each read, so the number is current and nothing is counted here.
Method dropped_count{"SimulationContractSdkTelemetry.dropped_count(self) -> int",
                     [](Ref self) { return self.attr("runtime"_n).attr("dropped_count"_n); }};

// Hands one record to the runtime and returns the runtime's answer. Errors are left to the caller,
// `record`, which turns them into false.
Object warn_of_mismatch(Ref self, Ref mismatches, Ref epoch_ns, Ref reason_code, Ref tags) {
  const Object warn = self.attr("runtime"_n).attr("warn"_n);
  const Object site = self.attr("_projection_mismatch_site"_n);
  // The clock is read only when no time is given. The test is for None, so an explicit 0 is kept
  // as a time.
  const Object time = to_int(epoch_ns.is_none() ? self.call("_clock_ns"_n) : Object{epoch_ns});
  Object texts = make_list();
  for (const Object& mismatch : iterate(mismatches)) append(texts, to_text(mismatch));
  const Object reason = Object::take(PyUnicode_Join("; "_n.get(), texts.get()));
  // The value is 1.0 for each call, however many mismatch texts it brings; the texts go into the
  // reason, joined by "; ". When that gives an empty text, the reason code takes its place.
  return warn(site, 1.0, "epoch_ns"_k = time,
              "reason"_k = reason.truth() ? Ref{reason} : reason_code, "tags"_k = tags,
              "severity"_k = severity.get().attr("WARN"_n));
}

Method record{
    "SimulationContractSdkTelemetry.record_projection_mismatch(self, *, data: Mapping[str, Any], "
    "projection: Mapping[str, Any] | None, mismatches: Sequence[str], "
    "epoch_ns: int | None = None) -> bool\n"
    "Record one mismatch; false when the runtime refuses it or it cannot be recorded.",
    [](Ref self, Ref data, Ref projection, Ref mismatches, Ref epoch_ns) {
  // The code comes first because it is used twice: as a tag and as the reason of a record without
  // mismatch texts.
  const Object reason_code = mismatch_reason(mismatches);
  const Object tags = make_tags(data, projection, reason_code);
  // A simulation never fails for its telemetry.
  return if_it_works([&] {
    return warn_of_mismatch(self, mismatches, epoch_ns, reason_code, tags);
  }).value_or(Ref{Py_False});
}};

Method snapshot_anomalies{
    "SimulationContractSdkTelemetry.snapshot_anomalies(self) -> tuple[AnomalyRecord, ...]\n"
    "Return the records that the runtime holds, and leave them there.",
    [](Ref self) { return self.attr("runtime"_n).call("snapshot_anomalies"_n); }};

// Unlike snapshot_anomalies, this empties the runtime, so a second call returns only what was
// recorded in between.
Method drain_anomalies{
    "SimulationContractSdkTelemetry.drain_anomalies(self) -> list[AnomalyRecord]\n"
    "Take the records out of the runtime.",
    [](Ref self) { return self.attr("runtime"_n).call("drain_anomalies"_n); }};

}  // namespace

// dropped_count is added as a property and is read without a call, while the others are ordinary
// methods.
Object make_telemetry_class() {
  return ClassBody{"SimulationContractSdkTelemetry",
                   "Bounded wheel-local telemetry for SDK/server projection checks."}
      .methods(init)
      .property(dropped_count)
      .methods(record, snapshot_anomalies, drain_anomalies)
      .make();
}

Function<Object()> default_telemetry{
    "default_simulation_istrevane() -> SimulationContractSdkTelemetry\n"
    "Return the telemetry that the module records into, made on first use.",
    []() -> Object {
  // The first check spares later calls the making of an instance, which would also register a call
  // site on a new runtime.
  if (shared_telemetry.get().is_none()) {
    const Object fresh = telemetry_class();
    // Another thread may have been quicker, and its instance may hold records by now.
    if (shared_telemetry.get().is_none()) shared_telemetry.set(fresh);
  }
  // Reads the shared name again and does not return `fresh`, so a thread that came second gets the
  // instance that was kept.
  return shared_telemetry;
}};

Function<Object(Ref)> configure_telemetry{
    "configure_simulation_istrevane(runtime: TelemetryRuntime | None = None) "
    "-> SimulationContractSdkTelemetry\n"
    "Let the module record into another runtime from now on.",
    [](Ref runtime) {
  // The new instance is complete before it is shared, so an error in its constructor leaves the
  // earlier one in use. Records held by the earlier runtime are not carried over. With None the
  // new instance gets a runtime of its own.
  const Object fresh = telemetry_class(runtime);
  shared_telemetry.set(fresh);
  return fresh;
}};

Function<Object(Ref, Ref, Ref, Ref)> record_mismatch{
    "record_projection_mismatch(*, data: Mapping[str, Any], "
    "projection: Mapping[str, Any] | None, mismatches: Sequence[str], "
    "epoch_ns: int | None = None) -> bool\n"
    "Record one mismatch on the module's telemetry.",
    [](Ref data, Ref projection, Ref mismatches, Ref epoch_ns) {
  // Makes the shared instance if there is none yet. The arguments go by keyword because the method
  // takes them in no other way.
  return default_telemetry().call("record_projection_mismatch"_n, "data"_k = data,
                                  "projection"_k = projection, "mismatches"_k = mismatches,
                                  "epoch_ns"_k = epoch_ns);
}};

}  // namespace istrevane
