// Things that this process and those forked from it work on together, each by atomic steps only: a
// lock among them would stay taken when its holder is killed.
#pragma once

#include "host/host.hpp"

#include <sys/mman.h>
#include <memory>
#include <span>

namespace tarnwick {

using namespace host;

template <class T>
class SharedMemory {
 public:
  explicit SharedMemory(std::size_t count) {
    void* const memory =
        mmap(nullptr, count * sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) raise_system_error();
    things_ = {static_cast<T*>(memory), count};
    std::uninitialized_default_construct(things_.begin(), things_.end());
  }
  ~SharedMemory() { munmap(things_.data(), things_.size_bytes()); }
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;

  std::span<T> all() const { return things_; }

 private:
  std::span<T> things_;
};

}  // namespace tarnwick
