// What workers tell their batch. Each worker has a queue of its own for that: one that is killed
// while it writes spoils nobody else's answers, and what it had said before stays readable. Both
// ends of such a queue stand here; a worker can also be given another kind of queue.
#pragma once

#include "host/host.hpp"

#include <optional>

namespace tarnwick {

using namespace host;

// The class of such queues. A caller's own worker may take one for a queue of the other kind, which
// has a thread.
Object make_answer_queue_class();

// A worker's end.
class Answers {
 public:
  explicit Answers(Ref queue);

  // What `send` needs for a message. One that cannot be pickled fails here, where it can still be
  // replaced; a queue of another kind gets the message as it is.
  Object prepare(Ref message) const;
  // The message is on its way when this returns, and no later death of the worker stops it.
  void send(Ref prepared) const;
  bool are_sent_here() const { return static_cast<bool>(writer_); }  // not by a queue's thread

 private:
  Object queue_;
  Object writer_;  // null for a queue of another kind
};

// The batch's end. It takes the bytes as they arrive: the host's own `get` waits for the rest of a
// message, and would wait for ever when its writer was killed in the middle.
class AnswerReader {
 public:
  explicit AnswerReader(Ref queue);

  int descriptor() const { return descriptor_; }

  // The next message, still pickled; null while it is not there completely. Never waits. An empty
  // one means that something else was written there: nothing after it can be read.
  Object next();
  bool inside_message() const { return header_size_ > 0; }

 private:
  bool fill(char* target, std::size_t size, std::size_t& filled) const;
  std::optional<std::size_t> read_header();

  int descriptor_;
  char header_[12];
  std::size_t header_size_ = 0;
  Object body_;
  std::size_t body_size_ = 0;  // how much of it has arrived
};

}  // namespace tarnwick
