// Reads a few items of a dictionary at once: in one pass over it instead of one search for each.
#pragma once

#include "parameters.hpp"

#include <array>

namespace vostrahel {

// The items of an exact dict under these names. They are borrowed, so that no caller's code may run
// while they are in use.
template <host::Literal... Names>
class Fields {
 public:
  Fields() = default;
  explicit Fields(host::Ref dict) {
    const std::array<PyObject*, sizeof...(Names)> names{host::operator""_n < Names > ().get()...};
    PyObject* key = nullptr;
    PyObject* value = nullptr;
    for (Py_ssize_t position = 0; PyDict_Next(dict.get(), &position, &key, &value);)
      for (std::size_t i = 0; i < names.size(); ++i)
        if (key == names[i] || (PyUnicode_Check(key) && is_same_text(key, names[i]))) {
          values_[i] = value;
          break;
        }
  }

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
};

}  // namespace vostrahel
