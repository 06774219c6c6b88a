// From nothing to a session: the way to the server, its greeting, and our login.
#pragma once

#include <string>

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlNet.h"

namespace rynx {

struct TLogin {
  explicit TLogin(std::unique_ptr<TZnVio> vio) : Net(std::move(vio)) {}

  TMySqlNet Net;
  std::string HostInfo;
  std::string ServerVersion;
  uint32_t ThreadId = 0;
  uint32_t Capabilities = 0;  // what both sides can do
  uint16_t Status = stAutocommit;
  bool HasBinaryRows = true;  // in the answers of prepared statements
};

// The connect time-out is for all of it, however the server spends the time.
TLogin LogIn(const TMySqlOptions& options);

}  // namespace rynx
