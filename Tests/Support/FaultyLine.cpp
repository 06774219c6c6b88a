#include "Support/FaultyLine.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "Support/TestServer.h"

namespace {

enum TCommand : char { kQuit = 1, kPing = 14, kLongData = 24, kCloseStatement = 25 };

constexpr const char* kErrors[] = {
    "\xFF\xBD\x04#40001Deadlock found",
    "\xFF\xB5\x04#HY000Lock wait timeout exceeded",
    "\xFF\x25\x05#70100Query execution was interrupted",
    "\xFF\x25\x05#70100Query execution was interrupted",
};

// Or else packets wait for the other side's acknowledgement.
void SendAtOnce(int socket) {
  const int on = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

int ConnectToServer() {
  const int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_in address{AF_INET, htons(TestServer().Port), {htonl(INADDR_LOOPBACK)}, {}};
  EXPECT_EQ(connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  SendAtOnce(server);
  return server;
}

void Send(TScriptedClient& server, std::string_view command) {
  server.NextNumber = 0;
  server.Send(command);
}

// A ping behind the command shows where the answer ends: there the numbers of the packets begin anew.
std::vector<std::string> Ask(TScriptedClient& server, std::string_view command) {
  Send(server, command);
  Send(server, std::string(1, kPing));
  std::vector<std::string> answer;
  do answer.push_back(server.Receive());
  while (server.NextNumber == static_cast<uint8_t>(answer.size() + 1));
  answer.pop_back();
  return answer;
}

}  // namespace

void TFaultyLine::Serve(TScriptedClient& client) {
  TScriptedClient server(ConnectToServer());
  SendAtOnce(client.Socket());
  for (std::string packet = "?"; packet[0] != 0;) {  // the login, until the server's OK
    client.Send(packet = server.Receive());
    if (packet[0] != 0 && packet != "\1\3") server.Send(client.Receive());
  }
  while (Pass(client.Receive(), client, server)) {
  }
}

bool TFaultyLine::Pass(const std::string& command, TScriptedClient& client, TScriptedClient& server) {
  if (command[0] == kQuit || command[0] == kLongData || command[0] == kCloseStatement) {  // which have no answer
    Send(server, command);
    return command[0] != kQuit;
  }
  const TLineFault fault = command[0] != kPing && --left_ == 0 ? fault_.load() : lfNone;
  if (fault == lfCutBeforeWork) return false;
  auto answer = fault <= lfKillOfAVictim ? std::vector<std::string>{kErrors[fault]} : Ask(server, command);
  if (fault == lfCutBehindWork) return false;
  const bool isLate = fault == lfDeadlockBehindRows && answer[0][0] > 0;  // the number of its columns
  if (isLate) answer.back() = kErrors[lfDeadlock];
  if (isLate || fault == lfDeadlock || fault == lfKillOfAVictim || (fault == lfKill && command.ends_with("COMMIT")))
    Ask(server, "\3ROLLBACK");
  for (const std::string& packet : answer) client.Send(packet);
  return true;
}
