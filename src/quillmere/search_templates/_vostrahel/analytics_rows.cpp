/*
 * Turns the analytics of past evaluations into a stream of uniform five-part tuples that begin
 * with the constant 1. current_analytics picks the object to read, and analytics_entries wraps it
 * in an EntrySteps generator that pulls rows lazily. A dictionary row goes through read_named_row,
 * any other row through read_grouped_row. Both return null for a row they cannot use, and the
 * generator then moves on to the next row.
 */
#include "analytics_rows.hpp"

#include "constants.hpp"
#include "numbers.hpp"

namespace vostrahel {

namespace {

Object make_entry(Ref functions, Ref features, Ref yield_rate, Ref evaluations) {
  return make_tuple(1, functions, features, yield_rate, evaluations);
}

// One name and its numbers.
Object read_named_row(Ref row) {
  const Object name = row.item_or("name"_n, None);
  if (!is_filled_text(name)) return {};
  const Object zero = to_object(0);
  const Object yield_rate = read_item(row, "yield_rate"_n);
  const Object count = read_int(row.item_or("evaluation_count"_n, zero), zero);
  // Any type other than "feature", a missing one included, makes the name a function.
  if (row.item_or("type"_n, None).equals("feature"_n))
    return make_entry(make_list(), make_list(name), yield_rate, count);
  return make_entry(make_list(name), make_list(), yield_rate, count);
}

// The names that were evaluated together, and the numbers of their latest window.
Object read_grouped_row(Ref row) {
  const Object group = row.attr_or("group_key"_n, None);
  const Object windows = row.attr_or("windows"_n, None);
  if (!group.truth() || !windows.truth()) return {};
  if (!is_list_or_tuple(group) || group.size() != 2) return {};

  const Object zero = to_object(0);
  const Object no_rate = to_object(0.0);
  Object window, yield_rate, functions, features;
  // The window and both halves of the group come from outside, so a wrong shape that raises one of
  // these four errors costs this row but not the pass. Other errors propagate.
  const auto read =
      attempt({PyExc_IndexError, PyExc_KeyError, PyExc_TypeError, PyExc_AttributeError}, [&] {
    window = windows.item(0);
    yield_rate = read_float(window.attr_or("yield_rate"_n, no_rate), no_rate);
    functions = valid_names(group.item(0));
    features = valid_names(group.item(1));
    return true;
  });
  if (!read || (!functions.truth() && !features.truth())) return {};

  Object counted = row.find_attr("evaluation_count"_n);
  if (!counted) counted = window.attr_or("evaluation_count"_n, zero);
  Object count = read_int(counted, zero);
  // A count on the row wins over the window's, unless it is zero, negative or unreadable. A row
  // count of 0 beside a window count of 12 gives 12.
  if (saturated(count) <= 0) count = read_int(window.attr_or("evaluation_count"_n, zero), zero);
  return make_entry(functions, features, yield_rate, count);
}

// The rows of the analytics, or null when there are none.
Object row_iterator(Ref analytics) {
  if (!analytics.truth() || !analytics.attr_or("rows"_n, None).truth()) return {};
  const Object rows = analytics.attr("rows"_n);
  return attempt({PyExc_TypeError}, [&rows] {
    return Object::take(PyObject_GetIter(rows.get()));
  }).value_or(Object{});
}

class EntrySteps : public Steps {
 public:
  explicit EntrySteps(Ref analytics) : analytics_(analytics) {}

  // Runs until one row yields an entry. The iterator is made here and not in the constructor, so
  // the rows attribute is first read when the first entry is asked for.
  Object next(Ref) override {
    if (fetched_ == 0) rows_ = row_iterator(analytics_);
    while (rows_ && fetched_ < max_analytics_rows) {
      const Object row = Object::adopt(PyIter_Next(rows_.get()));
      if (!row) {
        // PyIter_Next returns null both at the end and on failure, and a pending exception is what
        // tells them apart.
        if (PyErr_Occurred()) throw Error{};
        break;
      }
      // Counted before the row is judged, so unusable rows use up the limit too and a long run of
      // them cannot prolong the pass.
      ++fetched_;
      if (Object entry = PyDict_Check(row.get()) ? read_named_row(row) : read_grouped_row(row))
        return entry;
    }
    return {};
  }
  void visit(Visit show, void* context) const override {
    show(analytics_, context);
    show(rows_, context);
  }

 private:
  Object analytics_;
  Object rows_;  // null until the first entry is asked for
  long long fetched_ = 0;
};

}  // namespace

Function<Object(Ref)> current_analytics{"_halvaric_current_analytics(ctx)", [](Ref ctx) {
  const Object refresh = ctx.attr_or("refresh_analytics"_n, None);
  if (is_callable(refresh)) {
    Object fresh = None;
    tolerate([&] { fresh = refresh(); }, [](Ref) {
      bound("logger"_n).call("debug"_n, "halvaric analytics refresh failed", "exc_info"_k = true);
    });
    // A refresh that failed or returned None leaves fresh at None, and the stored analytics are
    // used instead.
    if (!fresh.is_none()) return fresh;
  }
  return ctx.attr_or("analytics"_n, None);
}};

Function<Object(Ref)> analytics_entries{"_halvaric_analytics_entries(analytics)",
                                        [](Ref analytics) {
  return make_generator("_halvaric_analytics_entries", std::make_unique<EntrySteps>(analytics));
}};

Function<Object(Ref)> valid_names{"_halvaric_valid_names(names)", [](Ref names) {
  const Object valid = make_list();
  if (!is_list_or_tuple(names) && !PyAnySet_Check(names.get())) return valid;
  long long left = max_names_per_row;
  for (const Object& name : iterate(names)) {
    // The limit is on names looked at, not on names kept: with a limit of 64, a valid name in 65th
    // place is dropped even if the first 64 were all unusable.
    if (left-- <= 0) break;
    if (is_filled_text(name)) append(valid, name);
  }
  return valid;
}};

}  // namespace vostrahel
