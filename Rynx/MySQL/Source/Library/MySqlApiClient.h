// The back ends that leave the talking to a library. The driver links neither: it is opened when it is first needed.
#pragma once

#include "Protocol/MySqlApi.h"

namespace rynx {

class TMySqlLibrary;

// Over the client library. A connect that asks for SSH, a tunnel or a proxy fails. With TLS the server's certificate
// has to be right in every respect, whatever the options would overlook. The library picks the address family and
// answers the plugins by itself: IPVersion and OnDialogAuthPlugin do not reach it.
class TMySQLAPIClient : public TMySQLAPI {
 public:
  explicit TMySQLAPIClient(std::string libraryName = "libmariadb.so.3") : libraryName_(std::move(libraryName)) {}

  std::string ClientVersion() const override;

 private:
  TLogin LogIn(const TMySqlOptions& options) const override;
  TMySqlLibrary& Library() const;
  virtual std::vector<std::string> StartArguments(const TMySqlOptions&) const { return {}; }

  std::string libraryName_;
};

// Over a server in this process. The first connect starts it with the options' EmbParams, and it runs until the
// process ends. It asks for no password and tells no statistics, and it has run a whole text and holds all its rows
// before the first one is seen.
class TMySQLAPIEmbedded final : public TMySQLAPIClient {
 public:
  explicit TMySQLAPIEmbedded(std::string libraryName = "libmariadbd.so.19")
      : TMySQLAPIClient(std::move(libraryName)) {}

  bool IsEmbedded() const override { return true; }

 private:
  std::vector<std::string> StartArguments(const TMySqlOptions& options) const override;
};

}  // namespace rynx
