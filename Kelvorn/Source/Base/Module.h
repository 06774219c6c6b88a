// Shared libraries: our own, and those that are opened by name.
#pragma once

#include <string>

namespace kelvorn {

// The library that this code lies in: the driver, not the program that loaded it.
std::string GetOwnModuleName();    // the file name alone
std::string GetOwnModuleFolder();  // as it was given to the loader, with the trailing slash

// A library that we do not link. Once loaded it stays: threads and exit handlers may still run its code.
class TSharedLibrary {
 public:
  // A path, or a name for the system to look for.
  explicit TSharedLibrary(const std::string& name);

  bool IsLoaded() const { return handle_ != nullptr; }
  // Why not, in the words of the system.
  const std::string& LoadError() const { return loadError_; }
  // Null when the library or the function is missing.
  template <class TFunction>
  TFunction* Find(const char* name) const {
    return reinterpret_cast<TFunction*>(FindSymbol(name));
  }

 private:
  void* FindSymbol(const char* name) const;

  void* handle_;
  std::string loadError_;
};

}  // namespace kelvorn
