// The thread that calls the runners, again and again, until every family is complete.
#pragma once

#include "host/host.hpp"

namespace doskavel {

using namespace host;

Object make_worker_class();

}  // namespace doskavel
