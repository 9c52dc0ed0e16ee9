// How statements run on whatever cursor the Store hands out.
#pragma once

#include "host/host.hpp"

namespace database {

using namespace host;

// Runs a statement with its values, a tuple. What it returns has the rows: some cursors answer with
// a result, others with None and keep the rows themselves.
Object execute(Ref cursor, Ref statement, Ref values);

}  // namespace database
