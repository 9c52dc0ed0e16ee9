/*
 * Reads a function's declaration from text and fits calls to it. `parse` cuts the first line into
 * name, parameters and return annotation and evaluates the defaults on the way; the other methods
 * only read what it has stored. `fit` turns the arguments of a call into one value a parameter,
 * and `call` spreads such values out into a call again. `fit` relies on positional parameters
 * standing first, so that an index below `positional_count` is also the place of an argument. A
 * call that does not fit ends in a TypeError, which names the first thing found wrong.
 */
#include "signature.hpp"

#include "convert.hpp"
#include "error.hpp"

namespace host {

namespace {

std::string_view trimmed(std::string_view text) {
  constexpr std::string_view blank = " \t\n";
  const auto first = text.find_first_not_of(blank);
  // Empty or blank text ends here with an empty view, so the search from the end below surely
  // finds a character.
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(blank) - first + 1);
}

// The first of `marks` in `text` that stands outside brackets and quotes.
std::size_t find_outside(std::string_view text, std::string_view marks) {
  int depth = 0;
  char quote = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    // Within quotes only the same quote character counts, so a comma or bracket inside a default
    // like ', ' splits nothing.
    if (quote != 0) {
      if (c == quote) quote = 0;
    } else if (depth == 0 && marks.find(c) != std::string_view::npos) {
      // Marks are tested before brackets, so that a closing bracket can itself be looked for: in
      // "a=(1, 2)) -> int" the first one only lowers the depth to 0, and the second is the one
      // found.
      return i;
    } else if (c == '"' || c == '\'') {
      quote = c;
    } else if (c == '(' || c == '[' || c == '{') {
      ++depth;
    } else if (c == ')' || c == ']' || c == '}') {
      --depth;
    }
  }
  return std::string_view::npos;
}

Object interned(std::string_view text) {
  PyObject* name = to_object(text).release();
  // Interning may swap the pointer for an equal string that exists already, so the reference is
  // released first and taken back from whatever `name` holds afterwards.
  PyUnicode_InternInPlace(&name);
  return Object::take(name);
}

Object evaluated(std::string_view expression, Ref scope) {
  // A view need not end in a null character, which `PyRun_String` requires, hence the copy.
  const std::string source{expression};
  return Object::take(PyRun_String(source.c_str(), Py_eval_input, scope.get(), scope.get()));
}

Parameter parse_parameter(std::string_view text, Parameter::Kind kind, Ref scope) {
  Parameter parameter{kind, {}, {}, {}};
  // The default is cut off before the annotation is looked for, since it may hold a colon of its
  // own: "key=lambda x: x" would otherwise be split inside the lambda.
  if (const auto equals = find_outside(text, "="); equals != std::string_view::npos) {
    parameter.fallback = evaluated(trimmed(text.substr(equals + 1)), scope);
    text = text.substr(0, equals);
  }
  if (const auto colon = find_outside(text, ":"); colon != std::string_view::npos) {
    parameter.annotation = to_object(trimmed(text.substr(colon + 1)));
    text = text.substr(0, colon);
  }
  parameter.name = interned(trimmed(text));
  return parameter;
}

std::vector<Parameter> parse_parameters(std::string_view list, Ref scope) {
  std::vector<Parameter> parameters;
  auto kind = Parameter::positional;
  while (!trimmed(list).empty()) {
    // The last parameter has no comma behind it; `npos` then becomes the size of the list, and the
    // next two steps take all that is left.
    const auto comma = std::min(find_outside(list, ","), list.size());
    const std::string_view text = trimmed(list.substr(0, comma));
    list.remove_prefix(std::min(comma + 1, list.size()));
    // Two stars have to be tested before one, as the second test would accept both.
    if (text.starts_with("**")) {
      parameters.push_back(parse_parameter(text.substr(2), Parameter::keywords, scope));
    } else if (text.starts_with('*')) {
      // A lone star and "*args" both make what follows keyword-only, but only the latter is a
      // parameter itself: "a, *, b" gives two parameters, "a, *args, b" three.
      kind = Parameter::keyword_only;
      if (text.size() > 1)
        parameters.push_back(parse_parameter(text.substr(1), Parameter::rest, scope));
    } else {
      parameters.push_back(parse_parameter(text, kind, scope));
    }
  }
  return parameters;
}

}  // namespace

