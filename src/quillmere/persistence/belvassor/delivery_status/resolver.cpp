// The resolver settles a range of one lane. It asks about the lowest part that is open, and splits
// it until the service has an answer for all of a part. Whoever goes on after a crash finds every
// step that was finished.

#include "capture/capture.hpp"
#include "delivery_status/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

void require_callable(Ref value, const char* name) {
  if (!is_callable(value)) raise(PyExc_TypeError, name, " must be callable");
}

// The repository and the callbacks are checked before the first attribute is set. Each callback
// but fetch_status may be None, which switches its step off: fence, fence_transaction and
// commit_range test for that before they call.
Method init{
    "DeliveryStatusRangeResolver.__init__(self, *, repository: object, wallet_address: str, "
    "instance_id: str, fetch_status: Callable[..., Mapping[str, Any]], "
    "rejection_verifier: Callable[[Mapping[str, Any]], None] | None = None, "
    "transaction_rejection_verifier: Callable[[Any, str, Mapping[str, Any]], None] | None = None, "
    "lease_fence: Callable[[], None] | None = None, "
    "transaction_lease_fence: Callable[[Any, str], None] | None = None) -> None",
    [](Ref self, Ref repository, Ref wallet_address, Ref instance_id, Ref fetch_status,
       Ref rejection_verifier, Ref transaction_rejection_verifier, Ref lease_fence,
       Ref transaction_lease_fence) {
  require_repository(repository);
  require_callable(fetch_status, "fetch_status");
  struct Callback {
    Ref value;
    const char* name;
  };
  for (const auto& [value, name] : std::initializer_list<Callback>{
           {rejection_verifier, "rejection_verifier"},
           {transaction_rejection_verifier, "transaction_rejection_verifier"},
           {lease_fence, "lease_fence"},
           {transaction_lease_fence, "transaction_lease_fence"}})
    if (!value.is_none()) require_callable(value, name);
  self.set_attr("_repository"_n, repository);
  self.set_attr("_wallet"_n, normalized_wallet(wallet_address));
  self.set_attr("_instance"_n, bounded_utf8(instance_id, "instance_id"_n));
  self.set_attr("_fetch_status"_n, fetch_status);
  self.set_attr("_rejection_verifier"_n, rejection_verifier);
  self.set_attr("_transaction_rejection_verifier"_n, transaction_rejection_verifier);
  self.set_attr("_lease_fence"_n, lease_fence);
  self.set_attr("_transaction_lease_fence"_n, transaction_lease_fence);
  // The lock is reentrant, so a callback that calls resolve again on the same thread does not wait
  // for itself.
  self.set_attr("_lock"_n, bound("threading"_n).call("RLock"_n));
}};

// The callback reports a lost lease by throwing; what it returns is ignored. This is the check
// between steps, outside the transactions.
Method fence{"DeliveryStatusRangeResolver._fence(self) -> None", [](Ref self) {
  const Object check = self.attr("_lease_fence"_n);
  if (!check.is_none()) check();
}};

// The same check with the cursor of the running transaction, so that the lease can be read
// together with the change that it protects.
Method fence_transaction{
    "DeliveryStatusRangeResolver._fence_transaction(self, cursor: Any, dialect: str) -> None",
    [](Ref self, Ref cursor, Ref dialect) {
  const Object check = self.attr("_transaction_lease_fence"_n);
  if (!check.is_none()) check(cursor, dialect);
}};

// A root and the part of it that is open.
struct OpenPart {
  Ref self;
  Ref root_lo;
  Ref root_hi;
  Object lo;
  Object hi;

  // False when the keys have changed since the answer was checked.
  bool commit(Ref items) const {
    self.call("_fence"_n);
    const Object untrusted = bound("RejectionProofVerificationError"_n);
    // Only this one error becomes false. A lost lease, or work that changed during the commit,
    // passes through and ends resolve.
    return attempt({untrusted.get()}, [&] {
      return self.call("_commit_range"_n, root_lo, root_hi, lo, hi, items);
    }).has_value();
  }

  void split() const {
    const std::uint64_t first = to_sequence(lo);
    // Adding half the distance avoids the overflow that lo + hi could have near the top of the
    // 64-bit range. From 10 to 17 it gives 10 + 7 / 2 = 13. Since settle splits only when lo is
    // below hi, the midpoint is below hi and both halves hold something.
    const std::uint64_t midpoint = first + (to_sequence(hi) - first) / 2;
    self.call("_fence"_n);
    self.call("_split_range"_n, root_lo, root_hi, lo, hi, midpoint);
  }

