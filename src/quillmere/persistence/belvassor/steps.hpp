// Steps that may fail, but not by what the program itself raises in their midst.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

// What a step returns, or nothing when it fails: by an error of the `expected` class, or by any
// ordinary one. If a signal has come meanwhile, that other one may be its handler's, and leaves.
template <class Step>
auto attempt_step(Ref expected, Step step) -> std::optional<decltype(step())> {
  const Uninterrupted counted;
  const auto interrupts = interrupts_seen();
  std::optional<decltype(step())> result;
  try {
    interruptible([&] { result = step(); });
    return result;
  } catch (const Error&) {
    if (!PyErr_ExceptionMatches(expected.get()) &&
        (!PyErr_ExceptionMatches(PyExc_Exception) || interrupts_seen() != interrupts))
      throw;
    PyErr_Clear();
    return std::nullopt;
  }
}

}  // namespace belvassor
