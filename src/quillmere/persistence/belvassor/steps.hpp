// Steps that may fail, but not by what the program itself raises in their midst.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

// What a step returns, or nothing when it fails: by an error of the `expected` class, or by any
// ordinary one. If a signal has come meanwhile, that other one may be its handler's, and leaves.
template <class Step>
auto attempt_step(Ref expected, Step step) {
  std::optional<decltype(step())> result;
  tolerate([&] { result = attempt({expected.get()}, step); }, [](Ref) {});
  return result;
}

}  // namespace belvassor
