// What the views of the command output share. A view makes the lines of one command's result, which
// it reads as plain data: a value that is missing or of the wrong kind shows a fixed word, or
// leaves its line out.
#pragma once

#include "host/host.hpp"

namespace fenwarrow {

using namespace host;

using Lines = std::vector<Object>;

// values.cpp
extern Function<Object(Ref)> normalize;
extern Function<Object(Ref)> as_mapping;
extern Function<Object(Ref, Ref)> text_of;

// earnings.cpp
extern Function<Object(Ref)> age_text;
extern Function<std::optional<Object>(Ref)> owed_text;
extern Function<Object(Ref)> earnings_summary_line;
extern Function<Object(Ref)> render_earnings;
extern Function<Object(Ref)> render_earnings_record;

// node_status.cpp
extern Function<Object(Ref, Ref)> render_status;
extern Function<Object(Ref)> pid_suffix;
extern Function<Object(Ref)> heartbeat_suffix;
extern Function<Object(Ref)> download_line;
extern Function<Object(Ref)> format_percent;
extern Function<Object(Ref, Ref)> feature_rotation_line;

// setup.cpp
extern Function<Object(Ref)> render_init;
extern Function<Object(Ref)> render_register;
extern Function<Object(Ref, Ref)> render_local;

// callbacks.cpp
extern Function<Object(Ref, Ref)> render_callback_registration;
extern Function<Object(Ref)> render_callback_list;
extern Function<Object(Ref)> render_callback_event;
extern Function<Object(Ref)> render_callback_remove;

// events.cpp
inline const Global event_details{"_EVENT_DETAIL_ALLOWLIST"};
inline const Global marked_severities{"_EVENT_MARKED_SEVERITIES"};
extern Function<Object(Ref)> events_from_payload;
extern Function<Object(Ref)> render_events;

// mapping.get(key)
inline Object entry(Ref mapping, Ref key) { return mapping.item_or(key, None); }

inline Object mapping_entry(Ref mapping, Ref key) { return as_mapping(entry(mapping, key)); }

// A value or an entry as it is shown within a line; only None takes the fallback.
inline Object shown(Ref value) { return as_text(text_of(value)); }
inline Object shown(Ref mapping, Ref key) { return shown(entry(mapping, key)); }
inline Object shown(Ref mapping, Ref key, Ref fallback) {
  return as_text(text_of(entry(mapping, key), fallback));
}

// With one decimal.
inline Object rounded(double number) {
  return Object::take(PyObject_Format(to_object(number).get(), ".1f"_n.get()));
}

}  // namespace fenwarrow
