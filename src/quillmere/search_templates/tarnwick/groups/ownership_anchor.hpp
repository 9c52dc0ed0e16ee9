// The ownership anchor: a small process in a worker's group that keeps the group's id from being
// given out again, and that never outlives the process that started it.
#pragma once

#include "descriptor.hpp"
#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// The programs that an anchor runs in a fresh interpreter: each binds its life to its parent's,
// writes one "1" to the ready pipe, and waits.
extern Constant<std::string_view> anchor_program;
extern Constant<std::string_view> darwin_anchor_program;

extern Function<Object()> select_anchor_program;

// What ties the anchor's life to its parent's here, for messages.
extern Function<Object()> anchor_platform_mechanism;

// Starts an anchor in a process group, or in a session of its own when that is None. The
// interpreter runs the program, unless an executable is given that takes its place.
Object spawn_anchor(const Descriptor& ready_end, Ref process_group, Ref executable = None);

// The same by the native program that is installed beside the module, where that can be.
Object spawn_quick_anchor(const Descriptor& ready_end, Ref process_group);

// What a started anchor has reported on the other end of its pipe within the readiness window.
enum class Readiness { ready, silent, failed };
Readiness await_readiness(const Descriptor& ready_end);

// The parent's handle of an anchor: (process, descriptor of its exit sentinel, name).
extern Global spawned_anchor;
Object make_anchor_class();

}  // namespace tarnwick