Declaration Declaration::parse(const char* source, Ref scope) {
  const std::string_view text = source;
  const auto end = std::min(text.find('\n'), text.size());
  const std::string_view line = text.substr(0, end);
  const auto open = line.find('(');
  // The first line must hold a parameter list in brackets. The search starts behind the opening
  // one, so the bracket found at depth 0 is its partner, not one inside a default.
  const auto close = open + 1 + find_outside(line.substr(open + 1), ")");
  const std::string_view qualified = line.substr(0, open);

  Declaration declaration;
  declaration.qualified_name = interned(qualified);
  // Without a dot `rfind` gives `npos`, and adding 1 wraps to 0, so the whole text is the name;
  // "Box.open" gives "open".
  declaration.name = interned(qualified.substr(qualified.rfind('.') + 1));
  declaration.line = to_object(line);
  if (end < text.size()) declaration.documentation = to_object(text.substr(end + 1));
  // Looking only behind the closing bracket keeps an arrow in a default's text from being taken
  // for the return annotation.
  if (const auto arrow = line.find("->", close); arrow != std::string_view::npos)
    declaration.returns = to_object(trimmed(line.substr(arrow + 2)));
  declaration.parameters = parse_parameters(line.substr(open + 1, close - open - 1), scope);
  return declaration;
}

Object Declaration::annotations() const {
  Object kinds = make_dict();
  for (const Parameter& parameter : parameters)
    if (parameter.annotation) kinds.set_item(parameter.name, parameter.annotation);
  if (returns) kinds.set_item("return"_n, returns);
  return kinds;
}

Object Declaration::positional_defaults() const {
  Object defaults = make_list();
  for (const Parameter& parameter : parameters)
    if (parameter.kind == Parameter::positional && parameter.fallback)
      append(defaults, parameter.fallback);
  // Only values are listed, without names, as the host keeps them for a function: it matches them
  // to the last positional parameters.
  return defaults.truth() ? to_tuple(defaults) : Object{None};
}

Object Declaration::keyword_defaults() const {
  Object defaults = make_dict();
  for (const Parameter& parameter : parameters)
    if (parameter.kind == Parameter::keyword_only && parameter.fallback)
      defaults.set_item(parameter.name, parameter.fallback);
  return defaults.truth() ? defaults : Object{None};
}

Object Declaration::signature() const {
  const Object inspect = Object::take(PyImport_ImportModule("inspect"));
  const Object make_parameter = inspect.attr("Parameter"_n);
  // A marker of its own stands for what is absent, because None may be a real default.
  const Object missing = make_parameter.attr("empty"_n);
  const auto or_missing = [&](const Object& value) { return value ? value : missing; };
  // Indexed by `Parameter::Kind`, so the order here has to follow that enumeration.
  const Object kinds[] = {
      make_parameter.attr("POSITIONAL_OR_KEYWORD"_n), make_parameter.attr("VAR_POSITIONAL"_n),
      make_parameter.attr("KEYWORD_ONLY"_n), make_parameter.attr("VAR_KEYWORD"_n)};
  Object list = make_list();
  for (const Parameter& parameter : parameters) {
    const Object made = make_parameter({parameter.name, kinds[parameter.kind],
                                        "default"_k = or_missing(parameter.fallback),
                                        "annotation"_k = or_missing(parameter.annotation)});
    append(list, made);
  }
  return inspect.call("Signature"_n, list, "return_annotation"_k = or_missing(returns));
}

std::size_t Declaration::positional_count() const {
  std::size_t count = 0;
  while (count < parameters.size() && parameters[count].kind == Parameter::positional) ++count;
  return count;
}

bool Declaration::open_ended() const {
  // Right behind the positional parameters is the one place where "*args" is looked for.
  const std::size_t next = positional_count();
  return next < parameters.size() && parameters[next].kind == Parameter::rest;
}

void Declaration::raise_count(Py_ssize_t given) const {
  const auto most = static_cast<Py_ssize_t>(positional_count());
  Py_ssize_t least = 0;
  while (least < most && !parameters[least].fallback) ++least;
  // For "(a, b=0)" least is 1 and most is 2: no argument gives "at least 1", three give "at most
  // 2".
  const Py_ssize_t expected = given < least ? least : most;
  const char* bound = least == most && !open_ended() ? "exactly"
                      : given < least                ? "at least"
                                                     : "at most";
  PyErr_Format(PyExc_TypeError, "%.200s() takes %.8s %zd positional argument%.1s (%zd given)",
               PyUnicode_AsUTF8(name.get()), bound, expected, expected == 1 ? "" : "s", given);
  throw Error{};
}

std::size_t Declaration::named(Ref keyword) const {
  std::size_t i = 0;
  for (; i < parameters.size(); ++i) {
    const Parameter& parameter = parameters[i];
    // The names of collecting parameters cannot be addressed by a keyword, so one called "args"
    // does not match "*args".
    if (parameter.kind != Parameter::rest && parameter.kind != Parameter::keywords &&
        PyUnicode_Compare(parameter.name.get(), keyword.get()) == 0)
      break;
  }
  return i;
}

