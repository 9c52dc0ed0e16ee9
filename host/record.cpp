#include "record.hpp"

#include "module.hpp"

namespace host {

ClassBody::ClassBody(const char* name, const char* documentation)
    : name_(name), namespace_(make_dict()) {
  set("__module__", Ref{module_names}.item("__name__"_n));
  set("__qualname__", name);
  if (documentation != nullptr) set("__doc__", documentation);
}

void ClassBody::add_method(Ref method) { namespace_.set_item(method.attr("__name__"_n), method); }

ClassBody& ClassBody::add_wrapped(const char* wrapper, Ref method) {
  const Object wrap = import_from("builtins", wrapper);
  namespace_.set_item(method.attr("__name__"_n), wrap(method));
  return *this;
}

Object ClassBody::make(std::initializer_list<Ref> base_list) const {
  const Object bases = to_tuple(to_object(std::vector<Object>(base_list.begin(), base_list.end())));
  const auto [metaclass, prepared, keywords] = from_object<std::tuple<Object, Object, Object>>(
      import_from("types", "prepare_class")(name_, bases));
  for (const auto [name, member] : entries(namespace_)) prepared.set_item(name, member);
  return metaclass(name_, bases, prepared);
}

namespace {

// The fields as a class body annotates them.
Object annotated(const Declaration& declaration, Ref keyword_only) {
  const Object annotations = make_dict();
  for (const Parameter& field : declaration.parameters) {
    if (field.kind == Parameter::keyword_only) annotations.set_item("_"_n, keyword_only);
    if (!field.annotation) raise(PyExc_SystemError, "a field needs an annotation: ", field.name);
    annotations.set_item(field.name, field.annotation);
  }
  return annotations;
}

// A dataclass with slots is a copy of the decorated class, but the methods that keep it frozen
// still ask for the original and fail with a TypeError for a name that is no field.
void freeze(Ref original, Ref copy) {
  for (const Ref name : {"__setattr__"_n, "__delattr__"_n})
    for (const Object& cell : iterate(copy.attr(name).attr("__closure__"_n)))
      if (original.is(PyCell_GET(cell.get()))) checked(PyCell_Set(cell.get(), copy.get()));
}

}  // namespace

Object Record::make() const {
  const Object dataclasses = import_module("dataclasses");
  const Object scope = Object::take(PyDict_Copy(module_names));
  scope.set_item("field"_n, dataclasses.attr("field"_n));
  const Declaration declaration = Declaration::parse(text_, scope);

  ClassBody body{utf8(declaration.name).data()};
  if (declaration.documentation) body.set("__doc__", declaration.documentation);
  body.set("__annotations__", annotated(declaration, dataclasses.attr("KW_ONLY"_n)));
  for (const Parameter& field : declaration.parameters)
    if (field.fallback) body.set(utf8(field.name).data(), field.fallback);
  if (members_ != nullptr) members_(body);

  const Object decorate =
      dataclasses.call("dataclass"_n, "frozen"_k = options_.frozen, "eq"_k = options_.eq,
                       "order"_k = options_.order, "slots"_k = options_.slots);
  const Object original = body.make();
  const Object type = decorate(original);
  if (options_.frozen && options_.slots) freeze(original, type);

  name_ = Py_NewRef(declaration.name.get());
  return type;
}

Object Record::type() const { return bound(name_); }

}  // namespace host
