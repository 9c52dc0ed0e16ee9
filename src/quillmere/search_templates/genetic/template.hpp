// The template as callers see it: immutable settings with a random state that goes on from batch to
// batch, a view of the default settings, and the module itself, which can be called like either.
#pragma once

#include "genetic.hpp"

namespace genetic {

Object make_template_class();
Object make_default_template_class();
Object make_callable_module_class();

extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> with_config;
extern Function<Object(Ref)> default_search;

}  // namespace genetic
