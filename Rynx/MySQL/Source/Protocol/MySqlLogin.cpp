/*
 * Carries a new connection from the server's greeting to an accepted login. LogIn reads the
 * greeting, settles the capabilities, starts TLS if it is asked for, and only then sends the
 * user's name with the first answer; TAuthentication builds that answer and sees the exchange
 * through. The capabilities decide the form of the login packet, so they have to be settled before
 * any of it is written.
 */
#include "Protocol/MySqlLogin.h"

#include "Protocol/MySqlAuth.h"
#include "Protocol/MySqlTransport.h"

namespace rynx {
namespace {

struct TGreeting {
  std::string Plugin;
  std::string Challenge;
};

// Old servers send less; what is missing keeps its default.
TGreeting ReadGreeting(std::string_view packet, TLogin& login) {
  TGreeting greeting;
  TPacketReader reader(packet);
  constexpr int kProtocol = 10;
  if (const int version = reader.Read<uint8_t>(); version != kProtocol)
    throw EMySqlException(2007, {}, {version, kProtocol});
  login.ServerVersion = reader.ReadString();
  login.ThreadId = reader.Read<uint32_t>();
  greeting.Challenge = reader.Take(8);
  reader.Read<uint8_t>();
  if (reader.Left() >= 2) login.Capabilities = reader.Read<uint16_t>();
  // A guess from the capabilities, which stands unless the server names a plugin further down.
  greeting.Plugin = login.Capabilities & capSecureConnection ? "mysql_native_password" : "mysql_old_password";
  // 1 + 2 + 2 + 1 + 10 bytes are read before the rest of the challenge.
  if (reader.Left() < 16) return greeting;

  reader.Read<uint8_t>();  // the server's character set
  login.Status = reader.Read<uint16_t>();
  login.Capabilities |= reader.Read<uint16_t>() << 16;
  const size_t challengeSize = reader.Read<uint8_t>();
  reader.Take(10);
  // The second part of the challenge is 12 bytes and a zero, whatever the size says beyond that.
  const auto rest = reader.Take(std::min(reader.Left(), std::max<size_t>(challengeSize, 21) - 8));
  // Drops the ending zero, so the whole challenge is 8 + 12 = 20 bytes.
  greeting.Challenge += rest.substr(0, 12);
  if (login.Capabilities & capPluginAuth) greeting.Plugin = reader.ReadString();
  return greeting;
}

uint32_t ChooseCapabilities(const TMySqlOptions& options, uint32_t server) {
  uint32_t wanted = capLongPassword | capFoundRows | capLongFlag | capConnectWithDb | capLocalFiles |
                    capTransactions | capMultiStatements | capMultiResults;
  if (options.Interactive) wanted |= capInteractive;
  if (options.SSL.Enabled) wanted |= capSSL;
  uint32_t whereKnown = capProtocol41 | capSecureConnection | capPluginAuth | capLongAuthAnswer;
  if (options.Compress) whereKnown |= capCompress;
  // The first group is sent whatever the server offers; the second is claimed only as far as the
  // server knows it too.
  return wanted | (server & whereKnown);
}

// All that is sent before TLS runs: it names nobody.
std::string LoginHead(const TMySqlOptions& options, uint32_t capabilities) {
  std::string packet;
  if (capabilities & capProtocol41) {
    constexpr uint8_t kLatin1 = 8;
    const uint16_t charset = GetCharsetNumber(options.Charset);
    AppendInt<uint32_t>(packet, capabilities);
    AppendInt<uint32_t>(packet, TMySqlNet::kMaxPacketSize);
    AppendInt<uint8_t>(packet, charset == 0 ? kLatin1 : charset);
    packet.append(23, '\0');
  } else {
    AppendInt<uint16_t>(packet, capabilities);
    packet.append(3, '\0');
  }
  return packet;
}

void SendLogin(TMySqlNet& net, const TMySqlOptions& options, uint32_t capabilities,
               const TAuthentication& authentication) {
  std::string packet = LoginHead(options, capabilities);
  packet.append(options.User).push_back('\0');
  const std::string answer = authentication.LoginAnswer();
  // Without capSecureConnection the answer has no length and ends with its own zero. An empty one
  // is then written as length 0, which serves as that zero.
  if (capabilities & capSecureConnection || answer.empty()) AppendFieldLength(packet, answer.size());
  packet += answer;
  packet.append(options.Database).push_back('\0');
  if (capabilities & capPluginAuth) packet.append(authentication.Plugin()).push_back('\0');
  net.Send(packet);
}

}  // namespace

TLogin LogIn(const TMySqlOptions& options) {
  auto [vio, hostInfo] = OpenTransport(options, TDeadline::OfSeconds(options.ConnectTimeout));
  TLogin login(std::move(vio));
  login.HostInfo = hostInfo;
  TPacketBuffer packet;
  login.Net.ReceiveAnswer(packet);
  const TGreeting greeting = ReadGreeting(packet.View(), login);

  const uint32_t capabilities = ChooseCapabilities(options, login.Capabilities);
  login.Capabilities &= capabilities;
  if (options.SSL.Enabled) {
    // Without this the login would go on in the clear although TLS was asked for.
    if (!(login.Capabilities & capSSL)) throw EMySqlException(2026, "The server does not offer TLS");
    login.Net.Send(LoginHead(options, capabilities));
    StartTls(login.Net.Vio());
  }

  // Has to come after StartTls, as IsSecure could not tell of TLS before.
  const TPrivacy privacy = login.Net.Vio().IsSecure() ? prTls : UsesLocalSocket(options) ? prLocalSocket : prNone;
  TAuthentication authentication(options, privacy, login.ServerVersion, greeting.Plugin, greeting.Challenge);
  SendLogin(login.Net, options, capabilities, authentication);
  authentication.Finish(login.Net);
  // The login itself is exchanged in plain packets; frames begin after the server's OK.
  if (login.Capabilities & capCompress) login.Net.UseCompression();
  // Lifts the connect time-out, which would otherwise cut into the session's later work.
  login.Net.Vio().SetDeadline({});
  return login;
}

}  // namespace rynx
