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

// How far a lane is confirmed: no further than to its first rejection that is not trusted. For a
// statement over `watermarks` and, joined to them, `blocks`.
inline constexpr char confirmed_sequence[] =
    "CASE WHEN watermarks.confirmed_sequence >= blocks.earliest_quarantined_sequence "
    "THEN blocks.earliest_quarantined_sequence - 1 ELSE watermarks.confirmed_sequence END";
inline constexpr char watermarks_with_blocks[] =
    " FROM contributor_compaction_watermarks AS watermarks "
    "LEFT JOIN contributor_rejection_trust_blocks AS blocks "
    "ON blocks.wallet_address = watermarks.wallet_address "
    "AND blocks.instance_id = watermarks.instance_id";

}  // namespace belvassor
