// Reads the messages of one of the host's process queues as their bytes arrive. The host's own
// `get` waits for the rest of a message, and would wait for ever when its writer was killed in the
// middle. Only for a queue that nobody else reads.
#pragma once

#include "host/host.hpp"

#include <optional>

namespace tarnwick {

class MessageStream {
 public:
  explicit MessageStream(host::Ref queue);

  int descriptor() const { return descriptor_; }

  // The next message as it was pickled; null while it is not there completely. Never waits.
  host::Object next();

  bool inside_message() const { return header_size_ > 0; }
  // The first bytes of the message that has not arrived completely.
  host::Object beginning() const;
  void drop_message();

 private:
  bool fill(char* target, std::size_t size, std::size_t& filled) const;
  std::optional<std::size_t> read_header();

  const int descriptor_;
  char header_[12];
  std::size_t header_size_ = 0;
  host::Object body_;
  std::size_t body_size_ = 0;  // how much of it has arrived
};

}  // namespace tarnwick
