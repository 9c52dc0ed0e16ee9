// Hands out the function catalog that a release brings along.

#include "host/host.hpp"

using namespace host;

namespace {

// The import runs inside the call, not at module load, so a release without the catalog module
// still loads. ImportError becomes None; other exceptions reach the caller.
Function generated_catalog{"_generated_function_catalog() -> dict[str, dict[str, Any]] | None",
                           []() -> Object {
  const std::optional<Object> catalog = attempt({PyExc_ImportError}, [] {
    return import_from("quillmere._function_catalog", "FUNCTION_CATALOG");
  });
  // An absent, non-dict or empty catalog ends as None, which leaves the caller one case to test.
  // The dict check must come first, because PyDict_GET_SIZE needs a dict.
  const bool usable =
      catalog && PyDict_Check(catalog->get()) && PyDict_GET_SIZE(catalog->get()) > 0;
  return usable ? *catalog : Object{None};
}};

Function load_catalog{
    "load_function_catalog() -> dict[str, dict[str, Any]]\n"
    "Return the generated token-keyed function catalog.",
    [] {
  Object catalog = generated_catalog();
  if (catalog.is_none())
    raise(PyExc_RuntimeError,
          "SDK-local function catalog is unavailable. Install the quillmere wheel or run the "
          "quillmere_library setup materialization step.");
  return catalog;
}};

}  // namespace

HOST_MODULE(tovrindel, "Load the SDK function catalog from the generated release artifact.") {
  module.imports_from("typing", "Any");
  module.bind(generated_catalog, load_catalog);
}
