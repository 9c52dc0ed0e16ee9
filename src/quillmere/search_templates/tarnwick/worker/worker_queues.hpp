// A worker's ends of the two queues that all workers of a batch share. A worker can be killed at
// any moment, and must take neither another's job nor an answer along, nor a lock that the others
// need. The host's own `get` and `put` do: `get` holds the readers' lock while it waits, `put`
// leaves the writing to a thread. Queues of another kind are used as they are.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

class Jobs {
 public:
  explicit Jobs(host::Ref queue);

  host::Object take() const;  // waits without a limit
  // Whether there is one at this moment; not known of a queue of another kind.
  bool available() const;

 private:
  host::Object take_if_available() const;

  host::Object queue_;
  int descriptor_;  // -1 for a queue of another kind
};

class Answers {
 public:
  explicit Answers(host::Ref queue);

  // What `send` has to write for a message. One that cannot be pickled fails here, where it can
  // still be replaced. A queue of another kind takes the message at once and leaves nothing.
  host::Object prepare(host::Ref message) const;
  // Whether a prepared message is too long to be written before its reader takes the beginning.
  bool has_to_be_read_meanwhile(host::Ref prepared) const;
  // The message is on its way when this returns, and no later death of the worker stops it.
  void send(host::Ref prepared) const;

 private:
  host::Object queue_;
  bool shared_;  // a queue of the host
};

}  // namespace tarnwick
