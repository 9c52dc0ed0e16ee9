/*
 * Takes a read-only strided buffer, with its format, from an exact NumPy array and releases it on
 * destruction while attached() holds; otherwise the view stays closed with no buffer error
 * pending.
 */
#include "array_view.hpp"

#include <cstring>

namespace array_view {
namespace {

bool is_exact_array(Ref value) {
  const PyTypeObject* const type = value.type();
  return !(type->tp_flags & Py_TPFLAGS_HEAPTYPE) &&
         std::strcmp(type->tp_name, "numpy.ndarray") == 0;
}

}  // namespace

ArrayView::ArrayView(Ref value) : open_(is_exact_array(value)) {
  if (!open_) return;
  open_ = PyObject_GetBuffer(value.get(), &view_, PyBUF_STRIDED_RO | PyBUF_FORMAT) == 0;
  if (!open_) PyErr_Clear();
}

ArrayView::~ArrayView() {
  if (open_ && attached()) PyBuffer_Release(&view_);
}

}  // namespace array_view
