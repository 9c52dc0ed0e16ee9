// The places of the items of a list, ordered by whatever the host can compare; of equals the
// earlier one comes first.
#pragma once

#include "genetic.hpp"

#include <vector>

namespace genetic {

std::vector<std::size_t> highest_first(Ref keys);
std::vector<std::size_t> lowest_first(Ref keys);

}  // namespace genetic
