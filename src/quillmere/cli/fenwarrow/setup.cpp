// Setting the contributor up: settings, registration, and the local service.

#include "fenwarrow.hpp"

namespace fenwarrow {
namespace {

// Words the state by the verb that was run. Only an explicit False counts as missing, so a payload
// without `installed` is taken as installed. After "uninstall", False confirms the removal, and
// anything else says just that it was requested.
Object service_state(Ref verb, Ref payload) {
  const bool missing = entry(payload, "installed"_n).is(Py_False);
  if (is_text(verb, "install")) return missing ? "not installed"_n : "installed"_n;
  if (is_text(verb, "uninstall")) return missing ? "uninstalled"_n : "uninstall requested"_n;
  // Installation is tested before activity, so a service that is not installed is never called
  // inactive.
  if (is_text(verb, "status")) {
    if (missing) return "not installed"_n;
    return entry(payload, "active"_n).truth() ? "active"_n : "inactive"_n;
  }
  if (is_text(verb, "start")) return "started"_n;
  if (is_text(verb, "stop")) return shown(payload, "action"_n, "stopped"_n);
  // For other verbs the payload's state is shown, or the verb itself when there is none.
  return shown(payload, "state"_n, verb);
}

}  // namespace

Function<Object(Ref)> render_init{"_render_init(payload)", [](Ref payload) {
  const bool created = entry(payload, "settings_created"_n).truth();
  return to_object(Lines{text("Settings: ", created ? "created " : "updated ",
                              shown(payload, "settings_path"_n, "unknown"_n)),
                         text("Configured data dir: ", shown(payload, "data_dir"_n, "unknown"_n))});
}};

Function<Object(Ref)> render_register{"_render_register(payload)", [](Ref payload) {
  return make_list("Registration: complete"_n,
                   text("Address: ", shown(payload, "address"_n, "unknown"_n)));
}};

Function<Object(Ref, Ref)> render_local{"_render_local(command, payload)",
                                        [](Ref command, Ref payload) {
  // A bare "local" command is treated as a status query.
  const Object verb = command.size() > 1 ? command.item(1) : Object{"status"_n};
  Lines lines{text("Local service: ", service_state(verb, payload))};
  const Object platform = entry(payload, "platform"_n);
  if (platform.truth()) lines.push_back(text("Platform: ", platform));
  return to_object(lines);
}};

}  // namespace fenwarrow
