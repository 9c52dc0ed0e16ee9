// A dictionary from exact texts to small numbers, for names that come by the hundred thousand.
#pragma once

#include "host/object.hpp"

#include <vector>

namespace vostrahel {

class NamePlaces {
 public:
  static constexpr long unseen = -2;

  // The number of a name, to be read and set; `unseen` when the name is new.
  long& operator[](host::Ref name) {
    if (2 * used_ >= slots_.size()) grow();
    Slot& slot = find(name, hash_of(name));
    if (!slot.name) {
      slot.name = name;
      ++used_;
    }
    return slot.place;
  }

 private:
  struct Slot {
    host::Object name;
    long place = unseen;
  };

  // A text keeps its hash once it was asked for it.
  static Py_hash_t hash_of(host::Ref name) {
    const Py_hash_t kept = reinterpret_cast<PyASCIIObject*>(name.get())->hash;
    return kept != -1 ? kept : PyObject_Hash(name.get());
  }

  Slot& find(host::Ref name, Py_hash_t hash) {
    const std::size_t mask = slots_.size() - 1;
    std::size_t i = static_cast<std::size_t>(hash) & mask;
    while (slots_[i].name && !slots_[i].name.is(name) && !same_text(slots_[i].name, name, hash))
      i = (i + 1) & mask;
    return slots_[i];
  }
  static bool same_text(host::Ref a, host::Ref b, Py_hash_t hash) {
    return hash_of(a) == hash && PyUnicode_Compare(a.get(), b.get()) == 0;
  }

  void grow() {
    std::vector<Slot> old(4 * slots_.size());
    old.swap(slots_);
    for (Slot& slot : old)
      if (slot.name) find(slot.name, hash_of(slot.name)) = std::move(slot);
  }

  std::vector<Slot> slots_ = std::vector<Slot>(256);
  std::size_t used_ = 0;
};

}  // namespace vostrahel
