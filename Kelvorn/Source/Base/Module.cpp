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

}  // namespace kelvorn
