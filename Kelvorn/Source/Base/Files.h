// The small files that settings name: keys and certificates.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <string>

#include "Base/Errors.h"
#include "Base/Secret.h"

namespace kelvorn {

// A file could not be read or written. The code is an errno.
class EFileError : public Exception {
 public:
  EFileError(std::string_view action, const std::string& path, int code)
      : EFileError(action, path, code, SystemErrorText(code)) {}
  EFileError(std::string_view action, const std::string& path, int code, const std::string& reason)
      : Exception(Format("Cannot %s file \"%s\". %s", action, path, reason)), code_(code) {}

  int ErrorCode() const { return code_; }

 private:
  int code_;
};

// All of it, and no copy is left behind. Throws EFileError. Where others may have put the file there, a check can
// look at it first, and throw; then even a pipe that nobody writes to holds up nobody.
TSecretBytes ReadFile(const std::string& path, const std::function<void(const struct stat&)>& check = {});

// A name that still means the same file when the program has changed its current folder. An empty one stays empty.
std::string AbsolutePath(const std::string& path);
// The current folder as it was when this was first asked, with the trailing slash.
const std::string& StartFolder();

}  // namespace kelvorn
