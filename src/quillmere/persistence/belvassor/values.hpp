// The checks of values that are stored or received, as this module words their refusals, and the
// clock.
#pragma once

#include "digest.hpp"
#include "host/host.hpp"

namespace belvassor {

using namespace host;
using text_forms::sha256_hex;

// These refuse with a plain ValueError.
extern Function<Object(Ref)> normalized_wallet;
extern Function<Object(Ref, Ref)> bounded_utf8;
extern Function<Object(Ref, Ref)> bounded_ascii;
extern Function<Object(Ref, Ref)> lower_hash;
extern Function<Object(Ref, Ref)> positive_uint64;

// These let the error of the receipt checks pass.
extern Function<Object(Ref)> canonical_json_bytes;
extern Function<Object(Ref)> strict_json_object;
extern Function<Object(Ref, Ref)> canonical_utc;
extern Function<Object(Ref)> parse_utc;
extern Function<Object(Ref, Ref)> decode_b64url;

Object optional_utc(Ref value, Ref field);  // None stays None

extern Function<Object()> utc_now;  // with a fraction only when there is one

Object to_bytes(Ref value);  // a copy of what is like bytes; a TypeError for anything else
bool is_hash(Ref value);     // 64 lower-case hexadecimal digits

// An integer of exactly that type.
bool is_exact_integer(Ref value, long long at_least);
bool is_exact_integer(Ref value, long long at_least, long long at_most);

Object successor(Ref integer);  // integer + 1

void bind_values(Module& module);

}  // namespace belvassor
