#include "batch/prefetch.hpp"

#include <vector>

namespace tarnwick {

namespace {

// A node is a dictionary, or an object with attributes of the same names.
Object field(Ref node, Ref name, Ref fallback) {
  return PyDict_Check(node.get()) ? node.item_or(name, fallback) : node.attr_or(name, fallback);
}

// A member of something that may itself be missing.
Object member(Ref owner, Ref name) { return owner.is_none() ? None : owner.attr_or(name, None); }

void extend(Ref list, Ref items) {
  if (items.truth()) list.call("extend"_n, items);
}

}  // namespace

Function<Object(Ref)> graph_children{"_graph_children(graph: Any) -> list[Any] | tuple[Any, ...]",
                                     [](Ref graph) {
  Object children = field(graph, "children"_n, None);
  if (is_list_or_tuple(children)) return children;
  return make_tuple();
}};

namespace {

// Collects the features of graphs, the last node found first, so that no graph is too deep.
class FeatureWalk {
 public:
  explicit FeatureWalk(Ref graphs) : waiting_(from_object<std::vector<Object>>(graphs)) {}

  Object run() {
    while (!waiting_.empty()) {
      check_signals();  // a graph that contains itself has no end
      const Object node = std::move(waiting_.back());
      waiting_.pop_back();
      if (graph_children.own() && read_plain(node))
        walk_plain();
      else
        read(node);
    }
    names_.call("update"_n, plain_names_);
    const Object ordered = to_list(names_);
    checked(PyList_Sort(ordered.get()));
    return to_tuple(ordered);
  }

 private:
  void read(Ref node) {
    const Object type = field(node, "type"_n, None);
    const Object name = field(node, "node"_n, None);
    if (type.equals("feature"_n) && is_filled_text(name)) insert(names_, name);
    for (const Object& child : iterate(graph_children(node))) waiting_.push_back(child);
  }

  // Nearly all nodes are plain dictionaries of plain texts and lists. Reading those runs no code of
  // the caller, so that nothing can go meanwhile, and they need no references of their own.
  void walk_plain() {
    for (int walked = 0; walked < 4096 && !plain_.empty(); ++walked) {
      const Ref node = plain_.back();
      plain_.pop_back();
      if (!read_plain(node)) waiting_.emplace_back(node);
    }
    waiting_.insert(waiting_.end(), plain_.begin(), plain_.end());
    plain_.clear();
  }

  // False, and nothing done, when the node is of another kind. Its keys are compared here, because
  // a look-up could run the code of a strange one.
  bool read_plain(Ref node) {
    if (!PyDict_CheckExact(node.get())) return false;
    Ref type, name, children;
    PyObject *key, *value;
    for (Py_ssize_t place = 0; PyDict_Next(node.get(), &place, &key, &value);) {
      if (!PyUnicode_CheckExact(key)) return false;
      if (is_same_text(key, "type"_n))
        type = value;
      else if (is_same_text(key, "node"_n))
        name = value;
      else if (is_same_text(key, "children"_n))
        children = value;
    }
    if (!type || !PyUnicode_CheckExact(type.get())) return false;
    if (!children || !PyList_CheckExact(children.get())) return false;
    if (is_same_text(type, "feature"_n)) {
      if (!name || !PyUnicode_CheckExact(name.get())) return false;
      if (is_filled_text(name)) insert(plain_names_, name);
    }
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(children.get()); ++i)
      plain_.push_back(PyList_GET_ITEM(children.get(), i));
    return true;
  }

  std::vector<Object> waiting_;
  std::vector<Ref> plain_;
  Object names_ = make_set();
  Object plain_names_ = make_set();  // apart from texts with code of their own
};

}  // namespace

Function<Object(Ref)> feature_names_from_graphs{
    "feature_names_from_graphs(graphs: Iterable[Any]) -> tuple[str, ...]\n"
    "Return the names of the features that expression graphs read.",
    [](Ref graphs) { return FeatureWalk{graphs}.run(); }};

Function<Object(Ref)> context_named_universe{"_context_named_universe(ctx: Any) -> str | None",
                                             [](Ref ctx) -> Object {
  for (const Ref name : {"_named_universe"_n, "named_universe"_n, "_search_named_universe"_n}) {
    const Object universe = member(ctx, name);
    if (is_filled_text(universe)) return universe;
  }
  return None;
}};

Function<Object(Ref)> context_runtime_warm_graph{
    "_context_runtime_warm_graph(ctx: Any) -> Callable[..., Any] | None", [](Ref ctx) -> Object {
  const Object backtester = member(ctx, "_backtester"_n);
  for (const Ref owner : {ctx, Ref{backtester}}) {
    const Object warm = member(owner, "warm_graph_evaluation"_n);
    if (is_callable(warm)) return warm;
  }
  return None;
}};

