// The two groups of rules that finalization applies to the threshold-gate record.
#pragma once

#include "calderun.hpp"

namespace calderun {

struct GateVerdict {  // neither for a gate that was skipped or blocked
  bool passes = false;
  bool rejects = false;
  bool is_exact = false;  // carries metric, comparison and numbers of its own
};

// Refuses a verdict that its evidence does not back.
GateVerdict validate_gate(Ref gate);

// Refuses a threshold rejection that gate, detail and classification do not all prove.
void validate_expected_rejection(Ref gate, const GateVerdict& verdict, Ref classification_source,
                                 Ref failure_reason, Ref failure_detail);

}  // namespace calderun
