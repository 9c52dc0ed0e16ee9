/*
 * Puts length-prefixed messages together from a descriptor that never blocks. next() reads the
 * header, allocates a body of that length and fills it; when the bytes run out it returns null,
 * and the header and body read so far stay in the object, so the next call goes on from there.
 * drop_message() resets that state after a complete message or for one given up.
 */
#include "batch/message_stream.hpp"

#include <unistd.h>
#include <algorithm>
#include <cerrno>

using namespace host;

namespace tarnwick {

namespace {

std::uint64_t big_endian(const char* bytes, int count) {
  std::uint64_t number = 0;
  // The bytes 0, 0, 1, 44 give 300. Without the cast, a byte from 0x80 up could be negative and
  // set all the higher bits.
  for (int i = 0; i < count; ++i) number = number << 8 | static_cast<unsigned char>(bytes[i]);
  return number;
}

}  // namespace

MessageStream::MessageStream(Ref queue)
    : descriptor_(from_object<int>(queue.attr("_reader"_n).call("fileno"_n))) {
  // The host's setting of the reading end; writers are not affected.
  import_module("os").call("set_blocking"_n, descriptor_, false);
}

// Takes what is there, up to `size` bytes in all; whether that is everything.
bool MessageStream::fill(char* target, std::size_t size, std::size_t& filled) const {
  // Progress goes into the caller's counter, so it survives a false return. A size of zero is
  // complete at once.
  while (filled < size) {
    const ssize_t count = read(descriptor_, target + filled, size - filled);
    if (count > 0) {
      filled += static_cast<std::size_t>(count);
    } else if (count == 0) {
      // Zero bytes mean the end of the stream, where trying again would loop for ever.
      raise(PyExc_EOFError, "the queue's writing end is closed");
    } else if (errno == EAGAIN || errno == EWOULDBLOCK) {
      return false;
    } else if (errno != EINTR) {
      PyErr_SetFromErrno(PyExc_OSError);
      throw Error{};
    }
  }
  return true;
}

// The message's length: four bytes, or for a very long one a mark and eight more.
std::optional<std::size_t> MessageStream::read_header() {
  // When a long header is resumed, the first four bytes are already there and are only decoded
  // again.
  if (header_size_ < 4 && !fill(header_, 4, header_size_)) return std::nullopt;
  const auto length = static_cast<std::uint32_t>(big_endian(header_, 4));
  if (length != 0xffffffff) return length;
  if (!fill(header_, 12, header_size_)) return std::nullopt;
  return big_endian(header_ + 4, 8);
}

Object MessageStream::next() {
  if (!body_) {
    const auto length = read_header();
    if (!length) return {};
    // The new bytes object is uninitialized, so it must not be handed out before it is full.
    body_ = Object::take(PyBytes_FromStringAndSize(nullptr, static_cast<Py_ssize_t>(*length)));
  }
  const auto length = static_cast<std::size_t>(PyBytes_GET_SIZE(body_.get()));
  if (!fill(PyBytes_AS_STRING(body_.get()), length, body_size_)) return {};
  Object message = body_;
  drop_message();
  return message;
}

Object MessageStream::beginning() const {
  const char* const bytes = body_ ? PyBytes_AS_STRING(body_.get()) : "";
  // Only bytes that have arrived are copied, at most 4096; the result is empty while the body has
  // not begun.
  const auto size = static_cast<Py_ssize_t>(std::min<std::size_t>(body_size_, 4096));
  return Object::take(PyBytes_FromStringAndSize(bytes, size));
}

// Forgets what was stored but skips nothing in the pipe: the next byte read is taken as the start
// of a header.
void MessageStream::drop_message() {
  header_size_ = 0;
  body_ = {};
  body_size_ = 0;
}

}  // namespace tarnwick