Function<Object(Ref)> warmed_feature_registry{
    "_warmed_feature_registry(ctx: Any) -> dict[Any, Any]\n"
    "Return the files that were warmed for a search context, with their checksums.",
    [](Ref ctx) {
  const Object name = bound("_WARMED_FEATURE_REGISTRY_ATTR"_n);
  const Object known = ctx.attr_or(name, None);
  if (PyDict_Check(known.get())) return known;
  const Object fresh = make_dict();
  // A context that takes no attributes is warmed anew each time.
  attempt({PyExc_AttributeError, PyExc_TypeError}, [&] {
    ctx.set_attr(name, fresh);
    return true;
  });
  return fresh;
}};

namespace {

// The feature files of one runtime, warmed as far as their checksums are new.
class FeatureWarmUp {
 public:
  FeatureWarmUp(Ref core, Ref registry) : core_(core), registry_(registry) {}

  void warm(Ref data_dir, Ref manifest, Ref feature, Ref expression_type, Ref universe) {
    const Object path = core_.call(
        "_manifest_feature_file_path"_n, to_text(data_dir), manifest, "feature_name"_k = feature,
        "expression_type"_k = expression_type, "named_universe"_k = universe);
    const Object entry =
        core_.call("_manifest_feature_entry"_n, manifest, "feature_name"_k = feature,
                   "expression_type"_k = expression_type, "named_universe"_k = universe);
    if (!path.truth() || !PyDict_Check(entry.get()) || paths_.contains(path)) return;

    Object checksum = entry.call("get"_n, "sha256"_n);
    if (!checksum.truth()) checksum = entry.call("get"_n, "checksum"_n);
    if (checksum.is_none() || !registry_.call("get"_n, path).equals(checksum)) {
      const Object pages = bound("page_cache"_n).call("warm_file_pages"_n, path);
      if (!checksum.is_none() && pages.greater(to_object(0))) registry_.set_item(path, checksum);
    }
    paths_.set_item(path, None);
  }

  Ref paths() const { return paths_; }

 private:
  Ref core_;
  Ref registry_;
  Object paths_ = make_dict();  // the keys, in order
};

}  // namespace

Function<Object(Ref, Ref, Ref, Ref)> context_runtime_feature_matrix_warm{
    "_context_runtime_feature_matrix_warm(ctx: Any, feature_names: Iterable[str], *, "
    "expression_type: str, named_universe: str | None) -> tuple[Any, ...]",
    [](Ref ctx, Ref feature_names, Ref expression_type, Ref named_universe) {
  const auto core = if_it_works([] { return import_from("quillmere.runtime", "core"); });
  if (!core) return make_tuple();

  const Object registry = warmed_feature_registry(ctx);
  FeatureWarmUp files{*core, registry};
  const Object backtester = member(ctx, "_backtester"_n);
  for (const Ref owner : {ctx, Ref{backtester}}) {
    const Object loader = member(owner, "_load_fast_runtime_feature"_n);
    const Object data_dir = member(owner, "data_dir"_n);
    const Object manifest = member(owner, "manifest"_n);
    if (!is_callable(loader) || data_dir.is_none() || manifest.is_none()) continue;

    const Object universe =
        named_universe.truth() ? Object{named_universe} : member(owner, "named_universe"_n);
    for (const Object& feature : iterate(feature_names))
      files.warm(data_dir, manifest, feature, expression_type, universe);
    if (files.paths().truth()) break;
  }
  return to_tuple(files.paths());
}};

Function<Object(Ref, Ref, Ref)> prefetch_candidate_features{
    "prefetch_candidate_features(ctx: Any, graphs: Iterable[Any], *, "
    "expression_type: str = 'SIGNAL') -> tuple[str, ...]\n"
    "Get the features of a batch ready on this machine and return the paths of their files.",
    [](Ref ctx, Ref graphs_given, Ref expression_type) {
  const Object graphs = to_tuple(graphs_given);  // a one-shot iterable is needed twice
  const Object features = feature_names_from_graphs(graphs);
  if (!features.truth()) return make_tuple();

  const Object universe = context_named_universe(ctx);
  const Object reported = make_list();
  const Object request = member(member(ctx, "_sync_mgr"_n), "request_feature_files_for_sync"_n);
  if (is_callable(request))
    extend(reported,
           request(features, "expression_type"_k = expression_type, "named_universe"_k = universe));
  const Object prepare = member(ctx, "prepare_graph_features"_n);
  if (is_callable(prepare))
    extend(reported,
           prepare(graphs, "expression_type"_k = expression_type, "named_universe"_k = universe));
  const Object warmed =
      context_runtime_feature_matrix_warm(ctx, features, expression_type, universe);
  extend(reported, warmed);

  const Object warm_graph = context_runtime_warm_graph(ctx);
  if (!warm_graph.is_none() && warmed.size() < features.size())
    for (const Object& graph : iterate(graphs)) warm_graph(graph, "named_universe"_k = universe);

  const Object paths = make_dict();  // keeps the first of each, in order
  for (const Object& path : iterate(reported)) paths.set_item(to_text(path), None);
  return to_tuple(paths);
}};

}  // namespace tarnwick
