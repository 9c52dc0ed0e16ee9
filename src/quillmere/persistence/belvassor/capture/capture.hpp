// Capture: events from any number of threads are admitted or refused at once, committed in groups
// by one writer thread for each data directory, stored once, and numbered without gaps. Every
// producer gets the outcome of its own events.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

void bind_capture(Module& module);

// Stores prepared events through the cursor of an open transaction.
extern Function<Object(Ref, Ref, Ref)> persist_prepared_events;

// Refuses what is no Store.
extern Function<void(Ref)> require_repository;

}  // namespace belvassor
