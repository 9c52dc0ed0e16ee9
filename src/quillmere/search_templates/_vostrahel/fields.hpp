// Dictionaries of which the rules read and set a few items.
#pragma once

#include "host/convert.hpp"

#include <algorithm>
#include <array>
#include <string_view>

namespace vostrahel {

// A dictionary, as functions of the module hand it to each other. Its items under these names are
// found in one pass instead of a search for each; the pass is repeated once the dictionary has
// changed. A copy is only made when it is to differ from the original, or when a caller or a
// replaced function gets to see it.
template <host::Literal... Names>
class Fields {
 public:
  explicit Fields(host::Ref dict) : dict_(dict) {}

  operator host::Object() const {
    if (is_copy_due_) make_copy();
    return dict_;
  }
  bool is_dict() const { return PyDict_Check(dict_.get()); }

  // From now on this is a plain dictionary of its own with the same items.
  void copy() {
    is_copy_due_ = true;
    if (!PyDict_CheckExact(dict_.get())) make_copy();
  }

  // An item, held until the next one is asked for. Name it as an Object where other code may run.
  template <host::Literal Name>
  host::Ref get(host::Ref fallback = host::None) const {
    constexpr std::size_t place = place_of(Name.text);
    static_assert(place < sizeof...(Names), "no such field");
    if (PyDict_CheckExact(dict_.get())) {
      if (version_ != host::version_of(dict_)) find_items();
      const host::Ref item = items_[place];
      if (has_plain_keys_) return item ? item : fallback;
    }
    searched_ = dict_.item_or(host::interned<Name>(), fallback);
    return searched_;
  }
  template <host::Literal Name, class T>
  void set(const T& value) {
    if (is_copy_due_) make_copy();
    dict_.set_item(host::interned<Name>(), value);
  }

 private:
  static constexpr std::size_t place_of(std::string_view name) {
    std::size_t place = 0;
    (void)((name == Names.text || (++place, false)) || ...);
    return place;
  }

  void make_copy() const {
    const bool is_exact = PyDict_CheckExact(dict_.get());
    const bool is_known = is_exact && version_ == host::version_of(dict_);
    dict_ =
        is_exact ? host::Object::take(PyDict_Copy(dict_.get())) : host::Ref{&PyDict_Type}(dict_);
    if (is_known) version_ = host::version_of(dict_);
    is_copy_due_ = false;
  }

  void find_items() const {
    static std::array<PyObject*, sizeof...(Names)> names;
    if (names.back() == nullptr) names = {host::interned<Names>().get()...};
    version_ = host::version_of(dict_);
    items_ = {};
    has_plain_keys_ = true;
    PyObject* key = nullptr;
    PyObject* value = nullptr;
    for (Py_ssize_t position = 0; PyDict_Next(dict_.get(), &position, &key, &value);) {
      auto name = std::find(names.begin(), names.end(), key);
      if (name == names.end()) {
        has_plain_keys_ = has_plain_keys_ && PyUnicode_CheckExact(key);
        // Nearly all keys are interned: then the same text would be the same object.
        if (has_plain_keys_ && !PyUnicode_CHECK_INTERNED(key))
          name = std::find_if(names.begin(), names.end(),
                              [key](PyObject* one) { return PyUnicode_Compare(key, one) == 0; });
      }
      if (name != names.end()) items_[name - names.begin()] = value;
    }
  }

  mutable host::Object dict_;
  mutable bool is_copy_due_ = false;

  // What the last pass found, held by the dictionary. Where a key is of a caller's class, it may
  // equal a name, and only a search can tell.
  mutable std::uint64_t version_ = 0;
  mutable std::array<host::Ref, sizeof...(Names)> items_;
  mutable bool has_plain_keys_ = false;
  mutable host::Object searched_;
};

}  // namespace vostrahel
