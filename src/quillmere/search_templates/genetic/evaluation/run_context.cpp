/*
 * Finds the market id and era number of a run by trying several names in a fixed order. Attributes
 * of the context come first, then fields of its era, which may be a map or a plain object. A value
 * that is not a positive whole number is passed over and the search goes on, so a bad early entry
 * does not hide a good later one.
 */
#include "evaluation/run_context.hpp"

#include "graph.hpp"

#include <cmath>

using graph_data::is_map;

namespace genetic {

namespace {

// The first positive integer among these attributes of the context, then among these fields of its
// era.
Object find_positive_int(Ref context, std::initializer_list<Ref> attributes,
                         std::initializer_list<Ref> era_fields) {
  // With _market_id 0 and market_id 7 the first is refused and 7 is returned, without a look at
  // the era.
  for (const Ref name : attributes) {
    Object found = positive_int_or_none(context.attr_or(name, None));
    if (!found.is_none()) return found;
  }
  const Object era = context_era_config(context);
  for (const Ref name : era_fields) {
    Object found = positive_int_or_none(field_value(era, name));
    if (!found.is_none()) return found;
  }
  return None;
}

// NaN and infinity count as fractional, so they are refused before the conversion to an integer;
// 3.0 is let through, 2.5 is not.
bool is_fractional(Ref value) {
  if (!PyFloat_Check(value.get())) return false;
  const double number = PyFloat_AS_DOUBLE(value.get());
  return !std::isfinite(number) || std::trunc(number) != number;
}

}  // namespace

Function<Object(Ref, Ref, Ref)> field_value{"_field_value(value, key, default=None)",
                                            [](Ref value, Ref key, Ref fallback) {
  return is_map(value) ? value.item_or(key, fallback) : value.attr_or(key, fallback);
}};

Function<Object(Ref)> context_era_config{"_context_era_config(ctx)", [](Ref context) {
  const Object era = context.attr_or("_era_config"_n, None);
  return era.is_none() ? context.attr_or("era_config"_n, None) : era;
}};

Function<Object(Ref)> positive_int_or_none{"_positive_int_or_none(value)", [](Ref value) -> Object {
  // Python's bool is a kind of int, so without this check True would be read as the id 1.
  if (value.is_none() || PyBool_Check(value.get()) || is_fractional(value)) return None;
  const auto parsed = if_readable([&] { return to_int(value); });
  return parsed && parsed->greater(to_object(0)) ? *parsed : Object{None};
}};

Function<Object(Ref)> context_market_id{"_context_market_id(ctx)", [](Ref context) {
  return find_positive_int(context, {"_market_id"_n, "market_id"_n}, {"market_id"_n, "market"_n});
}};

Function<Object(Ref)> context_era_number{"_context_era_number(ctx)", [](Ref context) {
  return find_positive_int(context, {"_era_number"_n, "era_number"_n}, {"era_number"_n, "id"_n});
}};

}  // namespace genetic
