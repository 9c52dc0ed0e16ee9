#include "graphs.hpp"

#include "host/json.hpp"

using namespace host;

namespace genetic {

namespace {

const Global deepcopy{"deepcopy"};

void check_key(Ref key) {
  if (!PyUnicode_CheckExact(key.get()))
    raise(PyExc_TypeError, "genetic initial candidate graph keys must be strings");
}

[[noreturn]] void refuse_data() {
  raise(PyExc_TypeError, "genetic initial candidates must contain only plain graph data");
}

Object copy_plain(Ref value);

Object copy_dict(Ref source) {
  Object made = Object::take(PyDict_Copy(source.get()));
  Py_ssize_t position = 0;
  PyObject* key = nullptr;
  PyObject* value = nullptr;
  while (PyDict_Next(made.get(), &position, &key, &value)) {
    check_key(key);
    if (!is_plain_scalar(value)) made.set_item(Ref{key}, copy_plain(value));
  }
  return made;
}

Object copy_list(Ref source) {
  Object made = to_list(source);
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(made.get()); ++i) {
    const Ref item = PyList_GET_ITEM(made.get(), i);
    if (!is_plain_scalar(item)) checked(PyList_SetItem(made.get(), i, copy_plain(item).release()));
  }
  return made;
}

Object copy_plain(Ref value) {
  if (is_plain_scalar(value)) return value;
  const RecursionGuard guard;
  if (PyDict_CheckExact(value.get())) return copy_dict(value);
  if (PyList_CheckExact(value.get())) return copy_list(value);
  refuse_data();
}

// Refuses what `copy_plain` refuses.
void check_plain(Ref value) {
  if (is_plain_scalar(value)) return;
  const RecursionGuard guard;
  if (PyDict_CheckExact(value.get())) {
    for (const auto [key, item] : entries(value)) {
      check_key(key);
      check_plain(item);
    }
  } else if (PyList_CheckExact(value.get())) {
    for (const Object& item : iterate(value)) check_plain(item);
  } else {
    refuse_data();
  }
}

// A tuple of a frozen form. A search keeps the forms of all its graphs, so they are spared what
// they don't need. Much in them is the same everywhere: what was made lately is used again. And
// they hold only scalars and each other: no cycle is possible, and the garbage collector leaves
// them alone.
Object shared(PyObject* const* items, Py_ssize_t size) {
  static PyObject* recent[4096];
  std::uint64_t sum = 0;
  for (Py_ssize_t i = 0; i < size; ++i)
    sum = sum * 31 + reinterpret_cast<std::uintptr_t>(items[i]) / 16;
  PyObject*& known = recent[sum * 0x9e3779b97f4a7c15 >> 52];
  if (known == nullptr || PyTuple_GET_SIZE(known) != size ||
      !std::equal(items, items + size, &PyTuple_GET_ITEM(known, 0))) {
    Object tuple = Object::take(PyTuple_New(size));
    for (Py_ssize_t i = 0; i < size; ++i) PyTuple_SET_ITEM(tuple.get(), i, Py_NewRef(items[i]));
    PyObject_GC_UnTrack(tuple.get());
    Py_XSETREF(known, tuple.release());
  }
  return Ref{known};
}

Object pair(Ref left, Ref right) {
  PyObject* const items[] = {left.get(), right.get()};
  return shared(items, 2);
}

Object shared(const std::vector<Object>& items) {
  static_assert(sizeof(Object) == sizeof(PyObject*));
  return shared(reinterpret_cast<PyObject* const*>(items.data()), std::ssize(items));
}

Object freeze(Ref value);

Object freeze_dict(Ref source) {
  std::vector<Object> frozen;
  frozen.reserve(PyDict_GET_SIZE(source.get()));
  for (const auto [key, value] : entries(source)) {
    check_key(key);
    frozen.push_back(pair(key, freeze(value)));
  }
  return shared(frozen);
}

Object freeze_list(Ref source) {
  std::vector<Object> frozen;
  frozen.reserve(PyList_GET_SIZE(source.get()));
  for (const Object& item : iterate(source)) frozen.push_back(freeze(item));
  return shared(frozen);
}

Object freeze(Ref value) {
  if (is_plain_scalar(value)) return pair("scalar"_n, value);
  const RecursionGuard guard;
  if (PyDict_CheckExact(value.get())) return pair("dict"_n, freeze_dict(value));
  if (PyList_CheckExact(value.get())) return pair("list"_n, freeze_list(value));
  refuse_data();
}

Object thaw(Ref value) {
  const RecursionGuard guard;
  const Object tag = value.item(0);
  const Object payload = value.item(1);
  if (is_text(tag, "dict")) {
    Object made = make_dict();
    for (const Object& entry : iterate(payload)) {
      const auto [key, child] = unpacked<2>(entry);
      made.set_item(key, thaw(child));
    }
    return made;
  }
  if (is_text(tag, "list")) {
    Object made = make_list();
    for (const Object& item : iterate(payload)) append(made, thaw(item));
    return made;
  }
  if (is_text(tag, "scalar")) return payload;
  raise(PyExc_TypeError, "invalid frozen genetic graph data");
}

}  // namespace

