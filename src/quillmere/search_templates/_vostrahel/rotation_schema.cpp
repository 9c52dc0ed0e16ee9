#include "rotation_schema.hpp"

#include "config_values.hpp"
#include "numbers.hpp"
#include "parameters.hpp"

#include <algorithm>

using namespace host;

namespace vostrahel {

using Answer = std::tuple<Object, Object>;

namespace {

Answer no_params(const Object& reason) { return {make_list(), reason}; }

Object unsafe(const Object& reason) { return make_dict("safe"_k = false, "reason"_k = reason); }

}  // namespace

Function<Answer(Ref)> declared_arity{"_halvaric_declared_arity(fn)", [](Ref fn) -> Answer {
  const Object declared = PyDict_Check(fn.get()) ? fn.item_or("arity"_n, None) : Object{None};
  if (declared.is_none()) return {None, None};
  const Object arity = read_int(declared, None);
  if (arity.is_none() || saturated(arity) < 1)
    return {None, text("invalid arity metadata ", to_repr(declared))};
  return {arity, None};
}};

Function<Answer(Ref, Ref)> schema_params{"_halvaric_schema_params(schema, node_limit=None)",
                                         [](Ref schema, Ref node_limit) -> Answer {
  if (schema.is_none()) return no_params("rotation metadata missing param_schema"_n);
  const bool named = PyDict_Check(schema.get());
  if (!named && !is_list_or_tuple(schema))
    return no_params(
        text("unsupported param_schema container ", Ref{schema.type()}.attr("__name__"_n)));

  const Py_ssize_t size = schema.size();
  if (size == 0) return no_params("rotation metadata param_schema is empty"_n);
  if (!node_limit.is_none()) {
    // The rotation itself takes one node.
    const long long child_limit = std::max(saturated(node_limit) - 1, 1LL);
    if (size > child_limit)
      return no_params(
          text("param_schema size ", size, " exceeds node budget child limit ", child_limit));
  }

  std::vector<Object> params;
  if (named) {
    for (const auto [key, declaration] : entries(schema)) {
      params.push_back(read_parameter(declaration, key));
      if (params.back().is_none())
        return no_params(text("unsupported param_schema entry for ", to_repr(key)));
    }
  } else {
    for (const Object& declaration : iterate(schema)) {
      const long long index = std::ssize(params);
      params.push_back(read_parameter_at(index, declaration));
      if (params.back().is_none())
        return no_params(text("unsupported param_schema entry at index ", index));
    }
  }
  return {to_object(params), None};
}};

Function<Object(Ref, Ref, Ref)> rotation_schema{
    "_halvaric_rotation_schema(fn, window_limit=None, node_limit=None)",
    [](Ref fn, Ref window_limit, Ref node_limit) {
  const Object name = fn.item_or("name"_n, "<unknown>"_n);
  const auto [arity, arity_reason] = declared_arity(fn);
  if (!arity_reason.is_none()) return unsafe(arity_reason);
  const auto [params, params_reason] =
      schema_params(fn.item_or("param_schema"_n, None), node_limit);
  if (!params_reason.is_none()) return unsafe(params_reason);

  const bool stateful = fn.item_or("stateful"_n, None).truth();
  std::vector<Object> data_params, config_children;
  bool window_defaulted = false;
  for (const Object& declared : iterate(params)) {
    const long long nodes = std::ssize(data_params) + std::ssize(config_children) + 1;
    if (!node_limit.is_none() && nodes >= saturated(node_limit))
      return unsafe(
          text("param_schema minimum node count exceeds node budget ", to_repr(node_limit)));

    const ParameterType type = parameter_type(declared);
    if (type == ParameterType::data) {
      data_params.push_back(declared);
      continue;
    }
    if (type == ParameterType::filtration)
      return unsafe("rotation requires filtration input, which is not SIGNAL-safe"_n);
    if (type == ParameterType::unsupported)
      return unsafe(
          text("unsupported param_schema type ", to_repr(declared.item_or("type"_n, None))));

    const auto [param, defaulted] = with_default_window(declared, window_defaulted);
    window_defaulted |= defaulted;
    // What a stateful rotation counts in minutes is how far it looks back.
    const bool looks_back = stateful && type == ParameterType::integer;
    const auto [child, reason] = config_child(name, param, looks_back ? window_limit : None);
    if (!reason.is_none()) return unsafe(reason);
    config_children.push_back(child);
  }

  if (data_params.empty()) return unsafe("rotation metadata declares no data input"_n);
  if (!arity.is_none() && saturated(arity) != std::ssize(data_params))
    return unsafe(text("arity metadata ", to_repr(arity),
                       " does not match param_schema data inputs ", data_params.size()));
  return make_dict("safe"_k = true, "data_params"_k = data_params,
                   "config_children"_k = config_children);
}};

}  // namespace vostrahel
