// Preloaded in front of the address sanitizer, which ends a program that opens a library with RTLD_DEEPBIND. PHP
// opens all its extensions so.
#include <dlfcn.h>

extern "C" [[gnu::visibility("default")]] void* dlopen(const char* file, int mode) noexcept {
  const auto next = reinterpret_cast<decltype(&dlopen)>(dlsym(RTLD_NEXT, "dlopen"));
  return next(file, mode & ~RTLD_DEEPBIND);
}
