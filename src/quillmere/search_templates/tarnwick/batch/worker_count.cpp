#include "batch/worker_count.hpp"

#include "setting.hpp"

namespace tarnwick {

namespace {

Object at_least_one(Ref count) {
  const Object one = to_object(1);
  return count.less(one) ? one : Object{count};
}

Method was_reduced{
    "WorkerCountResolution.was_reduced(self) -> bool\n"
    "Whether fewer workers are used than were requested.",
    [](Ref self) { return self.attr("resolved"_n).less(self.attr("requested"_n)); }};

Method limiting_factors{
    "WorkerCountResolution.limiting_factors(self) -> tuple[str, ...]\n"
    "The names of the limits that the resolved count meets.",
    [](Ref self) {
  if (!self.attr("was_reduced"_n).truth()) return make_tuple();
  const Object factors = make_list();
  const Object resolved = self.attr("resolved"_n);
  for (const Object& limit : iterate(self.attr("limits"_n))) {
    const Object name = limit.item(0);
    if (!name.equals("requested"_n) && limit.item(1).equals(resolved)) append(factors, name);
  }
  return to_tuple(factors);
}};

// The set of reductions that were logged for an owner; null when it cannot carry one.
Object log_memory(Ref owner) {
  if (owner.is_none()) return {};
  const Object known = owner.attr_or("_worker_count_reduction_log_keys"_n, None);
  if (!known.is_none()) return known;
  const Object fresh = make_set();
  const auto kept = if_it_works([&] {
    owner.set_attr("_worker_count_reduction_log_keys"_n, fresh);
    return true;
  });
  return kept ? fresh : Object{};
}

}  // namespace

Record worker_count_resolution{
    "WorkerCountResolution(requested: int, resolved: int, cpu_count: int, "
    "candidate_count: int | None = None, limits: tuple[tuple[str, int], ...] = ())\n"
    "A worker count and the limits that shaped it.",
    {.frozen = true},
    [](ClassBody& body) { body.property(was_reduced).property(limiting_factors); }};

Function<Object(Ref)> coerce_cpu_count{"_coerce_cpu_count(cpu_count: int | None) -> int",
                                       [](Ref cpu_count) {
  Object count = cpu_count;
  if (count.is_none()) count = bound("os"_n).call("cpu_count"_n);
  if (count.is_none()) return to_object(1);
  return at_least_one(setting("cpu_count must be an integer", [&] { return to_int(count); }));
}};

Function<Object(Ref, Ref)> coerce_requested_count{
    "_coerce_requested_count(requested: int | None, cpu_count: int) -> int",
    [](Ref requested, Ref cpu_count) {
  if (requested.is_none()) return Object{cpu_count};
  const Object count =
      setting("requested worker count must be an integer", [&] { return to_int(requested); });
  if (count.less(to_object(1))) raise(PyExc_ValueError, "requested worker count must be >= 1");
  return count;
}};

Function<Object(Ref)> coerce_candidate_limit{
    "_coerce_candidate_limit(candidate_count: int | None) -> int | None",
    [](Ref candidate_count) -> Object {
  if (candidate_count.is_none()) return None;
  const Object count =
      setting("candidate_count must be an integer", [&] { return to_int(candidate_count); });
  return count.less(to_object(1)) ? Object{None} : count;
}};

Function<Object(Ref, Ref, Ref)> resolve_process_worker_count_details{
    "resolve_process_worker_count_details(*, requested: int | None, "
    "candidate_count: int | None, cpu_count: int | None = None) -> WorkerCountResolution\n"
    "Return the worker count of one batch together with its limits.",
    [](Ref requested, Ref candidate_count, Ref cpu_count) {
  const Object processors = coerce_cpu_count(cpu_count);
  const Object wanted = coerce_requested_count(requested, processors);
  const Object candidates = coerce_candidate_limit(candidate_count);

  const Object limits =
      make_list({make_tuple("requested", wanted), make_tuple("cpu_count", processors)});
  Object smallest = processors.less(wanted) ? processors : wanted;
  if (!candidates.is_none()) {
    append(limits, make_tuple("candidate_count", candidates));
    if (candidates.less(smallest)) smallest = candidates;
  }
  return worker_count_resolution({"requested"_k = wanted, "resolved"_k = at_least_one(smallest),
                                  "cpu_count"_k = processors, "candidate_count"_k = candidates,
                                  "limits"_k = to_tuple(limits)});
}};

Function<Object(Ref, Ref, Ref)> resolve_process_worker_count{
    "resolve_process_worker_count(*, requested: int | None, candidate_count: int | None, "
    "cpu_count: int | None = None) -> int\n"
    "Return the worker count of one batch.",
    [](Ref requested, Ref candidate_count, Ref cpu_count) {
  return resolve_process_worker_count_details(requested, candidate_count, cpu_count)
      .attr("resolved"_n);
}};

Function<Object(Ref, Ref)> resolve_search_worker_count{
    "resolve_search_worker_count(*, requested: int | None, cpu_count: int | None = None) "
    "-> WorkerCountResolution\n"
    "Return the number of search loops, which only the processors limit.",
    [](Ref requested, Ref cpu_count) {
  return resolve_process_worker_count_details(requested, None, cpu_count);
}};

Function<Object(Ref)> worker_count_reduction_reason{
    "worker_count_reduction_reason(resolution: WorkerCountResolution) -> str\n"
    "Return what reduced a worker count.",
    [](Ref resolution) {
  if (!resolution.attr("was_reduced"_n).truth()) return to_object("not reduced");
  const Object factors = resolution.attr("limiting_factors"_n);
  const Object parts = make_list();
  for (const Ref name : {"cpu_count"_n, "candidate_count"_n})
    if (factors.contains(name)) append(parts, text(name, "=", resolution.attr(name)));
  if (!parts.truth()) return to_object("requested worker count was the smallest configured limit");
  return to_object("; ").call("join"_n, parts);
}};

Function<void(Ref, Ref, Ref, Ref, Ref)> log_worker_count_reduction{
    "log_worker_count_reduction(log, resolution: WorkerCountResolution, *, scope: str, "
    "cache_owner: Any = None, detail: str | None = None) -> None\n"
    "Log a reduced worker count, each reduction once for an owner.",
    [](Ref log, Ref resolution, Ref scope, Ref cache_owner, Ref detail) {
  if (!resolution.attr("was_reduced"_n).truth()) return;
  const Object requested = resolution.attr("requested"_n);
  const Object resolved = resolution.attr("resolved"_n);
  const Object factors = resolution.attr("limiting_factors"_n);
  if (const Object memory = log_memory(cache_owner)) {
    const Object key =
        make_tuple({scope, requested, resolved, factors, resolution.attr("candidate_count"_n),
                    resolution.attr("cpu_count"_n), detail});
    if (memory.contains(key)) return;
    memory.call("add"_n, key);
  }

  // A batch smaller than the pool is no lack of capacity.
  const bool expected = factors.equals(make_tuple("candidate_count"));
  const Object write = log.attr(expected ? "info"_n : "warning"_n);
  const Object reason = worker_count_reduction_reason(resolution);
  if (detail.truth())
    write("%s worker count reduced from requested=%s to resolved=%s; reason: %s; detail: %s", scope,
          requested, resolved, reason, detail);
  else
    write("%s worker count reduced from requested=%s to resolved=%s; reason: %s", scope, requested,
          resolved, reason);
}};

Function<Object(Ref)> format_gib{"_format_gib(byte_count: float | None) -> str",
                                 [](Ref byte_count) {
  if (byte_count.is_none()) return to_object("unknown");
  const Object gib = Object::take(PyNumber_TrueDivide(byte_count.get(), to_object(1 << 30).get()));
  return Object::take(PyUnicode_Format("%.1f GiB"_n.get(), gib.get()));
}};

}  // namespace tarnwick
