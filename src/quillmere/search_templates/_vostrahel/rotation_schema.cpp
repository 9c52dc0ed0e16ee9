/*
 * Judges a rotation by its metadata and returns either its data inputs with concrete configuration
 * values or the reason against it. The arity is read first, then the shape and size of the schema,
 * then the parameters in declared order, and the first objection ends the judgement. The arity is
 * compared with the data inputs last, because their number is known only after the loop. A reason
 * of None means that nothing was found wrong.
 */
#include "rotation_schema.hpp"

#include "config_values.hpp"
#include "numbers.hpp"
#include "parameters.hpp"

#include <algorithm>
#include <limits>

namespace vostrahel {

using Arity = std::tuple<Object, Object>;
using Params = std::tuple<std::vector<Object>, Object>;

namespace {

Params no_params(const Object& reason) { return {std::vector<Object>{}, reason}; }

Object unsafe(Ref reason) { return make_dict("safe"_k = false, "reason"_k = reason); }

// Why a schema of so many parameters cannot be used, or None.
Object size_reason(Py_ssize_t size, Ref node_limit) {
  if (size == 0) return "rotation metadata param_schema is empty"_n;
  if (node_limit.is_none()) return None;
  // The rotation itself takes one node.
  const long long child_limit = std::max(saturated(node_limit), 2LL) - 1;
  // With a limit of 5, 4 parameters pass and 5 are refused.
  if (size <= child_limit) return None;
  return text("param_schema size ", size, " exceeds node budget child limit ", child_limit);
}

}  // namespace

Function<Arity(Ref)> declared_arity{"_halvaric_declared_arity(fn)", [](Ref fn) -> Arity {
  // Metadata that is not a dictionary counts as declaring no arity, not as declaring a bad one.
  const Object declared = PyDict_Check(fn.get()) ? fn.item_or("arity"_n, None) : Object{None};
  if (declared.is_none()) return {None, None};
  const Object arity = read_int(declared, None);
  if (arity.is_none() || saturated(arity) < 1)
    return {None, text("invalid arity metadata ", to_repr(declared))};
  return {arity, None};
}};

Function<Params(Ref, Ref)> schema_params{"_halvaric_schema_params(schema, node_limit=None)",
                                         [](Ref schema, Ref node_limit) -> Params {
  if (schema.is_none()) return no_params("rotation metadata missing param_schema"_n);
  const bool by_name = PyDict_Check(schema.get());
  if (!by_name && !is_list_or_tuple(schema))
    return no_params(
        text("unsupported param_schema container ", Ref{schema.type()}.attr("__name__"_n)));
  Object reason = size_reason(schema.size(), node_limit);
  if (!reason.is_none()) return no_params(reason);

  std::vector<Object> params;
  // The reason is None here and is reused for the first entry that cannot be read. Nothing is
  // pushed for that entry, so the number of parameters so far is its index: after two good entries
  // the text says index 2.
  read_parameters(schema, [&](const Object& param, Ref name) {
    if (param.is_none())
      reason = text("unsupported param_schema entry ",
                    by_name ? text("for ", to_repr(name)) : text("at index ", params.size()));
    else
      params.push_back(param);
    return reason.is_none();
  });
  // Parameters read before a bad entry are dropped, so a caller gets either the full list or a
  // reason.
  return reason.is_none() ? Params{params, None} : no_params(reason);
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
  const Object data_params = make_list();
  const Object config_children = make_list();
  // Without a limit the budget is the largest number there is, which spares the loop a second
  // case.
  const long long budget =
      node_limit.is_none() ? std::numeric_limits<long long>::max() : saturated(node_limit);
  long long nodes = 1;  // the rotation itself
  bool window_defaulted = false;
  for (const Object& declared : params) {
    // Each parameter is counted before it is looked at. With a limit of 1 the first one makes 2
    // nodes and is refused here; the size check lets it through, as it treats limits below 2 as 2.
    if (++nodes > budget)
      return unsafe(
          text("param_schema minimum node count exceeds node budget ", to_repr(node_limit)));

    const Object type = declared.item_or("type"_n, None);
    if (is_input(declared)) {
      append(data_params, declared);
      continue;
    }
    if (is_text(type, "filtration"))
      return unsafe("rotation requires filtration input, which is not SIGNAL-safe"_n);
    if (!is_configuration(type))
      return unsafe(text("unsupported param_schema type ", to_repr(type)));

    // Whether an earlier parameter already had its window defaulted is passed in, so the order of
    // the parameters matters. Once set, the flag stays set.
    const auto [param, defaulted] = with_default_window(declared, window_defaulted);
    window_defaulted |= defaulted;
    // What a stateful rotation counts in minutes is how far it looks back.
    const bool looks_back = stateful && is_text(type, "int");
    const auto [child, reason] = config_child(name, param, looks_back ? window_limit : None);
    if (!reason.is_none()) return unsafe(reason);
    append(config_children, child);
  }

  const Py_ssize_t inputs = PyList_GET_SIZE(data_params.get());
  if (inputs == 0) return unsafe("rotation metadata declares no data input"_n);
  // An arity of 2 with three data inputs is refused. Without a declared arity, one input or more
  // will do.
  if (!arity.is_none() && saturated(arity) != inputs)
    return unsafe(text("arity metadata ", to_repr(arity),
                       " does not match param_schema data inputs ", inputs));
  return make_dict("safe"_k = true, "data_params"_k = data_params,
                   "config_children"_k = config_children);
}};

}  // namespace vostrahel
