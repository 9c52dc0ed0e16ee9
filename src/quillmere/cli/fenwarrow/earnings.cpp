// What the contributor is owed, as the central ledger reports it. Amounts arrive as ready-made text
// and are never worked out here.

#include "fenwarrow.hpp"

#include <cmath>

namespace fenwarrow {
namespace {

// One row of the age table: ages_below is an exclusive limit in seconds, seconds is the divisor
// that turns an age into the row's unit.
struct AgeUnit {
  double ages_below;
  double seconds;
  const char* suffix;
};
// Rows must ascend, since the first limit above the age wins. The infinite last limit ends the
// search for every finite age.
constexpr AgeUnit age_units[] = {
    {90, 1, "s old"}, {5400, 60, "m old"}, {172800, 3600, "h old"}, {HUGE_VAL, 86400, "d old"}};

// A missing or empty currency code falls back to USDC.
Object currency(Ref amount) {
  const Object code = entry(amount, "currency"_n);
  return code.truth() ? code : Object{"USDC"_n};
}

// Goes by truth, not presence: 0, False and empty text count as absent.
bool has(Ref payload, Ref key) { return entry(payload, key).truth(); }

Object cache_age(Ref payload) {
  return text({age_text(entry(payload, "ageSeconds"_n)), has(payload, "stale"_n) ? ", stale" : ""});
}

}  // namespace

Function<Object(Ref)> age_text{"_age_text(age_seconds)", [](Ref age_seconds) -> Object {
  const auto age = if_readable([&] { return to_double(age_seconds); });
  // The table walk relies on this check: infinity would step past the last row, and NaN would stop
  // at the first and then fail in PyLong_FromDouble.
  if (!age || !std::isfinite(*age)) return "unknown age"_n;
  const AgeUnit* unit = age_units;
  while (*age >= unit->ages_below) ++unit;
  // The conversion drops the fraction: 89 gives "89s old", 90 gives 1.5 and so "1m old", 5399
  // gives "89m old".
  return text(Object::take(PyLong_FromDouble(*age / unit->seconds)), unit->suffix);
}};

// Nothing is returned only when the amount's display entry is missing or None; an `owed` that is
// no dict acts as an empty one.
Function<std::optional<Object>(Ref)> owed_text{"_owed_text(payload)",
                                               [](Ref payload) -> std::optional<Object> {
  const Object owed = mapping_entry(payload, "owed"_n);
  const Object amount = entry(owed, "display"_n);
  if (amount.is_none()) return std::nullopt;
  return text(amount, " ", currency(owed));
}};

// None tells render_status to leave the line out. An error without an amount gives "unavailable",
// while an error beside an amount keeps the amount and appends the warning. An age of 150 seconds
// from the cache adds " [cached, 2m old]" in between.
Function<Object(Ref)> earnings_summary_line{"_earnings_summary_line(payload)",
                                            [](Ref payload) -> Object {
  if (!payload.truth()) return None;
  const auto owed = owed_text(payload);
  const bool failed = has(payload, "error"_n);
  if (!owed && !failed) return None;
  if (!owed) return text("Earnings: unavailable (", shown(payload, "error"_n), ")");
  Object line = text("Earnings: ", *owed, " owed");
  if (has(payload, "fromCache"_n)) line = text(line, " [cached, ", cache_age(payload), "]");
  if (failed) line = text(line, " -- central ledger unreachable: ", shown(payload, "error"_n));
  return line;
}};

Function<Object(Ref)> render_earnings{"_render_earnings(payload)", [](Ref payload) {
  const auto owed = owed_text(payload);
  if (!owed)
    return make_list("Earnings: unavailable"_n,
                     text("Reason: ", shown(payload, "error"_n, "unknown"_n)));

  // Picks the wording of both the source line and the freshness line, so the two agree.
  const bool cached = has(payload, "fromCache"_n);
  Lines lines{text("Owed: ", *owed)};
  if (has(payload, "walletAddress"_n))
    lines.push_back(text("Wallet: ", shown(payload, "walletAddress"_n)));
  lines.push_back(cached ? text("Source: cached central ledger, ", cache_age(payload))
                         : Object{"Source: central ledger"_n});
  if (has(payload, "freshnessState"_n))
    lines.push_back(text(cached ? "Ledger freshness when cached: " : "Ledger freshness: ",
                         shown(payload, "freshnessState"_n)));
  if (has(payload, "error"_n))
    lines.push_back(text("Warning: central ledger unreachable: ", shown(payload, "error"_n)));

  // Anything but a list counts as no records and shows "Entries: 0".
  const Object given = entry(payload, "records"_n);
  const Object records = PyList_Check(given.get()) ? given : make_list();
  lines.push_back(text("Entries: ", records.size()));
  // The count above is shown regardless; single records need showRecords as well.
  if (has(payload, "showRecords"_n) && records.size() > 0) {
    if (!has(payload, "perSignalAvailable"_n))
      lines.push_back("Note: this server does not report which submission produced each entry."_n);
    for (const Object& record : iterate(records))
      lines.push_back(render_earnings_record(as_mapping(record)));
  }
  lines.push_back("Settlement: pending -- a recorded amount is owed, not yet paid."_n);
  return to_object(lines);
}};

// The parts are joined by single spaces, and the two leading spaces of the first make the indent,
// as in "  1.50 USDC on ... for ... (...)". Absent parts leave no gap.
Function<Object(Ref)> render_earnings_record{"_render_earnings_record(record)", [](Ref record) {
  const Object amount = mapping_entry(record, "amount"_n);
  Lines parts{text({"  ", shown(amount, "display"_n, "0"_n), " ", currency(amount)})};
  if (has(record, "occurredAtUtc"_n))
    parts.push_back(text("on ", shown(record, "occurredAtUtc"_n)));
  if (has(record, "attributionType"_n))
    parts.push_back(text("for ", shown(record, "attributionType"_n)));
  // signalId goes before strategyId; with neither, the parentheses are left out.
  const Ref source = has(record, "signalId"_n) ? "signalId"_n : "strategyId"_n;
  if (has(record, source)) parts.push_back(text("(", shown(record, source), ")"));
  return joined(" "_n, parts);
}};

}  // namespace fenwarrow
