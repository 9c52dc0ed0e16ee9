// What the templates that evaluate their graphs themselves have in common.
#pragma once

#include "host/host.hpp"

namespace search_run {

using namespace host;

bool is_set(Ref stop_event);  // which may be None

// The number of jobs that the search context asks for, at least one.
Object requested_jobs(Ref context);

// Tells, once for each search context, that a batch gets fewer workers than that. The scope says
// whose batch it is.
void log_worker_count(Ref resolution, Ref context, const char* scope);

// The class of a template whose settings are fixed once it is made: a slot for each, and at last
// "_frozen", which closes it. Its constructor fills them by `store`.
ClassBody template_class(const char* name, std::initializer_list<const char*> settings);

// Past the guard below.
template <class T>
void store(Ref self, Ref slot, const T& value) {
  checked(PyObject_GenericSetAttr(self.get(), slot.get(), to_object(value).get()));
}

// What `__setattr__` of such a template does; `kind` is its name in the refusal.
void set_unless_frozen(Ref self, Ref name, Ref value, const char* kind);

}  // namespace search_run
