// What an answer of the service amounts to. Whatever it holds, it gets a verdict.

#include "delivery_status/parts.hpp"

namespace belvassor {
namespace {

Object verdict(const char* kind, Ref items = {}) {
  return make_tuple(kind, items ? Object{items} : make_tuple());
}

bool is_of_lane(Ref self, Ref response) {
  return response.call("keys"_n).equals(bound("_STATUS_DOCUMENT_FIELDS"_n)) &&
         response.item("schema_version"_n).equals("contributor_delivery_status.v2"_n) &&
         response.item("wallet_address"_n).equals(self.attr("_wallet"_n)) &&
         response.item("instance_id"_n).equals(self.attr("_instance"_n));
}

bool are_mappings(Ref items) {
  for (const Object& item : iterate(items))
    if (!is_mapping(item)) return false;
  return true;
}

// Whether there is one item for each sequence, in order. The range may be far too long to count.
bool cover(Ref items, std::uint64_t first, std::uint64_t last) {
  if (static_cast<std::uint64_t>(items.size()) - 1 != last - first) return false;
  std::uint64_t expected = first;
  for (const Object& item : iterate(items))
    if (!item.item_or("instance_sequence"_n, None).equals(to_object(expected++))) return false;
  return true;
}

// Whatever the verifier raises is a no. But unless that is its own refusal, it may come from the
// handler of a signal, and leaves if one has come meanwhile.
bool is_trusted(Ref verifier, Ref item) {
  const Object refusal = bound("RejectionProofVerificationError"_n);
  return if_it_works([&] {
    return attempt({refusal.get()}, [&] { return verifier(item); }).has_value();
  }).value_or(false);
}

Object classify_items(Ref self, Ref items) {
  const Object instance = self.attr("_instance"_n);
  const Object verifier = self.attr("_rejection_verifier"_n);
  bool pending = false;
  for (const Object& item : iterate(items)) {
    const Object status = item.item_or("delivery_status"_n, None);
    if (is_text(status, "canonically_accepted")) {
      if (!valid_accepted_status_item(item, instance)) return verdict("invalid");
    } else if (is_text(status, "publish_pending") || is_text(status, "queued")) {
      if (!valid_nonterminal_status_item(item, instance)) return verdict("invalid");
      pending = true;
    } else if (is_text(status, "signed_rejected")) {
      if (!valid_rejected_status_item(item, instance) || verifier.is_none())
        return verdict("invalid");
      if (!is_trusted(verifier, item)) return verdict("untrusted_rejection", items);
    } else {
      return verdict("invalid");
    }
  }
  return pending ? verdict("pending") : verdict("terminal", items);
}

}  // namespace

Method<Object(Ref, Ref, Ref, Ref)> classify_response{
    "DeliveryStatusRangeResolver._classify_response(self, response: object, sequence_start: int, "
    "sequence_end: int) -> tuple[str, tuple[Mapping[str, Any], ...]]",
    [](Ref self, Ref response, Ref sequence_start, Ref sequence_end) {
  if (!is_mapping(response) || !is_of_lane(self, response)) return verdict("invalid");
  const Object given = response.item("items"_n);
  if (!PyList_Check(given.get())) return verdict("invalid");
  const Object items = to_tuple(given);
  if (!are_mappings(items)) return verdict("invalid");
  if (!response.item("next_cursor"_n).is_none()) return verdict("split");
  if (items.size() == 0) return verdict("pending");
  const auto first = to_sequence(sequence_start);
  const auto last = to_sequence(sequence_end);
  if (!cover(items, first, last)) return verdict("split");
  return classify_items(self, items);
}};

void bind_classification(Module& module) {
  module.set("_STATUS_DOCUMENT_FIELDS", make_frozen_set("schema_version", "wallet_address",
                                                        "instance_id", "items", "next_cursor"));
}

}  // namespace belvassor
