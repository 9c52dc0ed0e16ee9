// What is done to the liquidity values before they are weighed.

#include "lunestrom.hpp"

namespace lunestrom {
namespace {

// Checks a transform's name and parameters and makes the transformed copy of a two-dimensional
// array. The values pass through validation first; rank_weight then yields a plain copy, while
// top_n_mask sends each row through a rotation whose factory is imported when needed. The names
// are read from the module's namespace, so bind_transform_names and the module's imports must have
// run before a transform is used.
constexpr const char* rotation_module =
    "quillmere.functions.rotations.comparison.relational_scalar";

const Global top_n_mask{"_TOP_N_MASK_NAME"};
const Global rank_weight{"_RANK_WEIGHT_NAME"};
const Global rotation_name{"_COMPARISON_LT_SCALAR_NAME"};
const Global supported_names{"SUPPORTED_LIQUIDITY_METRIC_NAMES"};
const Global simple_namespace{"SimpleNamespace"};

}  // namespace

void bind_transform_names(Module& module) {
  module.set("_TOP_N_MASK_NAME", "top_n_mask");
  module.set("_RANK_WEIGHT_NAME", "rank_weight");
  module.set("_COMPARISON_LT_SCALAR_NAME", "comparison_relational_scalar_92fbe4");
  // Reads back the two names set above, so it must come after them.
  module.set("SUPPORTED_LIQUIDITY_METRIC_NAMES", make_tuple({top_n_mask.get(), rank_weight.get()}));
}

Function<void(Ref, Ref)> validate_transform{
    "validate_liquidity_metric_transform(name: str, params: Mapping[str, Any]) -> None\n"
    "Raise ValueError when a transform or its parameters are not acceptable.",
    [](Ref name, Ref params) {
  if (name.equals(top_n_mask.get())) {
    const Object n = params.call("get"_n, "n"_n);
    if (n.is_none()) raise(PyExc_ValueError, "top-N liquidity metric requires parameter 'n'");
    // Python's bool is a kind of int, so True passes as 1, while False is turned down by the next
    // check.
    if (!PyLong_Check(n.get()))
      raise(PyExc_ValueError, "top-N liquidity metric parameter 'n' must be int, got ",
            Ref{n.type()}.attr("__name__"_n));
    if (!n.greater(to_object(0)))
      raise(PyExc_ValueError, "top-N liquidity metric parameter 'n' must be > 0, got ", n);
  } else if (!name.equals(rank_weight.get())) {
    raise(PyExc_ValueError, {"Unknown liquidity metric transform ", to_repr(name),
                             ". Supported metrics: ", to_repr(to_list(supported_names))});
  }
}};

Function<Object()> load_rotation{
    "_load_comparison_relational_scalar_92fbe4_rotation() -> Callable[..., Any]", [] {
  Object module;
  // The import waits until a call needs it, so the module loads and rank_weight works without the
  // rotation.
  const auto load = [&] { module = bound("importlib"_n).call("import_module"_n, rotation_module); };
  tolerate(load, [](Ref error) {
    raise_from(error, Ref{PyExc_RuntimeError}(text(
                          rotation_name.get(),
                          " compiled rotation is required for top-N liquidity metrics; compile "
                          "quillmere/functions/rotations/comparison/relational_scalar first")));
  });
  // A missing attribute and one that is None end in the same error.
  Object factory = module.attr_or("comparison_relational_scalar_92fbe4"_n, None);
  if (factory.is_none())
    raise(PyExc_RuntimeError, rotation_module,
          ".comparison_relational_scalar_92fbe4 is required for top-N liquidity metrics");
  return factory;
}};

Function<Object(Ref, Ref)> apply_rotation{
    "_apply_comparison_relational_scalar_92fbe4(values: np.ndarray, scalar: float) -> np.ndarray",
    [](Ref values, Ref scalar) {
  // Comes before the checks of the input, so a missing rotation is an error even for an array
  // without rows.
  const Object make_rotation = load_rotation();
  const Object shape = values.attr("shape"_n);
  if (shape.size() != 2)
    raise(PyExc_ValueError, rotation_name.get(), " liquidity input must be 2-D, got shape ", shape);
  // Without rows there would be nothing for vstack to join, and it raises on an empty list.
  if (values.size() == 0) return values.call("copy"_n);

  const Object rotation = make_rotation("value"_k = scalar, "N_alloc"_k = shape.item(1));
  const Object mask = numpy.get().call("ones"_n, shape, "dtype"_k = numpy.get().attr("uint8"_n));
  // One context serves all rows; only its day index changes between calls.
  const Object context = simple_namespace("universe_mask"_k = mask, "current_day_index"_k = 0);
  const Object rows = make_list();
  for (const Object& row : iterate(values)) {
    // The number of results so far is the index of the current row: 0 for the first, 1 for the
    // second.
    context.set_attr("current_day_index"_n, rows.size());
    append(rows, rotation(row, "context"_k = context));
  }
  return numpy.get().call("vstack"_n, rows);
}};

Function<Object(Ref, Ref, Ref)> transformed_values{
    "_transformed_liquidity_values(masked_liquidity: np.ndarray, *, name: str, "
    "params: Mapping[str, Any]) -> np.ndarray",
    [](Ref masked_liquidity, Ref name, Ref params) {
  validate_transform(name, params);
  // Validation has left only rank_weight here, whose values are not changed at this point; the
  // copy keeps the caller's array apart from the result.
  if (!name.equals(top_n_mask.get())) return masked_liquidity.call("copy"_n);
  return apply_rotation(masked_liquidity, to_object(to_double(params.item("n"_n))));
}};

}  // namespace lunestrom
