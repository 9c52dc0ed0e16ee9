/*
 * Sorts the places 0 to n - 1 by their items with Python's stable "sorted". Reversing keeps equals
 * in order too: 5, 9, 5 ranked highest first gives 1, 0, 2.
 */
#include "ranking.hpp"

namespace genetic {

namespace {

std::vector<std::size_t> ranked(Ref keys, bool reverse) {
  return from_object<std::vector<std::size_t>>(
      import_from("builtins", "sorted")({Ref{&PyRange_Type}(keys.size()), "reverse"_k = reverse,
                                         "key"_k = keys.attr("__getitem__"_n)}));
}

}  // namespace

std::vector<std::size_t> highest_first(Ref keys) { return ranked(keys, true); }

std::vector<std::size_t> lowest_first(Ref keys) { return ranked(keys, false); }

}  // namespace genetic
