// A module that only the tests load: one example of everything that host/ offers.

#include "host/host.hpp"

#include <vector>

using namespace host;

namespace {

// Gives the tests Python functions and types that each use one part of the host layer: parameters
// and defaults, calls from C++ to a bound function, order of evaluation, conversions, waiting,
// errors, generators, closures, records and classes. Most hand back what they received or log what
// happened, so that a test can compare it from Python. Some build on others, as the callers of
// `fixed` do. The module body at the end puts them into the namespace, setting ANSWER before it
// binds the function whose default names it.
Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> everything{
    "everything(a, b: dict[str, int] = {'k': 1}, *rest, c, d: str = ANSWER, **others) -> tuple\n"
    "Every kind of parameter.",
    [](Ref a, Ref b, Ref rest, Ref c, Ref d, Ref others) {
  return make_tuple(a, b, rest, c, d, others);
}};

// Python callers must name `c`, and may leave out `b`, which is then 2.
Function<Object(Ref, Ref, Ref)> fixed{"fixed(a, b=2, *, c)",
                                      [](Ref a, Ref b, Ref c) { return make_tuple(a, b, c); }};

// From C++ all three go by position, even `c`, which the signature makes keyword-only for Python.
Function<Object(Ref, Ref, Ref)> call_fixed{"call_fixed(a, b, c)",
                                           [](Ref a, Ref b, Ref c) { return fixed(a, b, c); }};

// The first two calls differ only in the order of the names and must agree; the third leaves out
// `b`. For 1, 5 and 6 the results are (1, 5, 6) twice and then (1, 2, 6).
Function<Object(Ref, Ref, Ref)> call_by_name{"call_by_name(a, b, c)", [](Ref a, Ref b, Ref c) {
  return make_tuple(
      {fixed(a, "b"_k = b, "c"_k = c), fixed(a, "c"_k = c, "b"_k = b), fixed(a, "c"_k = c)});
}};

// What a call itself makes stands in braces: it is made from first to last.
Function<Object(Ref)> make_in_order{"make_in_order(next)", [](Ref next) {
  // C++ leaves the order of plain call arguments open but fixes it within braces. If `next` counts
  // from 1, the twelve calls give 1, (2, 3), "45", x 6 and y 7, (8, 9, 10) and (11, 2, 12), where
  // the 2 is the default of `b`.
  return make_list({next(), make_tuple({next(), next()}), text({next(), next()}),
                    make_dict({"x"_k = next(), "y"_k = next()}), fixed({next(), next(), next()}),
                    fixed({next(), "c"_k = next()})});
}};

// Arguments are converted in the same order, here and in the function that it returns.
Function<Object(double, double)> convert_in_order{"convert_in_order(a, b)", [](double a, double b) {
  // `a` and `b` are already doubles when the closure stores them; `c` and `d` are converted at
  // each call of it.
  return make_closure(
      "convert_in_order.<locals>.more(c, d)", a, b,
      [](double a, double b, double c, double d) { return make_tuple(a, b, c, d); });
}};

// A type of the module's own; callers see a pair.
struct Span {
  // Members are initialised in the order of their declaration, so item 0 is converted before item
  // 1.
  explicit Span(Ref pair) : first(to_integer(pair.item(0))), last(to_integer(pair.item(1))) {}
  // Not explicit, so a Span can be returned where an Object is wanted.
  operator Object() const { return make_tuple(first, last); }

  long long first, last;
};
Function<Span(const Span&)> widened{"widened(span)", [](const Span& span) {
  // The argument is const, so the change is made to a copy: (3, 5) becomes (3, 6).
  Span wider = span;
  ++wider.last;
  return wider;
}};
// Takes the inner result straight as the outer argument, so (3, 5) becomes (3, 7).
Function<Span(const Span&)> widened_twice{"widened_twice(span)",
                                          [](const Span& span) { return widened(widened(span)); }};

Function<Object(Ref, Ref, Ref)> pass_on{
    "pass_on(function, *rest, **others)",
    [](Ref function, Ref rest, Ref others) { return function.apply(rest, others); }};

// Waits in many short turns, with references and a lock in the frame, until the event is set.
Function<void(Ref, Ref)> wait{"wait(event, lock)", [](Ref event, Ref lock) {
  std::vector<Object> held;
  for (;;) {
    // Adds one more reference each turn, to lists of length 0, 1, 2 and so on, so a longer wait
    // has more to let go of when the frame is left.
    held.push_back(make_list(held.size()));
    // Lives for one turn: the lock is held during the short wait and given back before the next
    // turn, also on return.
    const Locked locked{lock};
    if (event.call("wait"_n, 0.0005).truth()) return;
  }
}};

Function<void(Ref, Ref)> wait_after_error{"wait_after_error(event, lock)", [](Ref event, Ref lock) {
  try {
    raise(PyExc_ValueError, "first");
  } catch (const Error&) {
    // Stays in scope during the wait, so the wait runs while an error is still being handled.
    const Caught error;
    wait(event, lock);
  }
}};

Function<void(Ref, double)> call_uninterrupted{"call_uninterrupted(function, patience=1e9)",
                                               [](Ref function, double patience) {
  // Must outlive the call below, so it needs a name; an unnamed temporary would be gone before the
  // function ran.
  const Uninterrupted held{patience};
  function();
}};

Function<void(Ref)> wrap_errors{"wrap_errors(function)", [](Ref function) {
  try {
    function();
  } catch (const Error&) {
    const Caught error;
    // Each branch leaves by throwing, so at most one applies: a KeyError goes on unchanged, a
    // ValueError becomes the cause of a new error, a TypeError is replaced with its cause set to
    // None, and the rest reach the last line.
    if (error.is(PyExc_KeyError)) error.rethrow();
    if (error.is(PyExc_ValueError))
      raise_from(error.value(), Ref{PyExc_RuntimeError}("with cause"));
    if (error.is(PyExc_TypeError)) raise_from(None, Ref{PyExc_RuntimeError}("without cause"));
    raise(PyExc_RuntimeError, "with context");
  }
}};

// The state of a generator between its steps: it hands out 2, then 1, then an empty Object once
// nothing is left. Its log shows what each step was sent and when the state was destroyed.
class Countdown : public Steps {
 public:
  explicit Countdown(Ref log) : log_(log) {}
  ~Countdown() override {
    finally([this] { log_.call("append"_n, "finally"); });
  }
  Object next(Ref sent) override {
    // Logged before the test, so the step that finds nothing left is recorded too.
    log_.call("append"_n, sent);
    if (left_ == 0) return {};
    return to_object(left_--);
  }
  // Shows the one Python reference held here; another Object member would have to be shown as
  // well.
  void visit(Visit show, void* context) const override { show(log_, context); }

