#include "batch/listening.hpp"

#include "batch/dispatch.hpp"
#include "batch/messages.hpp"
#include "batch/worker_pool.hpp"
#include "cleanup_records.hpp"
#include "outside.hpp"
#include "waiting.hpp"

#include <functional>

using namespace host;

namespace tarnwick {

namespace {

// A descriptor to wait for, and what to do when it can be read: true ends the wait. A further one
// to wait for, such as one that a caller's poll callback reads, is one more entry.
struct ReadingEnd {
  int descriptor;
  std::function<bool()> arrived;
};

Object unpickle(Ref message) {
  return import_from("multiprocessing.reduction", "ForkingPickler").call("loads"_n, message);
}

Object take_answer(Batch& batch) {
  const Object message = batch.answers.next();
  if (!message) return {};
  batch.result_queue.attr("_sem"_n).call("release"_n);  // the host counts what is in a queue
  return unpickle(message);
}

// Whether a worker is writing an answer or waits for its turn to write, as far as the host can
// tell.
bool is_answering(const Batch& batch) {
  return attempt({PyExc_NotImplementedError}, [&] {
    return batch.result_queue.call("qsize"_n).truth();
  }).value_or(false);
}

// The worker that wrote the beginning of an answer: the fourth integer in it.
std::optional<long long> sender(Ref beginning) {
  const Object pickletools = import_module("pickletools");
  const Object is_integer = make_list(pickletools.attr("pyint"_n));
  std::vector<Object> integers;
  attempt({PyExc_ValueError}, [&] {  // the pickle is cut off
    for (const Object& step : iterate(pickletools.call("genops"_n, beginning)))
      if (step.item(0).attr("stack_after"_n).equals(is_integer)) integers.push_back(step.item(1));
    return true;
  });
  if (integers.size() < 4) return std::nullopt;
  return to_integer(integers[3]);
}

}  // namespace

void drain_started_queue(Batch& batch) {
  for (;;) {
    const double now = monotonic();
    Object message;
    try {
      if (const Object pickled = batch.start_signals.next()) message = unpickle(pickled);
    } catch (const Error&) {
      const Caught error;
      if (!error.is(bound("_QUEUE_CLEANUP_EXCEPTIONS"_n))) error.rethrow();
      warn("Failed to drain process-evaluation start signal: %s", error.value());
      return;
    }
    if (!message) {
      batch.start_signals_read_until = now;
      return;
    }
    handle_result_message(batch, message);
    note_progress(batch);
  }
}

Object get_queue_message(Batch& batch, double timeout) {
  Object answer = take_answer(batch);
  double until = monotonic() + timeout;
  // A long answer reaches us piece by piece. Its worker has done its work in time.
  const auto wait_for_more = [&] {
    until = std::max(until, monotonic() + seconds("_RESULT_QUEUE_POLL_SECONDS"_n));
  };
  if (!answer && is_answering(batch)) wait_for_more();
  const std::vector<ReadingEnd> ends{
      {batch.answers.descriptor(),
       [&] {
    answer = take_answer(batch);
    if (!answer) wait_for_more();
    return static_cast<bool>(answer);
  }},
      {batch.start_signals.descriptor(), [&] { return drain_started_queue(batch), false; }},
  };
  std::vector<pollfd> descriptors;
  for (const ReadingEnd& end : ends) descriptors.push_back({end.descriptor, POLLIN, 0});

  bool ended = static_cast<bool>(answer);
  for (double left = until - monotonic(); !ended && left > 0.0; left = until - monotonic()) {
    wait_for(descriptors, left);
    for (std::size_t i = 0; i < ends.size() && !ended; ++i)
      if (descriptors[i].revents != 0) ended = ends[i].arrived();
  }
  return answer;
}

void clear_cut_off_answer(Batch& batch) {
  if (!batch.answers.inside_message()) return;
  const auto pid = sender(batch.answers.beginning());
  const Object worker = pid ? process_for_pid(batch, *pid) : Object{};
  if (!worker || process_exitcode(worker).is_none()) return;
  if (can_be_read(batch.answers.descriptor())) return;  // written before it ended
  batch.answers.drop_message();
  batch.result_queue.attr("_sem"_n).call("release"_n);
  batch.result_queue.attr("_wlock"_n).call("release"_n);
}

}  // namespace tarnwick
