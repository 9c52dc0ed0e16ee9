// The form of a status item: its members and their values. What it says is not compared with the
// local event here, and a proof is not looked into.

#include "delivery_status/parts.hpp"
#include "encoded_bytes.hpp"
#include "utc.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Names of a module that still have the values with which they were found.
class Unchanged {
 public:
  void remember(Ref names, std::initializer_list<const char*> watched) {
    names_ = Object{names}.release();  // held for the life of the process
    found_ = make_dict().release();
    for (const char* name : watched) Ref{found_}.set_item(name, names.item(name));
  }
  bool holds() const {
    if (seen_version_ == version_of(names_)) return true;
    for (const auto [name, value] : entries(found_))
      if (!Ref{names_}.item_or(name, None).is(value)) return false;
    seen_version_ = version_of(names_);
    return true;
  }

 private:
  PyObject* names_ = nullptr;
  PyObject* found_ = nullptr;
  mutable std::uint64_t seen_version_ = 0;
};

Unchanged own_checks;
Unchanged receipt_checks;

// A look at the characters in place. What it accepts, the check of the same name accepts, too; the
// rest is for the check.
using Scan = bool (*)(std::string_view text);

constexpr Scan is_short = [](std::string_view text) { return !text.empty() && text.size() <= 256; };
constexpr Scan is_instant = [](std::string_view text) {
  return text_forms::canonical_utc(text).has_value();
};

bool scans_hold() { return own_checks.holds() && receipt_checks.holds(); }

bool passes(Scan scan, Ref value) {
  return PyUnicode_CheckExact(value.get()) && PyUnicode_IS_ASCII(value.get()) &&
         scan({static_cast<const char*>(PyUnicode_DATA(value.get())),
               static_cast<std::size_t>(PyUnicode_GET_LENGTH(value.get()))}) &&
         scans_hold();
}

bool is_plain_count(Ref value, long long at_least) {
  int beyond = 0;
  return PyLong_CheckExact(value.get()) &&
         PyLong_AsLongLongAndOverflow(value.get(), &beyond) >= at_least && beyond == 0 &&
         scans_hold();
}

Object member(Ref item, Ref name) { return item.item_or(name, None); }

void require(Ref item, Ref name, Scan scan, const Function<Object(Ref, Ref)>& check) {
  const Object value = member(item, name);
  if (!passes(scan, value)) check(value, name);
}

// What a test says; a refused value is a plain no.
template <class Test>
bool is_sound(Test test) {
  return attempt({PyExc_ValueError, PyExc_TypeError}, test).value_or(false);
}

// Whether an item has these members and no others, if the checks of their values pass: all but one
// of them refuse the None that stands for what is missing.
bool has_members(Ref item, const Global& names) {
  const Object expected = names;
  if (!PyDict_CheckExact(item.get())) return item.call("keys"_n).equals(expected);
  return PyDict_GET_SIZE(item.get()) == PySet_GET_SIZE(expected.get()) &&
         item.contains("delivery_status"_n);
}

const Global item_fields{"_STATUS_ITEM_FIELDS"};
const Global accepted_item_fields{"_ACCEPTED_ITEM_FIELDS"};
const Global rejected_item_fields{"_REJECTED_ITEM_FIELDS"};

Function<bool(Ref, Ref)> valid_common_status_item{
    "_valid_common_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  return is_sound([&] {
    if (!member(item, "instance_id"_n).equals(instance_id)) return false;
    const Object sequence = member(item, "instance_sequence"_n);
    if (!is_plain_count(sequence, 1)) positive_uint64(sequence, "instance_sequence"_n);
    require(item, "event_id"_n, is_short, bounded_utf8);
    require(item, "payload_sha256"_n, text_forms::is_sha256, lower_hash);
    require(item, "final_envelope_sha256"_n, text_forms::is_sha256, lower_hash);
    return true;
  });
}};

void require_resolution(Ref item) {
  require(item, "resolution_id"_n, is_short, bounded_utf8);
  require(item, "resolved_at_utc"_n, is_instant, canonical_utc);
}

}  // namespace

Function<bool(Ref, Ref)> valid_nonterminal_status_item{
    "_valid_nonterminal_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  return has_members(item, item_fields) && valid_common_status_item(item, instance_id);
}};

Function<bool(Ref, Ref)> valid_accepted_status_item{
    "_valid_accepted_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  if (!has_members(item, accepted_item_fields) || !valid_common_status_item(item, instance_id))
    return false;
  return is_sound([&] {
    require_resolution(item);
    const Object generation = member(item, "canonical_generation"_n);
    return is_plain_count(generation, 0) ||
           (is_exact_integer(generation, 0) && !generation.greater(bound("_MAX_UINT64"_n)));
  });
}};

Function<bool(Ref, Ref)> valid_rejected_status_item{
    "_valid_rejected_status_item(item: Mapping[str, Any], instance_id: str) -> bool",
    [](Ref item, Ref instance_id) {
  if (!has_members(item, rejected_item_fields) || !valid_common_status_item(item, instance_id))
    return false;
  return is_sound([&] {
    require_resolution(item);
    require(item, "rejection_receipt_id"_n, is_short, bounded_utf8);
    return is_mapping(member(item, "rejection_proof"_n));
  });
}};

void bind_status_items(Module& module) {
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
  own_checks.remember(module_names,
                      {"_bounded_utf8", "_lower_hash", "_canonical_utc", "_trust_bounded_utf8",
                       "_trust_lower_hash", "_trust_canonical_utc"});
  receipt_checks.remember(import_module("quillmere.persistence.ambrecott").attr("__dict__"_n),
                          {"_HASH_RE", "_UTC_RE", "parse_utc", "MAX_UINT64"});
}

}  // namespace belvassor
