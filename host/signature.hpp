// A parameter list read from its text, and the fixed way in which a call is fitted to it.
#pragma once

#include "object.hpp"

#include <string_view>
#include <vector>

namespace host {

struct Parameter {
  enum Kind { positional, rest, keyword_only, keywords };  // a, *args, b after *, **kwargs

  Kind kind;
  Object name;
  Object annotation;  // text, or null
  Object fallback;    // the default, evaluated once; null when the parameter is required
};

// One declaration: "name(a, b: int = 0, *, c=None, **others) -> bool", below it the
// documentation. Everything that callers can ask of a function is read from it.
struct Declaration {
  Object name;
  Object qualified_name;
  Object line;           // the first line as it stands
  Object documentation;  // null when there is none
  Object returns;        // the annotation as text, or null
  std::vector<Parameter> parameters;

  // `scope` is the mapping in which defaults are evaluated.
  static Declaration parse(const char* text, Ref scope);

  Object annotations() const;
  Object positional_defaults() const;  // a tuple, or None
  Object keyword_defaults() const;     // a dict, or None
  Object signature() const;            // an inspect.Signature

  // Fits a call to the parameters: `values` receives one borrowed reference a parameter, `made`
  // keeps the collected ones alive. A call that does not fit raises TypeError.
  void fit(Ref arguments, Ref keywords, PyObject** values, Object (&made)[2]) const;

  // The opposite: calls `callee` with one value a parameter, each in the way it is declared.
  Object call(Ref callee, PyObject* const* values) const;

 private:
  std::size_t positional_count() const;
  bool open_ended() const;               // has *args
  std::size_t named(Ref keyword) const;  // its index, or the number of parameters
  [[noreturn]] void raise_count(Py_ssize_t given) const;
  // Refuses the first keyword that is no text, names nothing, or repeats a given argument.
  void check_keywords(Ref keywords, Py_ssize_t given) const;
};

}  // namespace host
