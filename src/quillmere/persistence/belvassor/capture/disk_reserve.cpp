// Captures pause while the disk has less room than the work under way may still need.

#include "capture/parts.hpp"
#include "limits.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Works out how much free disk space capture has to leave alone and decides when it must pause. A
// policy record holds the sizes and adds them up to one reserve; the gate keeps that policy, a
// lock and a paused flag. Each observation compares the free bytes with the reserve and hands back
// a frozen state. The flag carries over from one observation to the next, so the answer depends on
// what came before as well as on the numbers given. A default policy is built from the configured
// limits.
void require_non_negative(Ref value, Ref name) {
  if (!is_exact_integer(value, 0)) raise(PyExc_ValueError, name, " must be a non-negative integer");
}

Method check_policy{"ContributorDiskReservePolicy.__post_init__(self) -> None", [](Ref self) {
  for (const Ref name :
       {"max_in_flight_work"_n, "max_transaction_or_event_bytes"_n, "transaction_and_wal_bytes"_n,
        "checkpoint_and_compaction_bytes"_n, "safety_margin_bytes"_n, "hysteresis_bytes"_n})
    require_non_negative(self.attr(name), name);
  // Zero passed the loop above, but for these two it would make their product zero, and the
  // reserve would then hold nothing for work in flight.
  for (const Ref name : {"max_in_flight_work"_n, "max_transaction_or_event_bytes"_n})
    if (!self.attr(name).truth()) raise(PyExc_ValueError, name, " must be positive");
}};

Method reserve_bytes{"ContributorDiskReservePolicy.reserve_bytes(self) -> int", [](Ref self) {
  const Object most = self.attr("max_in_flight_work"_n);
  const Object largest = self.attr("max_transaction_or_event_bytes"_n);
  // The worst case is that every place in flight holds an event of the largest size. With 4 places
  // of 100 bytes and further parts of 50, 30 and 20, the reserve is 400 + 100 = 500. Hysteresis is
  // not part of it.
  Object reserve = times(most, largest);
  for (const Ref name : {"transaction_and_wal_bytes"_n, "checkpoint_and_compaction_bytes"_n,
                         "safety_margin_bytes"_n})
    reserve = plus(reserve, self.attr(name));
  return reserve;
}};

const Record pressure_state{
    "ContributorDiskPressureState(paused: bool, automatic_resume: bool, reserve_bytes: int, "
    "free_usable_bytes: int, pending_bytes: int)",
    {.frozen = true}};

Method init_gate{
    "ContributorDiskPressureGate.__init__(self, policy: ContributorDiskReservePolicy) -> None",
    [](Ref self, Ref policy) {
  require_policy(policy);
  self.set_attr("_policy"_n, policy);
  self.set_attr("_paused"_n, false);
  self.set_attr("_lock"_n, bound("threading"_n).call("Lock"_n));
}};

// Pauses below the reserve, and goes on only when there is a margin above it, so that it does not
// change its mind with every file.
Method observe{
    "ContributorDiskPressureGate.observe(self, *, free_usable_bytes: int, pending_bytes: int, "
    "corruption_check_outstanding: bool = False) -> ContributorDiskPressureState",
    [](Ref self, Ref free, Ref pending, Ref corruption_check_outstanding) {
  require_non_negative(free, "free_usable_bytes"_n);
  require_non_negative(pending, "pending_bytes"_n);
  // The old flag is read and the new one written under one lock, so two observers cannot both
  // report the same change.
  const Locked locked{self.attr("_lock"_n)};
  const Object policy = self.attr("_policy"_n);
  const Object reserve = policy.attr("reserve_bytes"_n);
  const bool was_paused = self.attr("_paused"_n).truth();
  // With a reserve of 500 and a hysteresis of 50, a running gate pauses at 499 and not at 500.
  // Once paused it stays so at 549 and goes on at 550. An outstanding corruption check keeps a
  // paused gate paused, but does not pause a running one.
  const bool paused = !was_paused ? free.less(reserve)
                                  : corruption_check_outstanding.truth() ||
                                        free.less(plus(reserve, policy.attr("hysteresis_bytes"_n)));
  self.set_attr("_paused"_n, paused);
  // The second field is true only for the one observation that ends a pause; the next one sees a
  // gate already running.
  return pressure_state(paused, was_paused && !paused, reserve, free, pending);
}};

}  // namespace

const Record reserve_policy{
    "ContributorDiskReservePolicy(max_in_flight_work: int, max_transaction_or_event_bytes: int, "
    "transaction_and_wal_bytes: int, checkpoint_and_compaction_bytes: int, "
    "safety_margin_bytes: int, hysteresis_bytes: int)",
    {.frozen = true},
    [](ClassBody& body) { body.methods(check_policy).property(reserve_bytes); }};

void require_policy(Ref policy) {
  if (!policy.isinstance(reserve_policy.type()))
    raise(PyExc_TypeError, "policy must be ContributorDiskReservePolicy");
}

namespace {

Function default_policy{
    "default_contributor_disk_reserve_policy() -> ContributorDiskReservePolicy\n"
    "Return the configuration-owned worst-case local persistence reserve.",
    [] {
  const Object admission = max_admission_bytes.get();
  // The reserve comes to bundles times the largest event, plus two groups, plus four times the
  // admission limit. A paused gate needs one more admission limit above that before it goes on.
  return reserve_policy({"max_in_flight_work"_k = max_admission_bundles.get(),
                         "max_transaction_or_event_bytes"_k = max_final_event_bytes.get(),
                         "transaction_and_wal_bytes"_k = times(2, max_group_bytes.get()),
                         "checkpoint_and_compaction_bytes"_k = times(2, admission),
                         "safety_margin_bytes"_k = times(2, admission),
                         "hysteresis_bytes"_k = admission});
}};

}  // namespace

void bind_disk_reserve(Module& module) {
  module.bind(reserve_policy, pressure_state, default_policy);
  module.set("ContributorDiskPressureGate",
             ClassBody{"ContributorDiskPressureGate",
                       "Hysteretic admission gate; upload and recovery remain independently live."}
                 .methods(init_gate, observe)
                 .make());
}

}  // namespace belvassor
