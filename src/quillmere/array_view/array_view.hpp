// The numbers of a NumPy array where they lie, without a copy.
#pragma once

#include "host/object.hpp"

namespace array_view {

using namespace host;

class ArrayView {
 public:
  // Opens for exact arrays of a type that has a buffer form. Subclasses, masked arrays among them,
  // show other values than their memory holds.
  explicit ArrayView(Ref value);
  ~ArrayView();
  ArrayView(const ArrayView&) = delete;
  ArrayView& operator=(const ArrayView&) = delete;

  bool is_open() const { return open_; }
  // Shape, strides and format; only while it is open.
  const Py_buffer* operator->() const { return &view_; }

 private:
  Py_buffer view_;
  bool open_;
};

}  // namespace array_view
