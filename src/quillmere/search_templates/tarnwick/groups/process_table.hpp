// What the system's process table tells: which process a pid stands for, and what the members
// of process groups are doing. It reads files laid out like /proc and changes nothing.
#pragma once

#include <optional>
#include <set>

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Record linux_process_identity;

extern Function<Object(Ref, Ref)> parse_stat;

// The identity of a pid below a root, or None when its file is not that process's line. Errors
// of reading the file pass.
extern Function<Object(Ref, Ref)> read_process_identity;

// What `ask` answers about a process, or nothing when that process is gone.
template <class Ask>
auto unless_gone(Ask ask) {
  return attempt({PyExc_FileNotFoundError, PyExc_ProcessLookupError}, ask);
}

struct GroupsSeen {
  std::set<long long> live;   // with a member that runs
  std::set<long long> ended;  // with a member that has ended

  void add(long long group, Ref member);  // by the member's identity
};

// Adds what one pass over all processes but `apart` shows of `groups`; without a root, over those
// of the system. False when a member could not be inspected or a deadline came in between: then the
// pass shows nothing of any group.
bool look_at_groups(GroupsSeen& seen, Ref proc_root, const std::set<long long>& groups,
                    const std::set<long long>& apart, std::optional<double> deadline);

}  // namespace tarnwick
