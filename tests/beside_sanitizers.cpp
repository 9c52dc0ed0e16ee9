// Preloaded beside the address sanitizer: what that does not do for programs like ours.

#include <dirent.h>
#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>
#include <fstream>
#include <string>

namespace {

bool other_threads_sleep() {
  const std::string tasks = "/proc/self/task/";
  DIR* const folder = opendir(tasks.c_str());
  bool sleep = true;
  while (const dirent* const thread = readdir(folder)) {
    if (thread->d_name[0] == '.' || std::stoi(thread->d_name) == gettid()) continue;
    std::string state;
    std::ifstream file(tasks + thread->d_name + "/stat");
    if (std::getline(file, state))  // or it has ended meanwhile
      sleep = sleep && state[state.rfind(')') + 2] == 'S';
  }
  closedir(folder);
  return sleep;
}

// The sanitizer's allocator does not get its locks ready for a fork. A child made while a thread
// held one, which every thread does as it ends, would wait for it for ever.
void wait_until_other_threads_sleep() {
  for (int look = 0; look < 2000 && !other_threads_sleep(); ++look) usleep(500);
}

[[gnu::constructor]] void watch_forks() {
  pthread_atfork(wait_until_other_threads_sleep, nullptr, nullptr);
}

}  // namespace

extern "C" {

void __asan_handle_no_return();

// When the interpreter ends, it ends the threads that come back to it within our functions. Their
// frames are left, and the sanitizer would still watch what was between them.
[[noreturn, gnu::visibility("default")]] void pthread_exit(void* result) {
  __asan_handle_no_return();
  reinterpret_cast<void (*)(void*)>(dlsym(RTLD_NEXT, "pthread_exit"))(result);
  __builtin_unreachable();
}
}
