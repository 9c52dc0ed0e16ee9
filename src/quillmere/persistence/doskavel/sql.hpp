// SQL on the cursors of the Store, inside a unit of work that it has opened.
#pragma once

#include "host/host.hpp"

namespace doskavel {

using namespace host;

// Runs a statement, written with "?" for each value; what it returns has the rows.
Object execute(Ref cursor, Ref dialect, std::string_view statement, Ref values);

}  // namespace doskavel
