// How C++ that lives inside an object shows the garbage collector the references it holds, so
// that a cycle through them is found.
#pragma once

#include "convert.hpp"

namespace host {

// Called with each reference, and with the context that came with it.
using Visit = void (*)(Ref, void*);

// Shows what a value holds: an Object, a vector, a plain value; any other type says it itself, in
// `void visit(Visit show, void* context) const`.
template <class T>
void show_held(const T& value, Visit show, void* context) {
  if constexpr (std::is_same_v<T, Object>) {
    show(value, context);
  } else if constexpr (detail::is_vector<T>) {
    for (const auto& item : value) show_held(item, show, context);
  } else if constexpr (!std::is_scalar_v<T> && !std::is_same_v<T, std::string>) {
    value.visit(show, context);
  }
}

// The same for the collector: what `holder.visit` shows, as its tp_traverse wants it.
template <class Holder>
int traverse_held(const Holder& holder, visitproc visit, void* arg) {
  struct Collector {
    visitproc visit;
    void* arg;
    int answer;
  } collector{visit, arg, 0};
  holder.visit([](Ref held, void* context) {
    Collector& collector = *static_cast<Collector*>(context);
    if (held && collector.answer == 0)
      collector.answer = collector.visit(held.get(), collector.arg);
  }, &collector);
  return collector.answer;
}

}  // namespace host
