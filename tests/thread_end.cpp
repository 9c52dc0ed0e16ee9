// Preloaded beside the address sanitizer. When the interpreter ends, it ends the threads that come
// back to it within our functions: their frames are left, and the sanitizer would still watch what
// was between them.

#include <dlfcn.h>

extern "C" {

void __asan_handle_no_return();

[[noreturn, gnu::visibility("default")]] void pthread_exit(void* result) {
  __asan_handle_no_return();
  reinterpret_cast<void (*)(void*)>(dlsym(RTLD_NEXT, "pthread_exit"))(result);
  __builtin_unreachable();
}
}
