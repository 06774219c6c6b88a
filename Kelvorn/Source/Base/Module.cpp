#include "Base/Module.h"

#include <dlfcn.h>

namespace kelvorn {
namespace {

std::string OwnPath() {
  Dl_info info{};
  dladdr(reinterpret_cast<void*>(&OwnPath), &info);
  return info.dli_fname ? info.dli_fname : "";
}

}  // namespace

std::string GetOwnModuleName() {
  const std::string path = OwnPath();
  return path.substr(path.rfind('/') + 1);
}

std::string GetOwnModuleFolder() {
  const std::string path = OwnPath();
  return path.substr(0, path.rfind('/') + 1);
}

TSharedLibrary::TSharedLibrary(const std::string& name) : handle_(dlopen(name.c_str(), RTLD_NOW)) {
  if (!handle_) loadError_ = dlerror();
}

void* TSharedLibrary::FindSymbol(const char* name) const {
  return handle_ ? dlsym(handle_, name) : nullptr;
}

}  // namespace kelvorn
