// Reads a few items of a dictionary at once: in one pass over it instead of one search for each.
#pragma once

#include "host/object.hpp"

#include <algorithm>
#include <array>
#include <string_view>

namespace vostrahel {

// The items of an exact dict under these names. They are borrowed, so that no caller's code may run
// while they are in use.
template <host::Literal... Names>
class Fields {
 public:
  Fields() = default;
  explicit Fields(host::Ref dict) {
    const std::array<PyObject*, sizeof...(Names)> names{host::interned<Names>().get()...};
    PyObject* key = nullptr;
    PyObject* value = nullptr;
    for (Py_ssize_t position = 0; PyDict_Next(dict.get(), &position, &key, &value);) {
      auto name = std::find(names.begin(), names.end(), key);
      if (name == names.end()) {
        if (!PyUnicode_CheckExact(key)) has_plain_keys_ = false;
        // Nearly all keys are interned: then the same text would be the same object.
        if (PyUnicode_Check(key) && !PyUnicode_CHECK_INTERNED(key))
          name = std::find_if(names.begin(), names.end(),
                              [key](PyObject* one) { return PyUnicode_Compare(key, one) == 0; });
      }
      if (name != names.end()) values_[name - names.begin()] = value;
    }
  }

  // Whether a search in the dictionary runs no caller's code.
  bool has_plain_keys() const { return has_plain_keys_; }

  // Null when the dictionary has no such item.
  template <host::Literal Name>
  host::Ref find() const {
    constexpr std::size_t place = place_of(Name.text);
    static_assert(place < sizeof...(Names), "no such field");
    return values_[place];
  }
  template <host::Literal Name>
  host::Ref get(host::Ref fallback = host::None) const {
    const host::Ref value = find<Name>();
    return value ? value : fallback;
  }

 private:
  static constexpr std::size_t place_of(std::string_view name) {
    std::size_t place = 0;
    (void)((name == Names.text || (++place, false)) || ...);
    return place;
  }

  std::array<host::Ref, sizeof...(Names)> values_;
  bool has_plain_keys_ = true;
};

}  // namespace vostrahel
