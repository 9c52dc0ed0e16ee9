// The latest events, one a line. Of what an event carries, only listed details are shown.

#include "fenwarrow.hpp"

namespace fenwarrow {
namespace {

Object event_line(Ref event) {
  // Tries event, then event_type, then the fixed word; only None moves on to the next.
  const Object name = shown(event, "event"_n, shown(event, "event_type"_n, "event"_n));
  // Upper case lets "warn" match the marked severities, which are stored in capitals. Other
  // severities are not shown.
  const Object severity = shown(event, "severity"_n).call("upper"_n);

  Lines parts{marked_severities.get().contains(severity) ? text("- ", severity, " ", name)
                                                         : text("- ", name)};
  // Sorting a separate list of the keys gives details a fixed order and leaves the event as it
  // was.
  const Object keys = to_list(event);
  checked(PyList_Sort(keys.get()));
  for (const Object& key : iterate(keys))
    if (event_details.get().contains(key))
      parts.push_back(text({as_text(key), "=", shown(event, key)}));
  return joined(" "_n, parts);
}

}  // namespace

Function<Object(Ref)> events_from_payload{"_events_from_payload(payload)", [](Ref payload) {
  // Items that are not dicts are dropped here, so event_line can look up entries freely.
  Object events = make_list();
  const Object given = entry(as_mapping(payload), "events"_n);
  if (PyList_Check(given.get()))
    for (const Object& event : iterate(given))
      if (PyDict_Check(event.get())) append(events, event);
  return events;
}};

Function<Object(Ref)> render_events{"_render_events(events)", [](Ref events) {
  Lines lines;
  for (const Object& event : iterate(events)) lines.push_back(event_line(event));
  // The heading goes in last, so that no events means no lines at all.
  if (!lines.empty()) lines.insert(lines.begin(), "Events:"_n);
  return to_object(lines);
}};

}  // namespace fenwarrow
