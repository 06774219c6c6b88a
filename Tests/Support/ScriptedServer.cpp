#include "Support/ScriptedServer.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>

namespace {

struct TClientGone {};

constexpr uint16_t kStatus = 2;           // autocommit
constexpr uint8_t kChallengeLength = 21;  // with the closing zero byte

std::string Integer(uint64_t value, int bytes) {
  return {reinterpret_cast<const char*>(&value), size_t(bytes)};
}

std::string Text(std::string_view text) {
  if (text.size() < 251) return Integer(text.size(), 1).append(text);
  return "\xFC" + Integer(text.size(), 2).append(text);
}

}  // namespace

std::string TGreeting::Packet() const {
  const std::string zero(1, '\0');
  return Integer(Protocol, 1) + Version + zero + Integer(1, 4) + Challenge.substr(0, 8) + zero +
         Integer(Capabilities, 2) + Integer(45, 1) + Integer(kStatus, 2) + Integer(Capabilities >> 16, 2) +
         Integer(kChallengeLength, 1) + std::string(10, '\0') + Challenge.substr(8) + zero + Plugin + zero;
}

std::string OkPacket() {
  return std::string(3, '\0') + Integer(kStatus, 2) + Integer(0, 2);
}

std::string EofPacket() {
  return "\xFE" + Integer(0, 2) + Integer(kStatus, 2);
}

std::string ColumnPacket(std::string_view name, uint8_t type) {
  return Text("def") + Text("") + Text("t") + Text("t") + Text(name) + Text(name) + Integer(12, 1) + Integer(45, 2) +
         Integer(1024, 4) + Integer(type, 1) + Integer(0, 5);
}

std::string RowPacket(const std::vector<std::string_view>& values) {
  std::string row;
  for (const std::string_view value : values) row += Text(value);
  return row;
}

TScriptedClient::~TScriptedClient() {
  close(socket_);
}

std::string TScriptedClient::ReceiveBytes(size_t count) {
  std::string bytes(count, '\0');
  for (size_t done = 0; done < count;) {
    const ssize_t came =
        tls_ ? SSL_read(Tls(), &bytes[done], count - done) : recv(socket_, &bytes[done], count - done, 0);
    if (came <= 0) throw TClientGone();
    done += came;
  }
  return bytes;
}

void TScriptedClient::SendBytes(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t sent =
        tls_ ? SSL_write(Tls(), bytes.data(), bytes.size()) : send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent <= 0) throw TClientGone();
    bytes.remove_prefix(sent);
  }
}

std::string TScriptedClient::Receive() {
  const std::string header = ReceiveBytes(4);
  uint32_t length;
  std::memcpy(&length, header.data(), 4);
  NextNumber = header[3] + 1;
  return ReceiveBytes(length & 0xFFFFFF);
}

void TScriptedClient::Expect(std::string_view payload) {
  EXPECT_EQ(Receive(), payload);
}

void TScriptedClient::Send(std::string_view payload) {
  SendBytes((Integer(payload.size(), 3) + Integer(NextNumber++, 1)).append(payload));
}

std::string TScriptedClient::Login(const TGreeting& greeting) {
  Send(greeting.Packet());
  std::string login = Receive();
  Send(OkPacket());
  return login;
}

void TScriptedClient::ServeUntilQuit() {
  while (Receive() != "\1") Send(OkPacket());
}

bool TScriptedClient::StartTls(const std::string& certificates, const std::string& key,
                               const std::function<void(SSL*)>& prepare) {
  sigset_t brokenPipe;  // OpenSSL writes without MSG_NOSIGNAL
  sigemptyset(&brokenPipe);
  sigaddset(&brokenPipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);

  static SSL_CTX* const context = SSL_CTX_new(TLS_server_method());  // one for all, so that sessions can be resumed
  tls_.reset(SSL_new(context), SSL_free);
  SSL_set_security_level(Tls(), 0);
  EXPECT_EQ(SSL_use_certificate_chain_file(Tls(), certificates.c_str()), 1) << certificates;
  EXPECT_EQ(SSL_use_PrivateKey_file(Tls(), key.c_str(), SSL_FILETYPE_PEM), 1) << key;
  SSL_set_fd(Tls(), socket_);
  if (prepare) prepare(Tls());
  return SSL_accept(Tls()) == 1;
}

void TScriptedClient::StopTls() {
  if (SSL_shutdown(Tls()) != 1 && SSL_shutdown(Tls()) != 1) throw TClientGone();
  tls_.reset();
}

void TScriptedClient::StaySilent() {
  char ignored[4096];
  while (recv(socket_, ignored, sizeof ignored, 0) > 0) {
  }
}

void TScriptedClient::Close() {
  shutdown(socket_, SHUT_RDWR);
}

void TScriptedClient::Reset() {
  const sockaddr nobody{AF_UNSPEC, {}};
  connect(socket_, &nobody, sizeof nobody);
}

TScriptedServer::TScriptedServer(std::vector<TScript> scripts, const std::string& path) {
  if (path.empty()) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t length = sizeof address;
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), length), 0);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
    port_ = ntohs(address.sin_port);
  } else {
    listener_ = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{AF_UNIX, {}};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0) << strerror(errno);
  }
  EXPECT_EQ(listen(listener_, 16), 0);

  acceptor_ = std::thread([this, scripts = std::move(scripts)] {
    for (const TScript& script : scripts) {
      const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
      if (socket < 0) return;
      TScriptedClient& client = clients_.emplace_back(socket);
      threads_.emplace_back([script, &client] {
        try {
          script(client);
        } catch (const TClientGone&) {
          ADD_FAILURE() << "the client went away in the middle of its script";
        }
        client.Close();
      });
    }
  });
}

TScriptedServer::~TScriptedServer() {
  shutdown(listener_, SHUT_RDWR);
  acceptor_.join();
  for (TScriptedClient& client : clients_) client.Close();
  for (std::thread& thread : threads_) thread.join();
  close(listener_);
}
