// Proof that a group whose anchor has ended has no live member left.
#pragma once

#include <set>

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (owned group, deadline, whether the leader is known to have ended)
extern Function<bool(Ref, double, Ref)> reaped_anchor_proves_group_terminal;

// Those of the groups that are proved so by one look at the process table, on Linux.
std::set<long long> groups_without_live_member(const std::set<long long>& groups);

// What a group answers as a whole. It answers as long as a member is not collected.
enum class GroupProbe { answers, gone, refused };
GroupProbe probe_group(long long group);

}  // namespace tarnwick
