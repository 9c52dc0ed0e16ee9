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

Object ClassBody::make(std::initializer_list<Ref> bases) const {
  Object list = make_list();
  for (const Ref base : bases) append(list, base);
  return Ref{&PyType_Type}(name_, to_tuple(list), namespace_);
}

Object Record::make() const {
  const Object dataclasses = import_module("dataclasses");
  const Object scope = Object::take(PyDict_Copy(module_names));
  scope.set_item("field"_n, dataclasses.attr("field"_n));
  const Declaration declaration = Declaration::parse(text_, scope);

  ClassBody body{utf8(declaration.name).data()};
  if (declaration.documentation) body.set("__doc__", declaration.documentation);
  body.set("__annotations__", declaration.annotations());
  for (const Parameter& field : declaration.parameters)
    if (field.fallback) body.set(utf8(field.name).data(), field.fallback);
  if (members_ != nullptr) members_(body);

  const Object decorate =
      dataclasses.call("dataclass"_n, "frozen"_k = options_.frozen, "eq"_k = options_.eq,
                       "order"_k = options_.order, "slots"_k = options_.slots);
  return decorate(body.make());
}

Object Record::type() const {
  const std::string_view text = text_;
  return Ref{module_names}.item(text.substr(0, text.find('(')));
}

}  // namespace host
