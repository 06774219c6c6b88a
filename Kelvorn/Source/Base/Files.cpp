#include "Base/Files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

namespace kelvorn {

TSecretBytes ReadFile(const std::string& path, const std::function<void(const struct stat&)>& check) {
  constexpr size_t kAtOnce = 8192;
  constexpr size_t kLimit = 64 << 20;  // the name may be that of a device without an end
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | (check ? O_NONBLOCK : 0));
  if (file < 0) throw EFileError("open", path, errno);
  const std::unique_ptr<const int, decltype([](const int* file) { close(*file); })> closer(&file);
  if (struct stat status; check) {
    if (fstat(file, &status) != 0) throw EFileError("open", path, errno);
    check(status);
  }

  TSecretBytes content;
  for (size_t size = 0; size < kLimit;) {
    content.resize(size + kAtOnce);
    const ssize_t came = read(file, content.data() + size, kAtOnce);
    if (came < 0 && errno != EINTR) throw EFileError("open", path, errno);
    if (came > 0) size += came;
    if (came != 0) continue;
    content.resize(size);
    return content;
  }
  throw EFileError("open", path, EFBIG);
}

std::string AbsolutePath(const std::string& path) {
  char folder[PATH_MAX];
  if (path.empty() || path.starts_with('/') || !getcwd(folder, sizeof folder)) return path;
  return folder + ("/" + path);
}

const std::string& StartFolder() {
  static const auto* const folder = new std::string(AbsolutePath("./"));
  return *folder;
}

}  // namespace kelvorn
