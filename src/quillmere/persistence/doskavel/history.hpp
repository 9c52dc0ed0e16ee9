// The retained history, a family at a time. A loader is called with the last key that was handled,
// or None, and the largest number of records wanted; it returns those that follow.
#pragma once

#include "host/host.hpp"

namespace doskavel {

using namespace host;

extern Function<Object(Ref)> simulation_loader;
extern Function<Object(Ref, Ref)> evaluation_loader;  // of "signal" or "strategy" evaluations

Object make_source_key_class();  // of the records' sort keys

// --- what the loaders have in common ------------------------------------------------------

// A name of the package's capture sources, which are looked up at each load.
Object capture_source(const char* name);

// The rows of a selection that follow `after` in the order of `key`.
Object read_page(Ref cursor, Ref dialect, std::string_view selection, const char* key, Ref after,
                 Ref limit);

// Who did the work, as a row has it and as the capture sources want it.
struct SourceColumns {
  Object wallet_address;
  Object instance_key;
  Object library_version;
};
Object source_context(Ref make, const SourceColumns& source);

// A record under one id. Its row stays as it is when it is captured.
Object history_record(Ref id, Ref occurred_at_utc, Ref prepared_events);

}  // namespace doskavel
