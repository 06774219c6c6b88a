/*
 * Answers a Digest challenge with the value of an Authorization field. The scheme is cut off, the
 * parameters are read into a list, and the account, the server's nonce and the request are hashed
 * together into the response. Nothing is kept between calls: each answer has a new client nonce
 * and the count 1.
 */
#include "Http/HttpDigest.h"

#include "Crypto/Hash.h"
#include "Crypto/Random.h"
#include "Http/HttpParser.h"

namespace rynx {

using kelvorn::EqualsNoCase;
using kelvorn::Format;

namespace {

using TDigestHash = std::string (*)(const std::string&);

template <class THash>
std::string DigestHash(const std::string& text) {
  return kelvorn::BytesToHex(kelvorn::Digest<THash>(kelvorn::AsBytes(text)));
}

// The empty name means MD5, the default of the scheme. A null result makes DigestAuthenticate
// refuse the challenge.
TDigestHash HashOf(std::string_view algorithm) {
  if (algorithm.empty() || EqualsNoCase(algorithm, "MD5")) return DigestHash<kelvorn::THash_MD5>;
  if (EqualsNoCase(algorithm, "SHA-256")) return DigestHash<kelvorn::THash_SHA2_256>;
  if (EqualsNoCase(algorithm, "SHA-512-256")) return DigestHash<kelvorn::THash_SHA2_512_256>;
  return nullptr;
}

std::string Quoted(std::string_view text) {
  // Backslashes are doubled first; in the other order those put before the quotes would be doubled
  // too.
  return '"' + kelvorn::Replace(kelvorn::Replace(text, "\\", "\\\\"), "\"", "\\\"") + '"';
}

}  // namespace

std::optional<std::string> DigestAuthenticate(std::string_view challenge, const TKvNetworkCredential& credentials,
                                              TKvRequestMethod method, std::string_view target) {
  if (!EqualsNoCase(kelvorn::TakeToken(challenge, " "), "Digest")) return std::nullopt;
  const auto parameters = TKvHttpParser::ParseJSONArray(challenge);
  // The list may offer several, as in "auth,auth-int", and only the first counts.
  const std::string qop(kelvorn::TextBefore(parameters.GetName("qop"), ","));
  const std::string algorithm = parameters.GetName("algorithm");
  const TDigestHash hash = HashOf(algorithm);
  if (!EqualsNoCase(qop, "auth") || !hash) return std::nullopt;

  constexpr const char* kNonceCount = "00000001";
  const std::string realm = parameters.GetName("realm");
  const std::string nonce = parameters.GetName("nonce");
  const std::string clientNonce = hash(kelvorn::BytesToHex(kelvorn::TKvRandom::Random(16)));
  const std::string account = credentials.UserName + ":" + realm;
  // The server repeats this calculation, so nonce, count, client nonce and target must be the same
  // here as in the fields below.
  const std::string response = hash(Format("%s:%s:%s:%s:auth:%s", hash(account + ":" + credentials.Password), nonce,
                                           kNonceCount, clientNonce, hash(Format("%s:%s", NameOf(method), target))));

  // The hashed name replaces only the one that is sent; the response is still computed from the
  // plain one.
  const bool hidesUser = EqualsNoCase(parameters.GetName("userhash"), "true");
  std::string answer =
      Format("Digest username=%s, realm=%s, uri=%s, nonce=%s, qop=auth, nc=%s, cnonce=%s, response=%s, opaque=%s",
             Quoted(hidesUser ? hash(account) : credentials.UserName), Quoted(realm), Quoted(target), Quoted(nonce),
             kNonceCount, Quoted(clientNonce), Quoted(response), Quoted(parameters.GetName("opaque")));
  if (!algorithm.empty()) answer += ", algorithm=" + algorithm;  // without it a server takes MD5
  if (hidesUser) answer += ", userhash=true";
  return answer;
}

}  // namespace rynx
