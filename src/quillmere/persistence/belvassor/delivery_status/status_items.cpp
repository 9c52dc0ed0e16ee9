// The form of a status item: its members and their values. What it says is not compared with the
// local event here, and a proof is not looked into.

#include "delivery_status/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

Object member(Ref item, Ref name) { return item.item_or(name, None); }

// What a test says; a refused value is a plain no.
template <class Test>
bool is_sound(Test test) {
  // Errors of other kinds are no verdict on the item and go on to the caller.
  return attempt({PyExc_ValueError, PyExc_TypeError}, test).value_or(false);
}

// The members must be exactly those of the named set, in whatever order: one too many fails just
// like one too few. Being a mapping is tested first, since keys is asked of it next.
bool has_members(Ref item, Ref names) {
  return is_mapping(item) && item.call("keys"_n).equals(bound(names));
}

// What the check returns is dropped; it refuses by raising, so this has to run inside is_sound. A
// missing member reaches the check as None.
void check_member(Ref item, Ref name, const Function<Object(Ref, Ref)>& check) {
  check(member(item, name), name);
}

// Tests what the three kinds of item share. The value of delivery_status is not tested;
// has_members asks just that it be there.
Function valid_common_status_item{
    "_valid_common_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  return is_sound([&] {
    if (!member(item, "instance_id"_n).equals(instance_id)) return false;
    check_member(item, "instance_sequence"_n, positive_uint64);
    check_member(item, "event_id"_n, bounded_utf8);
    check_member(item, "payload_sha256"_n, lower_hash);
    check_member(item, "final_envelope_sha256"_n, lower_hash);
    return true;
  });
}};

void require_resolution(Ref item) {
  check_member(item, "resolution_id"_n, bounded_utf8);
  check_member(item, "resolved_at_utc"_n, canonical_utc);
}

}  // namespace

Function<bool(Ref, Ref)> valid_nonterminal_status_item{
    "_valid_nonterminal_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  // The order counts: has_members settles that the item is a mapping before its members are read.
  return has_members(item, "_STATUS_ITEM_FIELDS"_n) && valid_common_status_item(item, instance_id);
}};

Function<bool(Ref, Ref)> valid_accepted_status_item{
    "_valid_accepted_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  if (!has_members(item, "_ACCEPTED_ITEM_FIELDS"_n) || !valid_common_status_item(item, instance_id))
    return false;
  return is_sound([&] {
    require_resolution(item);
    const Object generation = member(item, "canonical_generation"_n);
    // The integer test comes first, so that just an integer is compared with the limit;
    // 18446744073709551615 passes and the next number does not.
    return is_exact_integer(generation, 0) && !generation.greater(bound("_MAX_UINT64"_n));
  });
}};

Function<bool(Ref, Ref)> valid_rejected_status_item{
    "_valid_rejected_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  if (!has_members(item, "_REJECTED_ITEM_FIELDS"_n) || !valid_common_status_item(item, instance_id))
    return false;
  return is_sound([&] {
    require_resolution(item);
    check_member(item, "rejection_receipt_id"_n, bounded_utf8);
    return is_mapping(member(item, "rejection_proof"_n));
  });
}};

void bind_status_items(Module& module) {
  // Has to be set first, since the two expressions below look it up by name. It has six members,
  // an accepted item nine and a rejected one ten.
  module.set("_STATUS_ITEM_FIELDS",
             make_frozen_set("instance_id", "instance_sequence", "event_id", "payload_sha256",
                             "final_envelope_sha256", "delivery_status"));
  module.set("_ACCEPTED_ITEM_FIELDS",
             evaluate("_STATUS_ITEM_FIELDS | "
                      "{'resolution_id', 'resolved_at_utc', 'canonical_generation'}"));
  module.set("_REJECTED_ITEM_FIELDS",
             evaluate("_STATUS_ITEM_FIELDS | {'resolution_id', 'resolved_at_utc', "
                      "'rejection_receipt_id', 'rejection_proof'}"));
  module.bind(valid_common_status_item, valid_nonterminal_status_item, valid_accepted_status_item,
              valid_rejected_status_item);
}

}  // namespace belvassor