Object copy_of(Ref value) { return graph_data::deep_copy(value, deepcopy.get()); }

Function<Object(Ref)> plain_graph_data{"_plain_graph_data(value)", copy_plain};

Function<Object(Ref)> freeze_graph_data{"_freeze_graph_data(value)", freeze};

Function<Object(Ref)> thaw_graph_data{"_thaw_graph_data(value)", thaw};

Function<Object(Ref)> plain_initial_candidates{"_plain_initial_candidates(initial_candidates)",
                                               [](Ref candidates) -> Object {
  if (candidates.is_none()) return None;
  if (!PyList_CheckExact(candidates.get()))
    raise(PyExc_TypeError, "genetic initial_candidates must be a list of graph dictionaries");
  const Object frozen = make_list();
  for (const Object& graph : iterate(candidates)) append(frozen, freeze_graph_data(graph));
  return to_tuple(frozen);
}};

namespace {
thread_local KeptKeys* kept_keys = nullptr;
}

KeptKeys::KeptKeys() : outer_(std::exchange(kept_keys, this)) {}

KeptKeys::~KeptKeys() { kept_keys = outer_; }

void KeptKeys::keep(Ref graph) { kept_.try_emplace(graph.get(), graph); }

Object* KeptKeys::find(Ref graph) {
  const auto kept = kept_.find(graph.get());
  return kept == kept_.end() ? nullptr : &kept->second.key;
}

Function<Object(Ref)> structural_key{"_structural_key(graph)", [](Ref graph) {
  if (!all_own(plain_graph_data, freeze_graph_data))
    return freeze_graph_data(plain_graph_data(graph));
  // Freezing refuses what copying would.
  Object* const kept = kept_keys == nullptr ? nullptr : kept_keys->find(graph);
  if (kept == nullptr) return freeze(graph);
  if (!*kept) *kept = freeze(graph);
  return *kept;
}};

bool add_key(Ref keys, Ref key) {
  const Py_ssize_t before = keys.size();
  insert(keys, key);
  return keys.size() > before;
}

Function<Object(Ref)> canonical_graph_string{"_canonical_graph_string(graph)", [](Ref graph) {
  constexpr JsonStyle style{.non_finite = NonFinite::bare};
  if (!plain_graph_data.own()) return dump_json(plain_graph_data(graph), style);
  check_plain(graph);  // as good as a copy here
  return dump_json(graph, style);
}};

Function<Object(Ref)> deduplicate_graphs{"_deduplicate_graphs(graphs)", [](Ref graphs) {
  const Object keys = make_set();
  Object unique = make_list();
  for (const Object& graph : iterate(graphs))
    if (add_key(keys, structural_key(graph))) append(unique, graph);
  return unique;
}};

Function<Object(Ref)> graph_validator{"_graph_validator(ctx)", [](Ref context) -> Object {
  const Object own = context.attr_or("_graph_validator"_n, None);
  if (is_callable(own)) return own;
  const Object backtesters =
      context.attr_or("_backtester"_n, None).attr_or("validate_graph"_n, None);
  return is_callable(backtesters) ? backtesters : Object{None};
}};

}  // namespace genetic
