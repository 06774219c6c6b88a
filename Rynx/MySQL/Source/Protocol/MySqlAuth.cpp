/*
 * Turns the server's choice of plugin and challenge into the bytes that prove the login. The
 * plugin's name is reduced to a family, and Answer builds the reply for that family from the
 * password and the challenge. LoginAnswer gives the reply that goes along with the login packet;
 * Finish then reads packets in a loop in which the server may switch the plugin, ask for more or
 * send tokens, until it says OK. A switch replaces plugin, family, challenge and tokens together,
 * so later replies follow the latest request.
 */
#include "Protocol/MySqlAuth.h"

#include "Base/Text.h"
#include "Crypto/Hash.h"
#include "Crypto/Key.h"
#include "Protocol/MySqlTransport.h"

namespace rynx {
namespace {

using kelvorn::AsBytes;
using kelvorn::AsText;
using kelvorn::Digest;

constexpr size_t kChallengeSize = 20;

// A plugin belongs to the first family whose word is in its name.
constexpr struct {
  // Has to be lower case, since FamilyOf lowers the plugin's name and not this.
  std::string_view Word;
  TAuthFamily Family;
} kFamilies[] = {
    {"native", afNative},
    {"old", afOld},
    {"clear", afClear},
    {"sha256", afSha256},
    {"caching_sha2", afCachingSha2},
    {"windows", afWindows},
    {"gssapi", afGssApi},
    {"dialog", afDialog},
};

// "caching_sha2_password" does not contain "sha256" and so reaches its own row. A name without a
// match, the empty one too, gives afNone.
TAuthFamily FamilyOf(std::string_view plugin) {
  const std::string name = kelvorn::ToLower(plugin);
  for (const auto& family : kFamilies)
    if (name.find(family.Word) != name.npos) return family.Family;
  return afNone;
}

template <size_t kSize>
std::string Xor(const std::array<uint8_t, kSize>& a, const std::array<uint8_t, kSize>& b) {
  std::string result(kSize, '\0');
  for (size_t i = 0; i < kSize; ++i) result[i] = static_cast<char>(a[i] ^ b[i]);
  return result;
}

// Gives SHA1(password) XOR SHA1(challenge + SHA1(SHA1(password))). The server keeps only the
// double hash: with it the server undoes the XOR, hashes the result once more and compares.
std::string NativeScramble(std::string_view password, std::string_view challenge) {
  using kelvorn::THash_SHA1;
  const auto hash = Digest<THash_SHA1>(AsBytes(password));
  return Xor(hash, Digest<THash_SHA1>(AsBytes(challenge), Digest<THash_SHA1>(hash)));
}

// The same idea with 32-byte hashes, but here the double hash comes before the challenge.
std::string CachingSha2Scramble(std::string_view password, std::string_view challenge) {
  using kelvorn::THash_SHA2_256;
  const auto hash = Digest<THash_SHA2_256>(AsBytes(password));
  return Xor(hash, Digest<THash_SHA2_256>(Digest<THash_SHA2_256>(hash), AsBytes(challenge)));
}

// The scramble of servers before 4.1, still in use for accounts from that time.
class TOldScramble {
 public:
  // Only the first eight bytes of the challenge count, even where the greeting gave twenty.
  TOldScramble(std::string_view password, std::string_view challenge) {
    const THash a = HashOf(password);
    const THash b = HashOf(challenge.substr(0, kSize));
    first_ = (a.First ^ b.First) % kModulus;
    second_ = (a.Second ^ b.Second) % kModulus;
  }

  // Nine draws in a fixed order: eight letters from 64 to 94, then a ninth that is XORed into
  // each. As a draw is 0 to 30, it touches only the low five bits, so the results stay within 64
  // to 95. None is zero, which the zero that Answer puts at the end relies on.
  std::string Make() {
    std::string result;
    for (size_t i = 0; i < kSize; ++i) result += static_cast<char>(Next() + 64);
    const char extra = Next();
    for (char& c : result) c = static_cast<char>(c ^ extra);
    return result;
  }

