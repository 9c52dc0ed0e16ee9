#include "run/seen_graphs.hpp"

#include "breeding/breeding.hpp"
#include "repair/repair.hpp"

namespace genetic {

namespace {

// Of 64 bits, and the same for equal keys. The hash of a whole key would do, if the host did not
// give -1 the hash of -2, and an empty text that of 0: graphs may differ in nothing else.
std::uint64_t number_of(Ref key) {
  if (!PyTuple_CheckExact(key.get())) {
    const Py_hash_t hash = PyObject_Hash(key.get());
    if (hash == -1) throw Error{};
    const bool is_apart = is_text(key) || (hash == -2 && key.equals(to_object(-1)));
    return static_cast<std::uint64_t>(hash) ^ (std::uint64_t{is_apart} << 63);
  }
  const RecursionGuard guard;
  std::uint64_t number = key.size();
  for (const Object& item : iterate(key)) {
    number = (number ^ number_of(item)) * 0x9e3779b97f4a7c15;
    number ^= number >> 32;
  }
  return number;
}

Method has{"_SeenGraphs.__contains__(self, key)", [](Ref self, Ref key) {
  return checked(PySet_Contains(self.get(), to_object(number_of(key)).get())) != 0;
}};

Method add{"_SeenGraphs.add(self, key)", [](Ref self, Ref key) { insert(self, number_of(key)); }};

}  // namespace

Object make_seen_graphs() {
  // Whoever puts something in the place of these two may do more with a set than they.
  if (!all_own(run_deduplicated_batch, derive_improvement_batch)) return make_set();
  return ClassBody{"_SeenGraphs"}.methods(has, add).make({&PySet_Type})();
}

}  // namespace genetic
