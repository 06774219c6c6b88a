// A web server or proxy that answers as a test tells it to.
#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include <condition_variable>
#include <mutex>

#include "Base/Text.h"
#include "Http/HttpRequest.h"
#include "Support/ScriptedServer.h"
#include "Support/TcpPair.h"
#include "Support/TestServer.h"

// The fields stand right before Content-Length, so each of them must bring its own line end.
// Answer("200 OK", "hi") gives a head that ends with "Content-Length: 2".
inline std::string Answer(std::string_view status, std::string_view body = {}, std::string_view fields = {}) {
  return kelvorn::Format("HTTP/1.1 %s\r\n%sContent-Length: %d\r\n\r\n%s", status, fields, body.size(), body);
}

inline bool Has(std::string_view text, std::string_view part) {
  return text.find(part) != text.npos;
}

inline bool StartTls(TScriptedClient& client) {
  return client.StartTls(TestServer().Certificates + "/server.pem", TestServer().Certificates + "/server.key");
}

inline std::string TestAuthority() {
  return TestServer().Certificates + "/ca.pem";
}

class TWebPeer {
 public:
  // Gets each request as it has come, head and body, on a thread for each connection.
  using THandler = std::function<void(const std::string& request, TScriptedClient& client)>;

  explicit TWebPeer(THandler handler, bool isSecure = false)
      : handler_(std::move(handler)),
        isSecure_(isSecure),
        server_(std::vector<TScriptedServer::TScript>(100, [this](TScriptedClient& client) { Serve(client); })) {}
  // These answers one after the other, and the last one from then on.
  explicit TWebPeer(std::vector<std::string> answers, bool isSecure = false)
      : TWebPeer(
            [this, answers](const std::string&, TScriptedClient& client) {
              // Serve stores a request before it calls the handler, so the count is at least 1
              // here. It runs over all connections: with two answers, the third request gets index
              // min(3, 2) - 1 = 1. The list must not be empty.
              client.SendBytes(answers[std::min(Requests().size(), answers.size()) - 1]);
            },
            isSecure) {}

  int Port() const { return server_.Port(); }
  std::string Url(std::string_view path = "/", std::string_view host = "127.0.0.1") const {
    return kelvorn::Format("%s://%s:%d%s", isSecure_ ? "https" : "http", host, Port(), path);
  }

  int Connections() const { return connections_; }
  // Those so far that have this text.
  std::vector<std::string> Requests(std::string_view part = {}) const {
    const std::lock_guard guard(lock_);
    std::vector<std::string> found;
    std::ranges::copy_if(requests_, std::back_inserter(found), [&](auto& request) { return Has(request, part); });
    return found;
  }
  // Returns at once if such a request has already come, and otherwise waits without a time limit.
  void AwaitRequest(std::string_view part) const {
    std::unique_lock guard(lock_);
    hasCome_.wait(guard, [&] { return std::ranges::any_of(requests_, [&](auto& r) { return Has(r, part); }); });
  }

 private:
  // Reads byte by byte, so that nothing behind the request is taken from the connection. The head
  // stays in the text, and its last newline lets "\n0\r\n\r\n" match a chunked body without any
  // chunks too.
  static std::string ReceiveRequest(TScriptedClient& client) {
    std::string request;
    const auto receiveUpTo = [&](std::string_view end) {
      while (!request.ends_with(end)) request += client.ReceiveBytes(1);
    };
    receiveUpTo("\r\n\r\n");
    if (const size_t at = request.find("Content-Length: "); at != request.npos)
      request += client.ReceiveBytes(std::stoul(request.substr(at + 16)));
    else if (Has(request, "Transfer-Encoding: chunked"))
      receiveUpTo("\n0\r\n\r\n");
    return request;
  }

  // The loop has no exit of its own: an exception from reading or from the handler ends the
  // connection. A failed TLS handshake still counts as a connection.
  void Serve(TScriptedClient& client) try {
    ++connections_;
    const int on = 1;
    setsockopt(client.Socket(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (isSecure_ && !StartTls(client)) return;
    for (;;) {
      const std::string request = ReceiveRequest(client);
      {
        // The lock must be gone before the handler runs, because the handler may call Requests(),
        // which takes the same mutex.
        const std::lock_guard guard(lock_);
        requests_.push_back(request);
        hasCome_.notify_all();
      }
      handler_(request, client);
    }
  } catch (...) {  // the client of a web server leaves when it pleases
  }

  const THandler handler_;
  const bool isSecure_;
  mutable std::mutex lock_;
  mutable std::condition_variable hasCome_;
  std::vector<std::string> requests_;
  std::atomic<int> connections_ = 0;
  // Declared last, so that the members its scripts use are constructed before it and destroyed
  // after it.
  TScriptedServer server_;
};
