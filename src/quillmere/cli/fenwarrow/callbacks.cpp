// Callbacks: the receivers to which the contributor's node hands its events.

#include "fenwarrow.hpp"

namespace fenwarrow {
namespace {

// The test is identity with False: a missing entry, None or 0 still reads as enabled.
const char* state_word(Ref callback) {
  return entry(callback, "enabled"_n).is(Py_False) ? "disabled" : "enabled";
}

// The payload's type wins when it is truthy, then the third command word, then a fixed word. With
// no type, ("callbacks", "register", "file") gives "file".
Object registered_kind(Ref command, Ref payload) {
  if (const Object kind = entry(payload, "type"_n); kind.truth()) return kind;
  return command.size() > 2 ? command.item(2) : Object{"callback"_n};
}

}  // namespace

Function<Object(Ref, Ref)> render_callback_registration{
    "_render_callback_registration(command, payload)", [](Ref command, Ref payload) {
  const Object kind = registered_kind(command, payload);
  Lines lines{text({"Callback: ", kind, " ", shown(payload, "callback_id"_n, "unknown"_n), " ",
                    state_word(payload)})};
  const Object path = entry(payload, "path"_n);
  const Object interval = entry(payload, "interval_seconds"_n);
  // At most one extra line follows, chosen by kind. A file callback without a path, or a scheduled
  // one with an interval of 0, keeps just the first line.
  if (is_text(kind, "file") && path.truth())
    lines.push_back(text("Path: ", path));
  else if (is_text(kind, "scheduled_improvement") && interval.truth())
    lines.push_back(text("Interval: ", shown(interval), " seconds"));
  return to_object(lines);
}};

Function<Object(Ref)> render_callback_list{"_render_callback_list(payload)", [](Ref payload) {
  const Object callbacks = entry(payload, "callbacks"_n);
  // A missing or non-list entry reads the same as an empty list.
  if (!PyList_Check(callbacks.get()) || callbacks.size() == 0)
    return make_list("Callbacks: none"_n);
  // The count is the full length of the list; items that are not dicts are counted but get no
  // line.
  Lines lines{text("Callbacks: ", callbacks.size(), " registered")};
  for (const Object& callback : iterate(callbacks))
    if (PyDict_Check(callback.get()))
      lines.push_back(text({"- ", shown(callback, "callback_id"_n, "unknown"_n), ": ",
                            shown(callback, "type"_n, "unknown"_n), " ", state_word(callback)}));
  return to_object(lines);
}};

Function<Object(Ref)> render_callback_event{"_render_callback_event(payload)", [](Ref payload) {
  return to_object(
      Lines{text("Event: ", shown(payload, "event_type"_n, "unknown"_n)),
            text("Severity: ", shown(payload, "severity"_n, "unknown"_n)),
            text("Callbacks dispatched: ", shown(payload, "callbacks_dispatched"_n, "0"_n))});
}};

Function<Object(Ref)> render_callback_remove{"_render_callback_remove(payload)", [](Ref payload) {
  // Truthiness decides, so a payload without this entry reads as not found.
  const bool removed = entry(payload, "removed"_n).truth();
  return make_list(text("Callback: ", removed ? "removed " : "not found ",
                        shown(payload, "callback_id"_n, "unknown"_n)));
}};

}  // namespace fenwarrow
