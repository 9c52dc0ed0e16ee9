// The result of a contributor's command as lines of plain text.

#include "fenwarrow.hpp"

using namespace fenwarrow;

namespace {

// A command's words, compared with those that a view is for.
struct Command {
  Object words;

  // The size test comes first and stops the fold from reading past the last word. The fold runs
  // left to right, which keeps index in step with the expected words. Further words are allowed.
  template <class... Word>
  bool begins_with(const Word*... expected) const {
    Py_ssize_t index = 0;
    return words.size() >= Py_ssize_t{sizeof...(expected)} &&
           (is_text(words.item(index++), expected) && ...);
  }
  template <class... Word>
  bool is(const Word*... expected) const {
    return words.size() == Py_ssize_t{sizeof...(expected)} && begins_with(expected...);
  }
};

Function render_fenwarrow{
    "render_fenwarrow(command, payload)\n"
    "Return the lines that show the result of a command.",
    [](Ref words, Ref payload) {
  // Views read dicts and lists, so records and model objects are turned into plain data before any
  // view is chosen.
  const Object result = normalize(payload);
  const Command command{to_tuple(words)};
  // A result that is no dict becomes an empty one here, and the views then show their fixed words.
  const Object mapping = as_mapping(result);

  if (command.is("init")) return render_init(mapping);
  // The exact match matters: begins_with would also take ("status", "events"), which has its own
  // branch below.
  if (command.is("status") || command.is("start") || command.is("stop"))
    return render_status(command.words, mapping);
  if (command.is("register")) return render_register(mapping);
  // A third word may name the callback's kind, which registered_kind reads, so only the start is
  // compared.
  if (command.begins_with("callbacks", "register"))
    return render_callback_registration(command.words, mapping);
  if (command.is("callbacks", "list")) return render_callback_list(mapping);
  if (command.is("callbacks", "emit")) return render_callback_event(mapping);
  if (command.is("callbacks", "remove")) return render_callback_remove(mapping);
  // The second word is the service verb and may be absent; render_local then assumes "status".
  if (command.begins_with("local")) return render_local(command.words, mapping);
  if (command.is("earnings")) return render_earnings(mapping);
  // Gets the result itself, because events_from_payload does its own conversion to a dict.
  if (command.is("status", "events")) return render_events(events_from_payload(result));
  raise(PyExc_ValueError, "unsupported human output command: ",
        Object::take(PyUnicode_Join(" "_n.get(), command.words.get())));
}};

}  // namespace

HOST_MODULE(fenwarrow, "Plain-text output of the contributor's commands.") {
  // normalize looks these two names up through bound(), so the imported names must match the ones
  // used there.
  module.imports_from("dataclasses", "asdict");
  module.imports_from("dataclasses", "is_dataclass");
  // event_line reads both sets when it runs, so they must be set at load. A detail whose key is
  // not in the first set is left out of the output.
  event_details.set(make_frozen_set("algorithm", "callbacks_dispatched", "error", "payment_usdc",
                                    "pid", "signals_found", "signals_submitted", "state"));
  marked_severities.set(make_frozen_set("WARN", "ERROR", "CRITICAL"));
  module.bind(render_fenwarrow, normalize, as_mapping, text_of);
  module.bind(render_earnings, render_earnings_record, earnings_summary_line, owed_text, age_text);
  module.bind(render_status, pid_suffix, heartbeat_suffix, download_line, format_percent,
              feature_rotation_line);
  module.bind(render_init, render_register, render_local);
  module.bind(render_callback_registration, render_callback_list, render_callback_event,
              render_callback_remove);
  module.bind(events_from_payload, render_events);
}
