// A worker's ends of the two queues that all workers of a batch share. A worker can be killed at
// any moment, and must take neither another's job nor an answer along, nor a lock that the others
// need. The host's own `get` and `put` do: `get` holds the readers' lock while it waits, `put`
// leaves the writing to a thread. Queues of another kind are used as they are.
#pragma once

#include "host/host.hpp"

host::Object take_job(host::Ref queue);  // waits without a limit

class Answers {
 public:
  explicit Answers(host::Ref queue);

  // What `send` has to write for a message. One that cannot be pickled fails here, where it can
  // still be replaced. A queue of another kind takes the message at once and leaves nothing.
  host::Object prepare(host::Ref message) const;
  // The message is on its way when this returns, and no later death of the worker stops it.
  void send(host::Ref prepared) const;

 private:
  host::Object queue_;
  bool shared_;  // a queue of the host
};
