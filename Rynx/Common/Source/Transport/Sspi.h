// Logins by who the user is to the system: Kerberos tickets, and Windows' NTLM. The system's GSSAPI library makes the
// tokens; it is opened by name, so the driver runs without it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace rynx {

enum class TSecurityProvider : uint8_t { spNegotiate, spKerberos, spNTLM };
using enum TSecurityProvider;

// The client's side of one exchange of tokens. Failures are thrown as Exception, in the library's words.
class TZnNTLMAuth {
 public:
  explicit TZnNTLMAuth(TSecurityProvider package = spNTLM) : package_(package) {}
  TZnNTLMAuth(const TZnNTLMAuth&) = delete;
  TZnNTLMAuth& operator=(const TZnNTLMAuth&) = delete;
  ~TZnNTLMAuth();

  std::string_view UsedProtocolName() const;

  // Finds the user's credentials.
  void Initialize();
  // Whose they are.
  std::string GetUserName();

  // The first token, for a Kerberos principal, or without one for the service "mysql" on the host.
  std::string StartAuthentication(std::string_view principal, std::string_view host);
  // The answer to the server's token; empty when there is nothing more to say.
  std::string FinishAuthentication(std::string_view token);

 private:
  const TSecurityProvider package_;
  void* credentials_ = nullptr;
  void* target_ = nullptr;
  void* context_ = nullptr;
};

}  // namespace rynx
