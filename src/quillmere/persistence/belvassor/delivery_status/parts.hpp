// What the files of this room have for each other.
#pragma once

#include "delivery_status/delivery_status.hpp"

#include <cstdint>

namespace belvassor {

// status_items.cpp: whether an item has the form of its kind, and speaks of this instance.
extern Function<bool(Ref, Ref)> valid_nonterminal_status_item;
extern Function<bool(Ref, Ref)> valid_accepted_status_item;
extern Function<bool(Ref, Ref)> valid_rejected_status_item;
void bind_status_items(Module& module);

// classification.cpp
extern Method<Object(Ref, Ref, Ref, Ref)> classify_response;
void bind_classification(Module& module);

// range_work.cpp
std::uint64_t to_sequence(Ref value);
extern const Record status_resolution;
extern Method<void(Ref, Ref, Ref)> ensure_root;
extern Method<Object(Ref, Ref, Ref)> first_pending;
extern Method<void(Ref, Ref, Ref, Ref, Ref, Ref)> split_range;
extern Method<void(Ref, Ref, Ref, Ref, Ref, Ref)> commit_range;
extern Method<Object(Ref, Ref, Ref)> resolution;

// quarantine.cpp
extern Method<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> quarantine_range;

// resolver.cpp
void bind_resolver(Module& module);

}  // namespace belvassor
