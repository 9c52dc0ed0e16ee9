/*
 * Moves pickled messages through a queue's pipe. A sender calls `prepare` and then `send`, so
 * pickling is done before the write lock is taken. `AnswerReader` reads without blocking and keeps
 * partial headers and bodies between calls of `next`, which returns null until a message is whole.
 */
#include "answers.hpp"

#include "outside.hpp"

#include <unistd.h>
#include <algorithm>
#include <cerrno>

namespace tarnwick {

namespace {

std::uint64_t big_endian(const char* bytes, int count) {
  std::uint64_t number = 0;
  for (int i = 0; i < count; ++i) number = number << 8 | static_cast<unsigned char>(bytes[i]);
  return number;
}

Method put_nowait{"_AnswerQueue.put_nowait(self, message)",
                  [](Ref self, Ref message) { return self.call("put"_n, message); }};

// A `SimpleQueue` writes in the caller's thread, so there is no feeder thread to wait for.
Method join_thread{"_AnswerQueue.join_thread(self)", [](Ref) {}};

}  // namespace

Object make_answer_queue_class() {
  return ClassBody{"_AnswerQueue"}.methods(put_nowait, join_thread).make({bound("SimpleQueue"_n)});
}

Answers::Answers(Ref queue) : queue_(queue) {
  // For other kinds of queue `writer_` stays null, and messages go unpickled through the queue's
  // own `put`.
  if (queue.isinstance(bound("SimpleQueue"_n))) writer_ = queue.attr("_writer"_n);
}

Object Answers::prepare(Ref message) const { return writer_ ? pickled(message) : Object{message}; }

void Answers::send(Ref prepared) const {
  if (!writer_) {
    queue_.call("put"_n, prepared);
    return;
  }
  const Locked writing{queue_.attr("_wlock"_n)};  // a caller's queue may have other writers
  writer_.call("send_bytes"_n, prepared);
}

AnswerReader::AnswerReader(Ref queue)
    : descriptor_(from_object<int>(queue.attr("_reader"_n).call("fileno"_n))) {
  // The host's setting of the reading end; writers are not affected.
  import_module("os").call("set_blocking"_n, descriptor_, false);
}

// Takes what is there, up to `size` bytes in all; whether that is everything.
bool AnswerReader::fill(char* target, std::size_t size, std::size_t& filled) const {
  while (filled < size) {
    const ssize_t count = read(descriptor_, target + filled, size - filled);
    if (count > 0) {
      filled += static_cast<std::size_t>(count);
    } else if (count == 0) {
      raise(PyExc_EOFError, "the queue's writing end is closed");
    } else if (errno == EAGAIN || errno == EWOULDBLOCK) {
      // `filled` keeps the bytes read so far, so the next call resumes there.
      return false;
    } else if (errno != EINTR) {
      raise_system_error();
    }
  }
  return true;
}

// The message's length: four bytes, or for a very long one a mark and eight more.
std::optional<std::size_t> AnswerReader::read_header() {
  if (header_size_ < 4 && !fill(header_, 4, header_size_)) return std::nullopt;
  const auto length = static_cast<std::uint32_t>(big_endian(header_, 4));
  if (length != 0xffffffff) return length;
  // The twelve include the four already read; only the remaining eight are fetched.
  if (!fill(header_, 12, header_size_)) return std::nullopt;
  return big_endian(header_ + 4, 8);
}

Object AnswerReader::next() {
  if (!body_) {
    const auto length = read_header();
    if (!length) return {};
    // The limit keeps the cast from turning negative and lets an impossible length end as a memory
    // error.
    const auto size = static_cast<Py_ssize_t>(std::min<std::size_t>(*length, PTRDIFF_MAX / 2));
    const auto body = attempt({PyExc_MemoryError}, [&] {
      return Object::take(PyBytes_FromStringAndSize(nullptr, size));
    });
    // A pickle is never empty, so this is distinguishable from a message. The header stays, so the
    // next call tries the same length again.
    if (!body) return Object::take(PyBytes_FromString(""));
    body_ = *body;
  }
  const auto length = static_cast<std::size_t>(PyBytes_GET_SIZE(body_.get()));
  if (!fill(PyBytes_AS_STRING(body_.get()), length, body_size_)) return {};
  // Reset only once the body is complete, so the next call starts on a new header.
  header_size_ = 0;
  body_size_ = 0;
  return std::exchange(body_, {});
}

}  // namespace tarnwick
