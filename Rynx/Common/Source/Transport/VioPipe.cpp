/*
 * Connects to a server on this machine through a socket file: Connect turns the server's name into
 * a path, checks it, copies it into a Unix-domain address and has the base class open that.
 */
#include "Transport/VioPipe.h"

#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "Base/Text.h"

namespace rynx {

namespace {

std::string DefaultPath() {
  if (const char* path = std::getenv("MYSQL_UNIX_PORT"); path && *path) return path;
  // None in a folder where everybody may put a socket: the password goes there in clear.
  constexpr const char* kUsual[] = {"/run/mysqld/mysqld.sock", "/var/lib/mysql/mysql.sock"};
  for (const char* path : kUsual)
    if (access(path, F_OK) == 0) return path;
  // Neither exists: the first goes on, so that the failure to connect names a path.
  return kUsual[0];
}

}  // namespace

void TMySqlVioPipe::Connect() {
  std::string path = server_;
  for (const char* thisMachine : {"", ".", "localhost", "127.0.0.1", "::1"})
    if (kelvorn::EqualsNoCase(server_, thisMachine)) path = DefaultPath();
  TSocketAddress address{};
  auto& local = reinterpret_cast<sockaddr_un&>(address.Storage);
  // The path needs room for a closing zero, which the zeroed address supplies: of 108 bytes, 107
  // can be used.
  if (!path.starts_with('/') || path.size() >= sizeof local.sun_path)
    throw SocketException(kelvorn::Format("Cannot connect to server on host '%s': not a local socket", path));
  local.sun_family = AF_UNIX;
  std::memcpy(local.sun_path, path.data(), path.size());
  address.Length = sizeof local;
  Open({address}, path);
}

}  // namespace rynx
