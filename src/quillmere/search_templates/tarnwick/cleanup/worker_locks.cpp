#include "cleanup/worker_locks.hpp"

#include "cleanup_records.hpp"

#include <algorithm>

namespace tarnwick {

namespace {

std::vector<Object> distinct_authorities(Ref processes) {
  std::vector<Object> authorities;
  for (const Object& process : iterate(processes)) {
    const Object authority = process_cleanup_authority(process);
    const auto same = [&](const Object& other) { return other.is(authority); };
    if (std::ranges::none_of(authorities, same)) authorities.push_back(authority);
  }
  return authorities;
}

// By pid; those without one last; the object itself settles the rest.
std::vector<Object> in_locking_order(const std::vector<Object>& authorities) {
  // Each is asked once: another thread may start one of the workers meanwhile.
  const Object keyed = make_list();
  for (const Object& authority : authorities) {
    const Object pid = authority.attr("process_pid"_n);
    const auto address = reinterpret_cast<std::uintptr_t>(authority.get());
    append(keyed,
           make_tuple(pid.is_none(), pid.is_none() ? to_object(0) : pid, address, authority));
  }
  keyed.call("sort"_n);
  std::vector<Object> ordered;
  for (const Object& key : iterate(keyed)) ordered.push_back(key.item(3));
  return ordered;
}

// Takes the locks when its first item is asked for, and lets go of them when it ends in any way,
// also in the middle of taking them.
class Hold final : public Steps {
 public:
  explicit Hold(Ref processes) : processes_(processes) {}

  ~Hold() override {
    for (; !locks_.empty(); locks_.pop_back()) finally([this] { locks_.back().call("release"_n); });
  }

  Object next(Ref) override {
    if (!processes_) return {};
    const std::vector<Object> authorities =
        in_locking_order(distinct_authorities(std::exchange(processes_, {})));
    for (const Object& authority : authorities) {
      const Object lock = authority.attr("lock"_n);
      lock.call("acquire"_n);
      locks_.push_back(lock);
    }
    return to_object(authorities);
  }

  void visit(Visit show, void* context) const override {
    show(processes_, context);
    for (const Object& lock : locks_) show(lock, context);
  }

 private:
  Object processes_;
  std::vector<Object> locks_;
};

}  // namespace

Function<Object(Ref)> locked_process_cleanup_authorities{
    "_locked_process_cleanup_authorities(processes)", [](Ref processes) {
  const Object hold = make_closure("hold()", processes, [](Ref processes) {
    return make_generator("hold", std::make_unique<Hold>(processes));
  });
  return bound("contextmanager"_n)(hold)();
}};

}  // namespace tarnwick
