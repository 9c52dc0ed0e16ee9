/*
 * Works out how many workers a batch gets and how many candidates the parent prepares at once. The
 * batch evaluator's module resolves the count from the requested jobs and the batch size;
 * resolved_workers logs that resolution and hands on its "resolved" value. The chunk size takes
 * the same path, so asking for it writes to the log as well.
 */
#include "evaluation/worker_count.hpp"

#include "evaluation/evaluation.hpp"
#include "search_run.hpp"

namespace genetic {

namespace {

// Compares as host numbers, so a count that is large enough comes back as the same object: 0 and
// -3 become 1, while 4 stays 4.
Object at_least_one(Object count) {
  const Object one = to_object(1);
  return count.less(one) ? one : count;
}

Object resolved_workers(Ref context, Ref count) {
  const Object resolution = parallel_evaluation_worker_resolution(context, count);
  log_parallel_evaluation_worker_resolution(context, resolution);
  return resolution.attr("resolved"_n);
}

}  // namespace

Function<Object(Ref, Ref, Ref)> context_optional_int{
    "_context_optional_int(ctx, attribute_name, default=None)",
    [](Ref context, Ref name, Ref fallback) -> Object {
  const Object given = context.attr_or(name, None);
  // An attribute set to None counts as absent. The fallback is returned as given, without passing
  // through to_int.
  if (given.is_none()) return fallback;
  return if_readable([&] { return to_int(given); }).value_or(fallback);
}};

Function<Object(Ref)> context_worker_memory_limit_bytes{"_context_worker_memory_limit_bytes(ctx)",
                                                        [](Ref context) {
  const Object usual = tarnwick.get().attr("DEFAULT_WORKER_MEMORY_LIMIT_BYTES"_n);
  const Object limit = context_optional_int(context, "_worker_memory_limit_bytes"_n, usual);
  // A limit of 0 or less gives way to the usual one; it is not raised to 1 byte.
  return limit.less(to_object(1)) ? usual : limit;
}};

Function<Object(Ref)> parallel_evaluation_requested_jobs{"_parallel_evaluation_requested_jobs(ctx)",
                                                         search_run::requested_jobs};

Function<Object(Ref, Ref)> parallel_evaluation_worker_resolution{
    "_parallel_evaluation_worker_resolution(ctx, batch_size)", [](Ref context, Ref count) {
  return tarnwick.get().call("resolve_process_worker_count_details"_n,
                             "requested"_k = parallel_evaluation_requested_jobs(context),
                             "candidate_count"_k = count);
}};

Function<void(Ref, Ref)> log_parallel_evaluation_worker_resolution{
    "_log_parallel_evaluation_worker_resolution(ctx, resolution)", [](Ref context, Ref resolution) {
  search_run::log_worker_count(resolution, context, "genetic process evaluation");
}};

Function<Object(Ref, Ref)> parallel_evaluation_workers{
    "_parallel_evaluation_workers(ctx, batch_size)", resolved_workers};

Function<Object(Ref, Ref)> parent_prefetch_chunk_size{
    "_parent_prefetch_chunk_size(ctx, batch_size)", [](Ref context, Ref count) {
  const Object workers = resolved_workers(context, count);
  // The batch sets the chunk size only if it asks for no more than the requested jobs and is
  // smaller than the resolved workers. With 8 jobs requested and 4 workers resolved, a batch of 3
  // gives 3 and a batch of 10 gives 4. An empty batch would give 0, which at_least_one turns into
  // 1.
  const bool fits = !count.greater(parallel_evaluation_requested_jobs(context));
  return at_least_one(fits && count.less(workers) ? Object{count} : workers);
}};

}  // namespace genetic
