// Sums over the outbox and the attempts that more than one report gives.
#pragma once

#include "sql.hpp"

namespace belvassor {

enum class HealthEvents { counted, left_out };  // those that tell of the uploader itself

struct OutboxFigures {
  Object rows;
  Object bytes;
  Object oldest;  // as it was observed; None when there is none
  Object quarantined;
};

OutboxFigures read_outbox_figures(const Sql& sql, HealthEvents health_events);
Object last_attempted_sequence(const Sql& sql);  // of any lane, or None
Object count_attempts(const Sql& sql);           // state → number, in the order of the states

// The lanes that have been compacted: wallet_address, instance_id, and confirmed_sequence, which
// goes no further than to the first rejection that is not trusted. Then, as they are stored,
// historical_compacted_sequence and trust_blocked_at_sequence.
Object read_confirmed_lanes(const Sql& sql);

}  // namespace belvassor
