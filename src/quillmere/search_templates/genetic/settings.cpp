/*
 * Checks the settings of a template and turns them into the form that is stored, and makes the
 * seed and states of its random generator. A value of the wrong type is refused with a TypeError,
 * one out of range with a ValueError, both naming the setting. The random functions pass on a
 * state and not a generator: one makes it from a seed, another builds a generator from it.
 */
#include "settings.hpp"

#include <cmath>

namespace genetic {

namespace {

const Global random_module{"_random"};
const Global secrets{"_secrets"};
const Global generated_seed_bits{"_GENERATED_SEED_BITS"};
const Global default_operator_rates{"DEFAULT_OPERATOR_RATES"};

// Completes the sentence, as in "genetic batch_size must be positive". It always throws, so the
// code after a call may rely on the check.
[[noreturn]] void refuse(PyObject* type, Ref name, const char* complaint) {
  raise(type, "genetic ", name, " must be ", complaint);
}

// The exact type is asked for, so True and False are refused, although bool is a subclass of int
// in Python.
bool is_exact_integer(Ref value) { return PyLong_CheckExact(value.get()); }

// The kind is the wording for a value that cannot be read as a number. NaN and the infinities can
// be read but are refused as not finite.
double finite_float(Ref value, Ref name, const char* kind) {
  const auto number = if_readable([&] { return to_double(value); });
  if (!number) refuse(PyExc_TypeError, name, kind);
  if (!std::isfinite(*number)) refuse(PyExc_ValueError, name, "finite");
  return *number;
}

Object finite_nonnegative_float(Ref value, Ref name, const char* kind) {
  const double number = finite_float(value, name, kind);
  // NaN would slip through this comparison, which is false for it, so the check for a finite
  // number has to come first.
  if (number < 0.0) refuse(PyExc_ValueError, name, "non-negative");
  return to_object(number);
}

}  // namespace

Function<Object(Ref, Ref)> positive_int{"_positive_int(value, name)", [](Ref value, Ref name) {
  if (!is_exact_integer(value)) refuse(PyExc_TypeError, name, "an integer");
  if (saturated(value) <= 0) refuse(PyExc_ValueError, name, "positive");
  return Object{value};
}};

// None and 0 differ: None is stored as it is, and 0 is a valid number that counts as a limit.
Function<Object(Ref, Ref)> optional_nonnegative_int{"_optional_nonnegative_int(value, name)",
                                                    [](Ref value, Ref name) -> Object {
  if (value.is_none()) return None;
  if (!is_exact_integer(value)) refuse(PyExc_TypeError, name, "an integer or None");
  if (saturated(value) < 0) refuse(PyExc_ValueError, name, "non-negative");
  return value;
}};

// Zero is refused here, unlike in the non-negative checks. An integer such as 5 is stored as 5.0.
Function<Object(Ref, Ref)> positive_float{"_positive_float(value, name)", [](Ref value, Ref name) {
  const double number = finite_float(value, name, "a finite number");
  if (number <= 0.0) refuse(PyExc_ValueError, name, "positive");
  return to_object(number);
}};

Function<Object(Ref, Ref)> optional_nonnegative_float{"_optional_nonnegative_float(value, name)",
                                                      [](Ref value, Ref name) -> Object {
  if (value.is_none()) return None;
  return finite_nonnegative_float(value, name, "a finite number or None");
}};

Function<Object(Ref, Ref)> nonnegative_float{
    "_nonnegative_float(value, name)",
    [](Ref value, Ref name) { return finite_nonnegative_float(value, name, "a finite number"); }};

Function<Object(Ref)> operator_rates{"_operator_rates(operator_rates)", [](Ref given) {
  // Starts from all the defaults, so a partial map changes only the rates it names.
  Object rates = to_dict(default_operator_rates);
  if (given.is_none()) return rates;
  if (!PyDict_Check(given.get()))
    raise(PyExc_TypeError, "genetic operator_rates must be a dictionary");

  // All names are checked before any rate, so that unknown ones are reported together and in
  // sorted order.
  const Object unknown = make_list();
  for (const auto [key, rate] : entries(given)) {
    const Object name = to_text(key);
    if (!rates.contains(name)) append(unknown, name);
  }
  if (unknown.size() > 0) {
    checked(PyList_Sort(unknown.get()));
    raise(PyExc_ValueError,
          "genetic operator_rates has unknown keys: ", ", "_n.call("join"_n, unknown));
  }

  for (const auto [key, rate] : entries(given)) {
    const Object name = to_text(key);
    // The name in a refusal includes the key, as in "operator_rates.x", so the bad entry can be
    // found.
    rates.set_item(name, nonnegative_float(rate, text("operator_rates.", name)));
  }
  // The sum runs over the merged map: a rate that was not given counts with its default, and only
  // a map with nothing but zeros is refused.
  double total = 0.0;
  for (const auto [name, rate] : entries(rates)) total += to_double(rate);
  if (total <= 0.0)
    raise(PyExc_ValueError, "genetic operator_rates must contain at least one positive rate");
  return rates;
}};

Function<Object()> generate_run_seed{"_generate_run_seed()", [] {
  const Object seed = secrets.get().call("randbits"_n, generated_seed_bits.get());
  // A draw of 0 becomes 1, so a seed is never zero.
  return seed.truth() ? seed : to_object(1);
}};

// The same seed gives the same state, so a run's random numbers can be repeated from its seed.
Function<Object(Ref)> managed_rng_state{"_managed_rng_state(seed)", [](Ref seed) {
  return random_module.get().call("Random"_n, seed).call("getstate"_n);
}};

// Each call builds a generator of its own, so drawing from it leaves the stored state where it
// was. None stands for no generator.
Function<Object(Ref)> rng_from_state{"_rng_from_state(state)", [](Ref state) -> Object {
  if (state.is_none()) return None;
  Object rng = random_module.get().call("Random"_n);
  rng.call("setstate"_n, state);
  return rng;
}};

}  // namespace genetic