 private:
  static constexpr size_t kSize = 8;
  static constexpr uint32_t kModulus = 0x3FFFFFFF;

  struct THash {
    uint32_t First, Second;
  };

  static THash HashOf(std::string_view text) {
    uint32_t first = 1345345333, second = 0x12345671, sum = 7;
    for (const unsigned char c : text) {
      // Blanks and tabs do not count, so "a b" and "ab" have the same hash.
      if (c == ' ' || c == '\t') continue;
      first ^= ((first & 63) + sum) * c + (first << 8);
      second += (second << 8) ^ first;
      sum += c;
    }
    return {first & 0x7FFFFFFF, second & 0x7FFFFFFF};
  }

  char Next() {
    first_ = (first_ * 3ull + second_) % kModulus;
    second_ = (first_ + second_ + 33ull) % kModulus;
    return static_cast<char>(static_cast<double>(first_) / kModulus * 31);
  }

  uint32_t first_, second_;
};

std::string WithZero(std::string_view text) {
  return std::string(text) + '\0';
}

}  // namespace

TAuthentication::TAuthentication(const TMySqlOptions& options, TPrivacy privacy, const std::string& serverVersion,
                                 std::string plugin, std::string challenge)
    : options_(options), privacy_(privacy), serverVersion_(serverVersion), challenge_(std::move(challenge)) {
  SetPlugin(std::move(plugin));
}

// Name and family change together, and a token exchange of the former plugin ends here; otherwise
// Finish would feed it the packets of the new one.
void TAuthentication::SetPlugin(std::string name) {
  plugin_ = std::move(name);
  family_ = FamilyOf(plugin_);
  tokens_.reset();
}

// Families that must first hear a request from the server send nothing yet. This also keeps afNone
// away from Answer, which would throw before the server could name another plugin.
std::string TAuthentication::LoginAnswer() const {
  const bool needsSwitch = family_ == afNone || family_ == afWindows || family_ == afGssApi || family_ == afDialog;
  return options_.Password.empty() || needsSwitch ? "" : Answer();
}

std::string TAuthentication::Answer() const {
  const std::string& password = options_.Password;
  switch (family_) {
    case afNative:
      return password.empty() ? "" : NativeScramble(password, challenge_);
    case afOld:
      return password.empty() ? "" : WithZero(TOldScramble(password, challenge_).Make());
    case afClear:
      return WithZero(password);
    case afSha256:
      return password.empty() || privacy_ == prTls ? WithZero(password) : "\x01";  // asks for the server's public key
    case afCachingSha2:
      return password.empty() ? WithZero("") : CachingSha2Scramble(password, challenge_);
    case afDialog:
      return challenge_.empty() ? WithZero(password) : AnswerQuestion(challenge_);  // PAM begins without a question
    default:
      throw EMySqlException(0, kelvorn::Format("Unsupported auth method: %s", plugin_));
  }
}

// The order of the tests matters: a switch is followed even while tokens are being exchanged, and
// tokens come before the family is looked at. A dialog question is passed on whole, because the
// byte read as `kind` is part of it.
void TAuthentication::Finish(TMySqlNet& net) {
  TPacketBuffer packet;
  for (;;) {
    net.ReceiveAnswer(packet);
    TPacketReader reader(packet.View());
    const auto kind = reader.Read<uint8_t>();
    if (kind == kOk) return;

    if (kind == kEnd && reader.Left() == 0) {  // how servers without plugins ask for the old password
      SetPlugin("mysql_old_password");
      net.Send(Answer());
    } else if (kind == kEnd) {
      net.Send(AnswerSwitch(reader));
    } else if (tokens_) {
      // Some servers mark a token as more data, others send it as it is.
      const std::string answer =
          tokens_->FinishAuthentication(kind == kMoreAuthData ? reader.TakeRest() : packet.View());
      if (!answer.empty()) net.Send(answer);
    } else if (family_ == afDialog) {
      net.Send(AnswerQuestion(packet.View()));
    } else if (kind == kMoreAuthData && (family_ == afSha256 || family_ == afCachingSha2)) {
      constexpr std::string_view kRemembered = "\x03";  // the password was right; OK follows
      if (const auto data = reader.TakeRest(); data != kRemembered) net.Send(AnswerMoreData(data));
    } else {
      throw EMySqlException(0, kelvorn::Format("Unknown paket type: %s", std::to_string(kind)));
    }
  }
}

std::string TAuthentication::AnswerSwitch(TPacketReader request) {
  // SetPlugin drops the old tokens, so it has to run before StartTokens makes new ones.
  SetPlugin(std::string(request.ReadString()));
  challenge_ = request.TakeRest();
  if (family_ == afWindows || family_ == afGssApi) return StartTokens(challenge_);
  // A 21-byte challenge becomes 20; a shorter one keeps its length, as resizing it to 20 would pad
  // it with zeros. A dialog keeps everything, for its challenge is the first question.
  if (family_ != afDialog) challenge_.resize(std::min(challenge_.size(), kChallengeSize));  // less the ending zero
  return Answer();
}

// A Kerberos ticket is for one principal, which the request begins with.
std::string TAuthentication::StartTokens(std::string_view request) {
  const bool isKerberos = family_ == afGssApi;
  const std::string_view principal = isKerberos ? request.substr(0, request.find('\0')) : "";
  const bool isHere = options_.Host.empty() || UsesLocalSocket(options_);
  // tokens_ stays filled after the first token, which makes Finish hand the following packets to
  // it.
  return tokens_.emplace(isKerberos ? spKerberos : spNTLM)
      .StartAuthentication(principal, isHere ? "localhost" : options_.Host);
}

// The server wants the password itself, which travels under its public key where nothing else hides it.
std::string TAuthentication::AnswerMoreData(std::string_view data) const {
  constexpr std::string_view kWantsPassword = "\x04";
  constexpr std::string_view kAskForKey = "\x02";
  if (family_ == afCachingSha2 && data == kWantsPassword)
    return privacy_ == prNone ? std::string(kAskForKey) : WithZero(options_.Password);
  if (challenge_.empty()) throw EMySqlException(2027);

  // From here on the data is taken as the public key. The password and its ending zero are XORed
  // with the challenge, repeated as needed: with 20 bytes, byte 20 of the password meets byte 0
  // again.
  std::string password = WithZero(options_.Password);
  for (size_t i = 0; i < password.size(); ++i)
    password[i] = static_cast<char>(password[i] ^ challenge_[i % challenge_.size()]);
  const auto version = ParseMySQLVersion(serverVersion_);
  // Compared part by part: 8.0.3 and 8.0.4 count as old, 8.0.5 does not. The afSha256 family gets
  // OAEP with any version.
  const bool isOldPadding =
      family_ == afCachingSha2 && std::tie(version.Major, version.Minor, version.Release) <= std::make_tuple(8, 0, 4);
  const auto key = kelvorn::TKvKey::Public(AsBytes(data));
  return std::string(AsText(key.Encrypt(AsBytes(password), isOldPadding ? kelvorn::pmPKCS2 : kelvorn::pmOAEP)));
}

std::string TAuthentication::AnswerQuestion(std::string_view question) const {
  // An empty question becomes kind 0 and is refused below, so substr(1) has a first byte to skip.
  const int kind = question.empty() ? 0 : question[0];
  if (kind != 4 && kind != 5)  // a password is asked for; 5 is the last question
    throw EMySqlException(0, kelvorn::Format("Authentication plugin %s reported error: %s", plugin_,
                                             "Unsupported dialog plugin question: " + std::to_string(kind)));
  TPacketReader reader(question.substr(1));
  return WithZero(options_.OnDialogAuthPlugin ? options_.OnDialogAuthPlugin(std::string(reader.ReadString()))
                                              : options_.Password);
}

}  // namespace rynx
