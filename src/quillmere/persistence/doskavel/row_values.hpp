// How retained rows are read: columns by name or position, and JSON that may be decoded already.
#pragma once

#include "host/host.hpp"

namespace doskavel {

using namespace host;

extern Function<Object(Ref, Ref, std::optional<long long>)>
    row_get;                              // without a position, by name only
extern Function<Object(Ref)> json_value;  // a text that is no JSON stays as it is
extern Function<Object(Ref)> json_object;
extern Function<Object(Ref)> nullable_json_object;
extern Function<Object(Ref)> nullable_json_list;

}  // namespace doskavel
