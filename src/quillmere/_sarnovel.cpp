// Clients of the cloud storage, and where in it the package's data lies. The client libraries are
// imported only when a client is made, so that all else works without them.

#include "host/host.hpp"

using namespace host;

namespace {

// The name is also that of the environment variable, which `data_bucket` asks first.
const Constant<std::string_view> default_bucket{"QUILLMERE_DATA_BUCKET", "quillmere-data"};
const Constant<std::string_view> default_project{"QUILLMERE_GCP_PROJECT", "quillmere"};

Object scopes(const char* path) {
  // The libraries take a sequence of scopes, so even a single one is wrapped in a list.
  return make_list(text("https://www.googleapis.com/auth/", path));
}

// What a variable of the environment says at this moment; an empty one says nothing.
std::optional<Object> setting(Ref variable) {
  // Read anew at each call, so a later change of the environment counts. `get` gives None for a
  // missing variable, which the truth test treats like an empty one. `os` has to stay among the
  // module's imports below.
  const Object value = bound("os"_n).attr("environ"_n).call("get"_n, variable);
  return value.truth() ? std::optional{value} : std::nullopt;
}

Function create_gcs_client{
    "create_gcs_client(*, project: str | None = None, credentials: Any = None) -> Any\n"
    "Return a storage client with these credentials, or with those of the environment.",
    [](Ref project, Ref credentials) {
  const Object storage = import_from("google.cloud", "storage");
  // Without credentials the argument is left out, and the library looks for its defaults. A
  // project of None is passed on, and the library then infers it from the environment.
  if (credentials.is_none()) return storage.call("Client"_n, "project"_k = project);
  return storage.call("Client"_n, "project"_k = project, "credentials"_k = credentials);
}};

Object default_credentials() {
  const Object auth = import_module("google.auth");
  // `default` returns a pair; its project is dropped, because the project of a client is the
  // caller's to name.
  const auto [credentials, project] =
      unpacked<2>(auth.call("default"_n, "scopes"_k = scopes("cloud-platform")));
  return credentials;
}

Function create_impersonated_gcs_client{
    "create_impersonated_gcs_client(*, service_account: str, project: str | None = None, "
    "readonly: bool) -> Any\n"
    "Return a storage client that acts as a service account for one hour.",
    [](Ref service_account, Ref project, bool readonly) {
  const Object impersonated = import_from("google.auth", "impersonated_credentials");
  // None and empty text are refused first, so the search for "@" only sees a value that holds
  // something.
  if (!service_account.truth() || !service_account.contains("@"))
    raise(PyExc_ValueError, "GCS service account must be an exact email identity");
  // The source credentials carry the broad scope needed to ask for tokens of another account,
  // while `target_scopes` limits what those tokens may do with the storage.
  const Object credentials = impersonated.call(
      "Credentials"_n,
      {"source_credentials"_k = default_credentials(), "target_principal"_k = service_account,
       "target_scopes"_k = scopes(readonly ? "devstorage.read_only" : "devstorage.read_write"),
       "lifetime"_k = 3600});
  // From C++ the keyword-only parameters are given in the order of their declaration.
  return create_gcs_client(project, credentials);
}};

Function data_bucket{
    "quillmere_data_bucket() -> str\n"
    "Return the name of the bucket that holds the package's data.",
    [] { return setting("QUILLMERE_DATA_BUCKET"_n).value_or(default_bucket.get()); }};

Function aggregation_bucket{
    "quillmere_aggregation_bucket() -> str\n"
    "Return the name of the bucket that holds aggregations.",
    [] {
  const auto bucket = setting("QUILLMERE_AGGREGATION_GCS_BUCKET"_n);
  // Falls back on `data_bucket` rather than on the constant, so an override of the data bucket
  // moves the aggregations too, unless they have a variable of their own.
  return bucket ? *bucket : data_bucket();
}};

Function clean_uri_parts{"_clean_uri_parts(parts: Iterable[Any]) -> list[str]", [](Ref parts) {
  std::vector<Object> clean;
  for (const Object& part : iterate(parts)) {
    // Only slashes at the ends go: "/a/b/" becomes "a/b", and "//" becomes empty and is dropped,
    // so that joining leaves no doubled slash between parts.
    const Object name = as_text(part).call("strip"_n, "/");
    if (name.truth()) clean.push_back(name);
  }
  return clean;
}};

Function data_uri{
    "quillmere_data_uri(*parts: Any) -> str\n"
    "Return the URI of an object in the data bucket.",
    [](Ref parts) {
  std::vector<Object> path = clean_uri_parts(parts);
  // The bucket goes in front after the cleaning. With the default one, the parts "raw/", "" and
  // "x.csv" give "quillmere-data/raw/x.csv" behind the scheme; no parts give the bucket alone.
  path.insert(path.begin(), as_text(data_bucket()));
  return text("gs://", joined("/"_n, path));
}};

}  // namespace

HOST_MODULE(_sarnovel, "GCS client construction and Quillmere data-bucket authority.") {
  module.imports("os");
  // Annotations are kept as text, so `Any` and `Iterable` must be names in the module for anyone
  // who evaluates them there.
  module.imports_from("typing", "Any");
  module.imports_from("typing", "Iterable");
  module.bind(default_bucket, default_project, create_gcs_client, create_impersonated_gcs_client,
              data_bucket, aggregation_bucket, clean_uri_parts, data_uri);
}
