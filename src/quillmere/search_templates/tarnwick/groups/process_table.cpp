/*
 * Reads stat files laid out like those in /proc and sorts the process groups of interest into
 * those with a live member and those with an ended one. look_at_groups lists the numeric entries,
 * drops those of other groups early where the kernel can be asked, and has read_process_identity
 * open the rest. parse_stat checks the line and yields a record or None, and GroupsSeen::add files
 * it by state. A process that vanishes on the way is skipped, but one that cannot be understood
 * spoils the whole pass.
 */
#include "groups/process_table.hpp"

#include <charconv>

#include "outside.hpp"

namespace tarnwick {

Record linux_process_identity{
    "_LinuxProcProcessIdentity("
    "state: str, process_group_id: int, session_id: int, start_time_ticks: int)",
    {.frozen = true}};

namespace {

// The views point into text and are valid only as long as it is.
std::vector<std::string_view> words(std::string_view text) {
  constexpr std::string_view blanks = " \t\n\v\f\r";
  std::vector<std::string_view> found;
  std::size_t start = 0;
  while ((start = text.find_first_not_of(blanks, start)) != text.npos) {
    const std::size_t end = std::min(text.find_first_of(blanks, start), text.size());
    found.push_back(text.substr(start, end - start));
    start = end;
  }
  return found;
}

long long number(std::string_view text) { return to_integer(to_int(to_object(text))); }

Object identity_in(std::string_view line, Ref expected_pid) {
  // The command name between the parentheses may itself hold blanks and parentheses.
  const std::size_t opening = line.find('(');
  // Searching from the right takes the last parenthesis: in "42 (a) b) S 1 7" the name is "a) b"
  // and the fields begin with S.
  const std::size_t closing = line.rfind(')');
  if (opening == line.npos || closing == line.npos || closing < opening) return None;
  if (!to_object(number(line.substr(0, opening))).equals(expected_pid)) return None;

  // The state is the third field of the line, so index n here is field n + 3: group 5, session 6,
  // start time 22, which is why 20 words are needed.
  const std::vector<std::string_view> fields = words(line.substr(closing + 1));
  if (fields.size() < 20) return None;
  const Object state = to_object(fields[0]);
  if (!bound("_LINUX_PROC_PROCESS_STATES"_n).contains(state)) return None;
  const long long group = number(fields[2]);
  const long long session = number(fields[3]);
  const long long start_time = number(fields[19]);
  if (group < 0 || session < 0 || start_time < 0) return None;
  return linux_process_identity(state, group, session, start_time);
}

// The pid that a name stands for, if it is one.
std::optional<long long> pid_from(std::string_view name) {
  long long pid = 0;
  const auto [end, error] = std::from_chars(name.begin(), name.end(), pid);
  // An empty name fails in from_chars, so front is reached only with text. "12a" stops early and
  // "-5" parses, hence the two further tests.
  if (error != std::errc{} || end != name.end() || name.front() == '-') return std::nullopt;
  return pid;
}

}  // namespace

Function<Object(Ref, Ref)> parse_stat{"_parse_linux_proc_stat_process_group(stat, *, expected_pid)",
                                      [](Ref stat, Ref expected_pid) {
  return if_readable([&] { return identity_in(utf8(stat), expected_pid); }).value_or(None);
}};

Function<Object(Ref, Ref)> read_process_identity{
    "_read_linux_proc_process_identity(pid, *, proc_root='/proc')", [](Ref pid, Ref proc_root) {
  const Object number = to_int(pid);
  const Object path =
      bound("os"_n).attr("path"_n).call("join"_n, proc_root, to_text(number), "stat");
  const Entered opened{evaluate("open")(path, "encoding"_k = "utf-8")};
  const Ref file = opened.value();
  // The kernel cuts a long command name anywhere, also inside a character.
  if (const Object configure = file.find_attr("reconfigure"_n)) configure("errors"_k = "replace");
  return parse_stat(file.call("read"_n), number);
}};

// A group can land in both sets, so only its absence from live says that no running member was
// seen.
void GroupsSeen::add(long long group, Ref member) {
  const bool has_ended = bound("_LINUX_PROC_TERMINAL_STATES"_n).contains(member.attr("state"_n));
  (has_ended ? ended : live).insert(group);
}

bool look_at_groups(GroupsSeen& seen, Ref given_root, const std::set<long long>& groups,
                    const std::set<long long>& apart, std::optional<double> deadline) {
  const Ref proc_root = given_root ? given_root : "/proc"_n;
  const auto identity_of = [&](long long pid) {
    return given_root ? read_process_identity(to_object(pid), given_root)
                      : read_process_identity(to_object(pid));
  };
  const auto look = [&] {
    const Object os = bound("os"_n);
    // Only the kernel's own table can be asked for a group without opening a file.
    const bool ask_kernel =
        os.call("fspath"_n, proc_root).equals("/proc"_n) && os.find_attr("getpgid"_n);
    const Entered listing{os.call("scandir"_n, proc_root)};
    for (const Object& entry : iterate(listing.value())) {
      const Object name = entry.attr("name"_n);
      const std::optional<long long> pid = pid_from(utf8(name));
      if (!pid || apart.contains(*pid)) continue;
      // By now seen may hold part of the pass, so a caller has to discard it on false.
      if (deadline && monotonic() >= *deadline) return false;
      std::optional<long long> group;
      if (ask_kernel) {
        // With groups {700}, a pid whose getpgid answers 650 is dropped here, before its stat file
        // is opened.
        group = unless_gone([&] { return to_integer(os.call("getpgid"_n, *pid)); });
        if (!group || !groups.contains(*group)) continue;
      }
      const auto identity = unless_gone([&] { return identity_of(*pid); });
      if (!identity) continue;
      // This process might be a running member of a wanted group, so the pass proves nothing.
      if (identity->is_none()) return false;
      // The files below a given root have the last word.
      if (given_root || !group) group = to_integer(identity->attr("process_group_id"_n));
      if (groups.contains(*group)) seen.add(*group, *identity);
    }
    return true;
  };
  return attempt({PyExc_OSError, PyExc_ValueError, PyExc_OverflowError}, look).value_or(false);
}

}  // namespace tarnwick
