// The small values that describe an HTTP request.
#pragma once

#include <string_view>

#include "Transport/Options.h"

namespace rynx {

struct TKvVersion {
  int32_t Major = 0;
  int32_t Minor = 0;
  int32_t Build = -1;  // these two are -1 where they are not given
  int32_t Revision = -1;

  // Two to four numbers with points between them. Throws EConvertError.
  static TKvVersion Parse(std::string_view text);
  std::string ToString() const;

  auto operator<=>(const TKvVersion&) const = default;
  bool IsEqual(const TKvVersion& other) const { return *this == other; }
};

enum class TKvWebAuthenticationType : uint8_t { watBasic, watDigest, watOther };
using enum TKvWebAuthenticationType;

struct TKvNetworkCredential {
  std::string UserName{};
  std::string Password{};
  std::string Domain{};
  TKvWebAuthenticationType AuthenticationType = watBasic;
};

struct TKvWebProxy {
  std::string Address{};  // empty: none
  int32_t Port = 8080;
  TKvNetworkCredential Credentials{};
  TZnSocksVersion SocksVersion = svNoSocks;

  // A request speaks with such a proxy itself; a SOCKS proxy is left to the transport.
  bool IsHttp() const { return !Address.empty() && SocksVersion == svNoSocks; }
};

enum class TKvRequestCacheLevel : uint8_t { clDefault, clNoCacheNoStore, clReload };
using enum TKvRequestCacheLevel;

struct TKvRequestCachePolicy {
  TKvRequestCacheLevel Level = clDefault;
};

enum class TKvRequestMethod : uint8_t {
  rmGET,
  rmHEAD,
  rmOPTIONS,
  rmPOST,
  rmPUT,
  rmDELETE,
  rmTRACE,
  rmCONNECT,
  rmPATCH
};
using enum TKvRequestMethod;

constexpr std::string_view NameOf(TKvRequestMethod method) {
  constexpr std::string_view kNames[] = {"GET",    "HEAD",  "OPTIONS", "POST", "PUT",
                                         "DELETE", "TRACE", "CONNECT", "PATCH"};
  return kNames[static_cast<size_t>(method)];
}
constexpr bool CarriesBody(TKvRequestMethod method) {
  return method != rmGET && method != rmHEAD && method != rmCONNECT;
}

}  // namespace rynx
