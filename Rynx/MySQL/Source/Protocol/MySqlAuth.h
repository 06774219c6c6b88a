// Proving who we are: the authentication plugins that servers ask for.
#pragma once

#include <optional>
#include <string>

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlNet.h"
#include "Transport/Sspi.h"

namespace rynx {

// How a plugin wants to be answered; many names share one way.
enum class TAuthFamily : uint8_t {
  afNone,
  afNative,
  afOld,
  afClear,
  afSha256,
  afCachingSha2,
  afWindows,
  afGssApi,
  afDialog
};
using enum TAuthFamily;

// What keeps others from reading the login.
enum class TPrivacy : uint8_t { prNone, prLocalSocket, prTls };
using enum TPrivacy;

class TAuthentication {
 public:
  // The plugin and its challenge as the greeting names them.
  TAuthentication(const TMySqlOptions& options, TPrivacy privacy, const std::string& serverVersion,
                  std::string plugin, std::string challenge);

  const std::string& Plugin() const { return plugin_; }

  // The part of the login packet that answers the greeting. Empty leaves it to the server to ask again.
  std::string LoginAnswer() const;

  // Answers the server until it accepts the login; its refusal is thrown.
  void Finish(TMySqlNet& net);

 private:
  void SetPlugin(std::string name);
  std::string Answer() const;
  std::string AnswerSwitch(TPacketReader request);
  std::string StartTokens(std::string_view request);
  std::string AnswerMoreData(std::string_view data) const;
  std::string AnswerQuestion(std::string_view question) const;

  const TMySqlOptions& options_;
  const TPrivacy privacy_;
  const std::string& serverVersion_;
  std::string plugin_;
  TAuthFamily family_;
  std::string challenge_;
  std::optional<TZnNTLMAuth> tokens_;  // while a plugin of the system's is in force
};

}  // namespace rynx
