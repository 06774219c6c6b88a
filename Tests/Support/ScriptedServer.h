// A MySQL server that says what a test tells it to: for all that a real one never does.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

struct ssl_st;

// The packet with which a server opens the conversation (protocol 10).
struct TGreeting {
  std::string Version = "8.0.36";
  uint32_t Capabilities = 0x000FA28F;  // protocol 4.1, plugins, several results; neither TLS nor compression
  std::string Plugin = "mysql_native_password";
  std::string Challenge = "0123456789abcdefghij";
  uint8_t Protocol = 10;

  std::string Packet() const;
};

// Payloads of the usual answers.
std::string OkPacket();
std::string EofPacket();
std::string ColumnPacket(std::string_view name, uint8_t type);
std::string RowPacket(const std::vector<std::string_view>& values);

// One connection, seen from the server. A client that goes away while something is expected of it fails the test and
// ends the script.
class TScriptedClient {
 public:
  explicit TScriptedClient(int socket) : socket_(socket) {}
  ~TScriptedClient();
  TScriptedClient(const TScriptedClient&) = delete;

  // Packets, numbered by themselves.
  std::string Receive();
  void Expect(std::string_view payload);
  void Send(std::string_view payload);
  // Greets, accepts whatever login comes, and returns it.
  std::string Login(const TGreeting& greeting = {});
  // Answers every command with OK until the client says goodbye.
  void ServeUntilQuit();

  // Bytes as they are.
  std::string ReceiveBytes(size_t count);
  void SendBytes(std::string_view bytes);

  // Shakes hands, with the certificates and the key in these files; from then on all travels in TLS. False when the
  // client refuses. `prepare` may change what is offered.
  bool StartTls(const std::string& certificates, const std::string& key,
                const std::function<void(ssl_st*)>& prepare = {});
  // Both sides say goodbye, and the connection is plain again.
  void StopTls();
  ssl_st* Tls() const { return tls_.get(); }
  int Socket() const { return socket_; }

  // Until the client closes the connection, or the test ends.
  void StaySilent();
  void Close();
  // As when the server's machine has forgotten the connection.
  void Reset();

  uint8_t NextNumber = 0;  // of the next packet to send

 private:
  int socket_;
  std::shared_ptr<ssl_st> tls_;
};

class TScriptedServer {
 public:
  using TScript = std::function<void(TScriptedClient&)>;

  // One script for each connection, in the order in which they come; its end closes the connection. Listens on a free
  // port of 127.0.0.1, or on a local socket with this path.
  explicit TScriptedServer(std::vector<TScript> scripts, const std::string& path = {});
  ~TScriptedServer();

  int Port() const { return port_; }

 private:
  int listener_;
  int port_ = 0;
  std::list<TScriptedClient> clients_;
  std::vector<std::thread> threads_;
  std::thread acceptor_;
};