  // Reads the committed parts afresh, so that the caller also learns of what this call settled
  // before it was stopped.
  Object blocked(const char* reason, Ref quarantined_sequence) const {
    const Object reached = self.call("_resolution"_n, root_lo, root_hi);
    return status_resolution({reached.attr("confirmed_through"_n),
                              reached.attr("committed_ranges"_n), reason, quarantined_sequence});
  }

  // The particular reason goes into the stored record, while the caller sees the one general
  // reason and the first sequence of the part. Without items the argument is left out altogether.
  template <class... A>
  Object quarantine(const char* reason, A&&... items) const {
    self.call("_quarantine_range"_n, root_lo, root_hi, lo, hi, reason, std::forward<A>(items)...);
    return blocked("security_quarantine", lo);
  }
};

// Nothing while there is more to do.
std::optional<Object> settle(const OpenPart& part) {
  const Object response = part.self.attr("_fetch_status"_n)(
      "sequence_start"_k = part.lo, "sequence_end"_k = part.hi, "cursor"_k = None);
  const auto [verdict, items] =
      unpacked<2>(part.self.call("_classify_response"_n, response, part.lo, part.hi));
  if (is_text(verdict, "terminal")) {
    // False means that the keys changed between the check and the commit. The part is then set
    // aside with its items and not asked about again in a loop.
    if (part.commit(items)) return std::nullopt;
    return part.quarantine(changed_trust, "items"_k = items);
  }
  // Tested before the split: asking about smaller parts would not make the signature more
  // believable.
  if (is_text(verdict, "untrusted_rejection"))
    return part.quarantine(untrusted_rejection, "items"_k = items);
  if (part.lo.less(part.hi)) {
    part.split();
    return std::nullopt;
  }
  // A single sequence cannot be split. If it is pending, its part stays open in the work list and
  // the next call asks about it again; anything else that is not settled counts as invalid
  // evidence.
  if (is_text(verdict, "pending")) return part.blocked("pending_or_gap", None);
  return part.quarantine(invalid_evidence);
}

Method resolve{
    "DeliveryStatusRangeResolver.resolve(self, *, sequence_start: int, sequence_end: int) "
    "-> DeliveryStatusResolution",
    [](Ref self, Ref sequence_start, Ref sequence_end) {
  const Object lo = positive_uint64(sequence_start, "sequence_start"_n);
  const Object hi = positive_uint64(sequence_end, "sequence_end"_n);
  if (hi.less(lo)) raise(PyExc_ValueError, "sequence_end must be at least sequence_start");
  // Held for the whole loop, so that two threads with the same resolver do not work on the same
  // part.
  const Locked locked{self.attr("_lock"_n)};
  self.call("_fence"_n);
  self.call("_ensure_root"_n, lo, hi);
  // Each pass commits, splits or returns, so the loop ends. For a root from 1 to 8 where only 6 is
  // pending, it splits into 1 to 4 and 5 to 8, commits 1 to 4, narrows down to 5 and 6, commits 5
  // and returns blocked with 5 confirmed.
  for (;;) {
    self.call("_fence"_n);
    const Object pending = self.call("_first_pending"_n, lo, hi);
    // No blocked_reason is given here, even if an earlier call set a part aside. Compare
    // confirmed_through with the end of the range to know whether all of it is settled.
    if (pending.is_none()) return self.call("_resolution"_n, lo, hi);
    const auto [part_lo, part_hi] = unpacked<2>(pending);
    // The lease may have run out during the read, so it is checked once more before the service is
    // asked.
    self.call("_fence"_n);
    if (const auto result = settle({self, lo, hi, part_lo, part_hi})) return *result;
  }
}};

}  // namespace

void bind_resolver(Module& module) {
  module.bind(status_resolution);
  module.set(
      "DeliveryStatusRangeResolver",
      ClassBody{"DeliveryStatusRangeResolver",
                "Crash-safe left-first evaluation using independent no-cursor requests."}
          .methods(init, resolve, fence, fence_transaction, ensure_root, first_pending, split_range,
                   commit_range, quarantine_range, resolution, classify_response)
          .make());
}

}  // namespace belvassor
