// The parent's record of all attempts that workers make at the candidates of one batch. A worker
// that is about to start a backtest asks, and waits until its attempt is on the tracker; so no
// backtest runs unrecorded, and candidates that fail earlier leave no trace there.
#pragma once

#include "genetic.hpp"

namespace genetic {

Object make_attempt_ledger_class();

}  // namespace genetic
