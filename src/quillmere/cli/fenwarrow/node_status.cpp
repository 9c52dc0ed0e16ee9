// How the contributor's local worker is doing, one fact a line.

#include "fenwarrow.hpp"

#include <cmath>

namespace fenwarrow {
namespace {

// float(value); nothing when it is no number. Too large a number is an error.
std::optional<double> number(Ref value) {
  return attempt({PyExc_TypeError, PyExc_ValueError}, [value] { return to_double(value); });
}

// Turns each item into text first, since the results are joined into one line.
Lines shown_items(Ref list) {
  Lines items;
  for (const Object& item : iterate(list)) items.push_back(shown(item));
  return items;
}

// Whether the worker runs outweighs the command: after ("stop",) a live worker is "stopping", and
// a dead one is "not running" whatever was asked. The comparison is with the whole tuple, not its
// first word.
const char* worker_word(Ref command, bool running) {
  if (!running) return "not running";
  if (command.equals(make_tuple("start"_n))) return "started";
  return command.equals(make_tuple("stop"_n)) ? "stopping" : "running";
}

// A value that is no list reads as no errors; several errors share one line, separated by
// semicolons.
Object recent_errors_line(Ref errors) {
  if (!PyList_Check(errors.get()) || errors.size() == 0) return "Recent errors: none"_n;
  return text("Recent errors: ", joined("; "_n, shown_items(errors)));
}

}  // namespace

Function<Object(Ref, Ref)> render_status{"_render_status(command, payload)",
                                         [](Ref command, Ref payload) {
  const bool running = entry(payload, "running"_n).truth();
  const Object worker = mapping_entry(payload, "algorithm_state"_n);
  Lines lines{
      text({"Worker: ", worker_word(command, running), pid_suffix(entry(payload, "pid"_n))})};
  if (entry(payload, "library_version"_n).truth())
    lines.push_back(text("Library: quillmere ", shown(payload, "library_version"_n)));

  // The payload's own algorithm goes before the one in the worker's state. With neither, the line
  // is left out.
  Object algorithm = entry(payload, "algorithm"_n);
  if (!algorithm.truth()) algorithm = entry(worker, "algorithm"_n);
  if (algorithm.truth()) lines.push_back(text("Algorithm: ", algorithm));

  // The state comes from algorithm_state and falls back on the running flag; the heartbeat comes
  // from process_health. Either may be missing without affecting the other.
  const Object health = mapping_entry(payload, "process_health"_n);
  lines.push_back(
      text({"Process: ", shown(worker, "state"_n, running ? "running"_n : "not running"_n),
            heartbeat_suffix(entry(health, "heartbeat_age_seconds"_n))}));
  // Always gives a line: without progress data the empty mapping yields "Download: unknown".
  lines.push_back(download_line(mapping_entry(payload, "data_download_progress"_n)));
  lines.push_back(text({"Signals: ", shown(payload, "signals_found"_n, "0"_n), " found, ",
                        shown(payload, "signals_submitted"_n, "0"_n), " submitted"}));
  // The summary is None when there is nothing to report, and then no line is added.
  const Object earnings = earnings_summary_line(mapping_entry(payload, "earnings"_n));
  if (earnings.truth()) lines.push_back(earnings);
  lines.push_back(recent_errors_line(entry(payload, "recent_errors"_n)));

  const Object rotation = feature_rotation_line(
      {mapping_entry(payload, "rotation_status"_n), mapping_entry(payload, "rotation_settings"_n)});
  if (rotation.truth()) lines.push_back(rotation);
  return to_object(lines);
}};

// Suffixes carry their own leading space, so the caller appends them without a test. Only None is
// left out; a pid of 0 would show as " pid=0".
Function<Object(Ref)> pid_suffix{"_pid_suffix(pid)", [](Ref pid) -> Object {
  return pid.is_none() ? Object{""_n} : text(" pid=", pid);
}};

// An age that cannot be read as a number, None included, adds nothing; 12 gives "
// heartbeat_age=12.0s".
Function<Object(Ref)> heartbeat_suffix{"_heartbeat_suffix(value)", [](Ref value) -> Object {
  const auto age = number(value);
  return age ? text(" heartbeat_age=", rounded(*age), "s") : Object{""_n};
}};

// A full line reads like "Download: fetching 42% (420/1000 bytes)"; parts that are not known drop
// out with their space.
Function<Object(Ref)> download_line{"_download_line(progress)", [](Ref progress) {
  Lines parts{text("Download: ", shown(progress, "phase"_n, "unknown"_n))};
  const Object percent = format_percent(entry(progress, "percent"_n));
  if (percent.truth()) parts.push_back(percent);
  const Object completed = entry(progress, "completed_bytes"_n);
  const Object total = entry(progress, "total_bytes"_n);
  // Needs both numbers, but tests for None rather than truth, so that a download at its start
  // still shows "(0/1000 bytes)".
  if (!completed.is_none() && !total.is_none())
    parts.push_back(text({"(", shown(completed), "/", shown(total), " bytes)"}));
  return joined(" "_n, parts);
}};

Function<Object(Ref)> format_percent{"_format_percent(value)", [](Ref value) -> Object {
  if (value.is_none()) return ""_n;
  const auto percent = number(value);
  // Text that is no number is shown as it stands, without a percent sign.
  if (!percent) return text_of(value);
  // Whole values lose the decimal: 42.0 gives "42%", 42.5 gives "42.5%". The finite test is needed
  // because infinity equals its own truncation and PyLong_FromDouble would raise on it.
  const bool whole = std::isfinite(*percent) && *percent == std::trunc(*percent);
  return text(whole ? Object::take(PyLong_FromDouble(*percent)) : rounded(*percent), "%");
}};

Function<Object(Ref, Ref)> feature_rotation_line{"_feature_rotation_line(status, settings)",
                                                 [](Ref status, Ref settings) -> Object {
  // With both mappings empty there is no line. If either has content, the main parts all appear,
  // with fixed words for what is missing.
  if (!status.truth() && !settings.truth()) return ""_n;
  Lines parts;
  const auto add = [&](const char* label, Ref value, const char* unit = "") {
    parts.push_back(text(label, value, unit));
  };
  // For optional parts: None leaves out the label too, where add alone would show it with a
  // fallback.
  const auto add_if_given = [&](const char* label, Ref mapping, Ref key) {
    if (!entry(mapping, key).is_none()) add(label, shown(mapping, key));
  };

  // A list of universes is joined by commas; any other value is shown as one text.
  const Object universes = entry(settings, "named_universes"_n);
  const Object due = entry(status, "next_rotation_due"_n);
  add("Feature rotation: ", shown(status, "state"_n, "unknown"_n));
  add("budget=", shown(settings, "feature_budget_gb"_n, "default"_n), "GB");
  add("market=", shown(settings, "market"_n, "unknown"_n));
  add("universes=", PyList_Check(universes.get())
                        ? joined(","_n, shown_items(universes))
                        : shown(settings, "named_universes"_n, "unknown"_n));
  add("algorithm=", shown(settings, "algorithm"_n, "unknown"_n));
  add_if_given("family=", settings, "family"_n);
  add_if_given("subfamily=", settings, "subfamily"_n);
  add("frequency=", shown(settings, "rotation_frequency"_n, "unknown"_n));
  add("seed=", shown(settings, "rotation_seed"_n, "unknown"_n));
  add_if_given("selected=", status, "selected_feature_count"_n);
  // Shown by truth, so 1 also reads "true"; None leaves the part out, which keeps "not known"
  // apart from "false".
  if (!due.is_none()) add("due=", due.truth() ? "true"_n : "false"_n);
  return joined("; "_n, parts);
}};

}  // namespace fenwarrow