void Declaration::check_keywords(Ref keywords, Py_ssize_t given) const {
  const bool collects = !parameters.empty() && parameters.back().kind == Parameter::keywords;
  const char* function = PyUnicode_AsUTF8(name.get());
  for (const auto [key, value] : entries(keywords)) {
    if (!PyUnicode_Check(key.get())) {
      PyErr_Format(PyExc_TypeError, "%.200s() keywords must be strings", function);
      throw Error{};
    }
    const std::size_t index = named(key);
    if (index == parameters.size() && !collects) {
      PyErr_Format(PyExc_TypeError, "%s() got an unexpected keyword argument '%U'", function,
                   key.get());
      throw Error{};
    }
    // Both bounds are needed: for "(a, *args, b)" called with 1, 2, 3 and b=4, index 2 lies below
    // the three given, yet b is not positional and is accepted.
    if (index < positional_count() && static_cast<Py_ssize_t>(index) < given) {
      PyErr_Format(PyExc_TypeError, "%s() got multiple values for keyword argument '%U'", function,
                   key.get());
      throw Error{};
    }
  }
}

// `values` needs room for every parameter. Its references are borrowed from the arguments, the
// keywords, the defaults or `made`, so these have to outlive its use.
void Declaration::fit(Ref arguments, Ref keywords, PyObject** values, Object (&made)[2]) const {
  const Py_ssize_t given = PyTuple_GET_SIZE(arguments.get());
  const auto most = static_cast<Py_ssize_t>(positional_count());
  if (given > most && !open_ended()) raise_count(given);

  const Py_ssize_t offered = keywords ? PyDict_GET_SIZE(keywords.get()) : 0;
  Py_ssize_t used = 0;
  for (Py_ssize_t i = 0; i < std::ssize(parameters); ++i) {
    const Parameter& parameter = parameters[i];
    if (parameter.kind == Parameter::rest) {
      // With no arguments beyond the positional parameters this slice is an empty tuple.
      made[0] = Object::take(PyTuple_GetSlice(arguments.get(), most, given));
      values[i] = made[0].get();
      continue;
    }
    if (parameter.kind == Parameter::keywords) {  // always the last
      made[1] = make_dict();
      values[i] = made[1].get();
      if (offered == 0) return;
      // Checked before collecting, since `named` compares text and needs keys that are strings.
      // For "(a, **others)" a call with 1 and b=2 collects only b.
      check_keywords(keywords, given);
      for (const auto [key, value] : entries(keywords))
        if (named(key) == parameters.size()) made[1].set_item(key, value);
      return;
    }
    if (parameter.kind == Parameter::positional && i < given) {
      values[i] = PyTuple_GET_ITEM(arguments.get(), i);
      continue;
    }
    values[i] = nullptr;
    // Each match uses up one keyword, so once all are used the lookup can be skipped.
    if (used < offered) {
      values[i] = PyDict_GetItemWithError(keywords.get(), parameter.name.get());
      // Null means either an absent key or a failed lookup; only the error indicator tells them
      // apart.
      if (values[i] == nullptr && PyErr_Occurred()) throw Error{};
    }
    if (values[i] != nullptr) {
      ++used;
    } else if (parameter.fallback) {
      // The same default object goes into every call that omits the argument, as in Python.
      values[i] = parameter.fallback.get();
    } else if (parameter.kind == Parameter::positional) {
      // All positional parameters before this one have a value, so its index is the count
      // reported, including those filled by name.
      raise_count(i);
    } else {
      PyErr_Format(PyExc_TypeError, "%s() needs keyword-only argument %U",
                   PyUnicode_AsUTF8(name.get()), parameter.name.get());
      throw Error{};
    }
  }
  // A keyword left over is no string, unknown, or the name of an argument given by position; the
  // check finds out which.
  if (used < offered) check_keywords(keywords, given);
}

Object Declaration::call(Ref callee, PyObject* const* values) const {
  Object arguments = make_list();
  Object keywords = make_dict();
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    switch (parameters[i].kind) {
      case Parameter::positional:
        checked(PyList_Append(arguments.get(), values[i]));
        break;
      case Parameter::rest:
        // Extends the list in place and yields a new reference to it, which is taken over.
        arguments = Object::take(PySequence_InPlaceConcat(arguments.get(), values[i]));
        break;
      case Parameter::keyword_only:
        keywords.set_item(parameters[i].name, Ref{values[i]});
        break;
      case Parameter::keywords:
        checked(PyDict_Update(keywords.get(), values[i]));
        break;
    }
  }
  return callee.apply(to_tuple(arguments), keywords);
}

}  // namespace host
