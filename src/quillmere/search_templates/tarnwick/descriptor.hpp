// A descriptor of this process, closed once: at the latest when the scope ends.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(Ref number) : number_(number) {}
  Descriptor(Descriptor&& other) = default;
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() { close(); }

  Ref number() const { return number_; }  // null once closed or released
  Object release() { return std::move(number_); }
  void close();

 private:
  Object number_;
};

struct Pipe {
  Descriptor write_end;
  Descriptor read_end;  // closed first
};

Pipe open_pipe();

Descriptor open_pidfd(Ref pid);  // ready when that process has ended

}  // namespace tarnwick
