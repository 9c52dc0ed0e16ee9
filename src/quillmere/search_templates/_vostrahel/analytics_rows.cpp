#include "analytics_rows.hpp"

#include "constants.hpp"
#include "numbers.hpp"

using namespace host;

namespace vostrahel {

namespace {

bool all_valid(Ref names) {
  if (PyList_GET_SIZE(names.get()) > max_names_per_row) return false;
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(names.get()); ++i)
    if (!is_filled_text(PyList_GET_ITEM(names.get(), i))) return false;
  return true;
}

// The valid names of a group; nearly always that is all of them, and the group itself will do.
Object names_in(Ref group) {
  if (valid_names.own() && PyList_CheckExact(group.get()) && all_valid(group)) return group;
  return valid_names(group);
}

// One name and its numbers.
std::optional<AnalyticsEntry> read_named_row(Ref row) {
  const Object name = row.item_or("name"_n, None);
  if (!is_filled_text(name)) return std::nullopt;
  const Object zero = to_object(0);
  const double yield_rate = read_real(row.item_or("yield_rate"_n, zero));
  const Object count = read_int(row.item_or("evaluation_count"_n, zero), zero);
  if (row.item_or("type"_n, None).equals("feature"_n))
    return AnalyticsEntry{1, make_list(), make_list(name), yield_rate, count};
  return AnalyticsEntry{1, make_list(name), make_list(), yield_rate, count};
}

// The names that were evaluated together, and the numbers of their latest window.
std::optional<AnalyticsEntry> read_grouped_row(Ref row) {
  const Object group = row.attr_or("group_key"_n, None);
  const Object windows = row.attr_or("windows"_n, None);
  if (!group.truth() || !windows.truth()) return std::nullopt;
  if (!is_list_or_tuple(group) || group.size() != 2) return std::nullopt;

  const Object zero = to_object(0);
  AnalyticsEntry entry{1, {}, {}, 0.0, zero};
  auto& [rows, functions, features, yield_rate, count] = entry;
  Object window;
  const auto read =
      attempt({PyExc_IndexError, PyExc_KeyError, PyExc_TypeError, PyExc_AttributeError}, [&] {
    window = windows.item(0);
    yield_rate = read_real(window.attr_or("yield_rate"_n, zero));
    functions = names_in(group.item(0));
    features = names_in(group.item(1));
    return true;
  });
  if (!read || (!functions.truth() && !features.truth())) return std::nullopt;

  Object counted = row.find_attr("evaluation_count"_n);
  if (!counted) counted = window.attr_or("evaluation_count"_n, zero);
  count = read_int(counted, zero);
  if (saturated(count) <= 0) count = read_int(window.attr_or("evaluation_count"_n, zero), zero);
  return entry;
}

class EntrySteps : public Steps {
 public:
  explicit EntrySteps(Ref analytics) : analytics_(analytics) {}

  Object next(Ref) override {
    if (!rows_) rows_.emplace(analytics_);
    const auto entry = rows_->next();
    if (!entry) return {};
    const auto& [rows, functions, features, yield_rate, evaluations] = *entry;
    return make_tuple(rows, to_list(functions), to_list(features), yield_rate, evaluations);
  }
  void visit(Visit show, void* context) const override {
    show(analytics_, context);
    if (rows_) show(rows_->iterator(), context);
  }

 private:
  Object analytics_;
  std::optional<AnalyticsRows> rows_;
};

}  // namespace

AnalyticsRows::AnalyticsRows(Ref analytics) {
  if (!analytics.truth() || !analytics.attr_or("rows"_n, None).truth()) return;
  const Object rows = analytics.attr("rows"_n);
  iterator_ = attempt({PyExc_TypeError}, [&rows] {
    return Object::take(PyObject_GetIter(rows.get()));
  }).value_or(Object{});
}

std::optional<AnalyticsEntry> AnalyticsRows::next() {
  while (iterator_ && fetched_ < max_analytics_rows) {
    const Object row = Object::adopt(PyIter_Next(iterator_.get()));
    if (!row) {
      if (PyErr_Occurred()) throw Error{};
      break;
    }
    ++fetched_;
    if (auto entry = PyDict_Check(row.get()) ? read_named_row(row) : read_grouped_row(row))
      return entry;
  }
  return std::nullopt;
}

Function<Object(Ref)> current_analytics{"_halvaric_current_analytics(ctx)", [](Ref ctx) {
  const Object refresh = ctx.attr_or("refresh_analytics"_n, None);
  if (is_callable(refresh)) {
    try {
      const Object fresh = refresh();
      if (!fresh.is_none()) return fresh;
    } catch (const Error&) {
      const Caught error;
      if (!error.is(PyExc_Exception)) error.rethrow();
      bound("logger"_n).call("debug"_n, "halvaric analytics refresh failed", "exc_info"_k = true);
    }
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
    if (left-- <= 0) break;
    if (is_filled_text(name)) append(valid, name);
  }
  return valid;
}};

}  // namespace vostrahel