 private:
  Object log_;
  int left_ = 2;
};

Function<Object(Ref)> countdown{"countdown(log)", [](Ref log) {
  return make_generator("countdown", std::make_unique<Countdown>(log));
}};

// A function with values of its own.
Function<Object(Ref, std::string)> make_sender{"make_sender(log, name)",
                                               [](Ref log, std::string name) {
  // The lambda's first two parameters are the stored values, and the signature names only the
  // rest. A sender named "x" called with "hi" logs ("x", "hi", False).
  return make_closure("make_sender.<locals>.send(item: str, *, urgent=False) -> None", log, name,
                      [](Ref log, const std::string& name, Ref item, bool urgent) {
    append(log, make_tuple(name, item, urgent));
  });
}};

// The factory gives each Pair a list of its own, so Pair(1) has an empty one that it shares with
// no other.
const Record pair{"Pair(left: int, right: list = field(default_factory=list))\nTwo values.",
                  {.frozen = true}};

const Record point{"Point(x: int, y: int)", {.frozen = true, .slots = true}};

// `color` may lack a default although `size` before it has one, because both stand after the star
// and are passed by name.
const Record label{"Label(text: str, *, size: int = 1, color: str)"};

Function<Object(Ref, Ref)> make_point{"make_point(x, y)", [](Ref x, Ref y) { return point(x, y); }};

Method<void(Ref, Ref)> shape_init{"Shape.__init__(self, *, side)",
                                  [](Ref self, Ref side) { self.set_attr("side"_n, side); }};
Method<Object(Ref)> shape_area{"Shape.area(self)", [](Ref self) {
  const Object side = self.attr("side"_n);
  return Object::take(PyNumber_Multiply(side.get(), side.get()));
}};
// Calls area through the object, so a subclass that overrides it changes this too. A side of 3
// gives 9 and then 18.
Method<Object(Ref)> shape_doubled{"Shape.doubled(self)", [](Ref self) {
  return Object::take(PyNumber_Multiply(self.call("area"_n).get(), to_object(2).get()));
}};
// Calls the class it was invoked on, so a subclass gets an instance of itself.
Method<Object(Ref, Ref)> shape_unit{"Shape.unit(cls, side=1)",
                                    [](Ref type, Ref side) { return type("side"_k = side); }};
Method<int()> shape_dimensions{"Shape.dimensions()", [] { return 2; }};

// Calling an enumeration looks a member up by value, so "RED" is lowered to "red" and finds RED.
Method<Object(Ref, Ref)> color_parse{"Color.parse(cls, text)",
                                     [](Ref type, Ref text) { return type(text.call("lower"_n)); }};

}  // namespace

HOST_MODULE(quillmere_host_probe, "One example of everything.") {
  module.set("ANSWER", "42");
  module.bind(everything, fixed, call_fixed, call_by_name, pass_on, wait, wait_after_error,
              call_uninterrupted, wrap_errors, countdown, make_sender, pair, point, label,
              make_point);
  module.bind(make_in_order, convert_in_order, widened, widened_twice);
  module.set("Shape", ClassBody{"Shape"}
                          .methods(shape_init, shape_area)
                          .property(shape_doubled)
                          .class_method(shape_unit)
                          .static_method(shape_dimensions)
                          .make());
  module.set("Color", ClassBody{"Color", "An enumeration."}
                          .set("RED", "red")
                          .set("GREEN", "green")
                          .class_method(color_parse)
                          .make({import_from("enum", "StrEnum")}));
  // Looks the function up by name, so it must come after the bind above.
  module.set("fixed_too", bound("fixed"_n));  // one function under two names
}
