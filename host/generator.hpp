// Generators: lazy, closable, visible to the garbage collector.
#pragma once

#include "collector.hpp"
#include "error.hpp"

#include <memory>

namespace host {

// The state of one generator between two items. Its members hold everything that lives on; the
// destructor does what a `finally` block would.
class Steps {
 public:
  virtual ~Steps() = default;
  // The next item, or null when there is none. `sent` is None unless the caller sent a value.
  virtual Object next(Ref sent) = 0;

  // Shows every held reference, so that cycles through a generator are found.
  virtual void visit(Visit show, void* context) const = 0;
};

// Nothing of `steps` runs before the first item is asked for. An error, `throw` and `close` end
// the generator; `name`, which must last as long, is what it shows as its name.
Object make_generator(const char* name, std::unique_ptr<Steps> steps,
                      Place place = Place::current());

}  // namespace host
