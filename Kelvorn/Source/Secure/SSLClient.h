// The client's side of TLS, over any link. OpenSSL does the work.
#pragma once

#include <memory>
#include <optional>

#include "Secure/Link.h"
#include "Secure/SSLOptions.h"

struct ssl_ctx_st;
struct ssl_session_st;
struct ssl_st;

namespace kelvorn {

// Options with their certificates decoded. Any number of clients, on any threads, may share one.
class TKvSSLContext {
 public:
  // Throws EKvError for a certificate or key that is none.
  explicit TKvSSLContext(TKvSSLClientOptions options);

  const TKvSSLClientOptions& Options() const { return options_; }
  // Whether the options name authorities, so that the system's do not count.
  bool HasOwnAuthorities() const { return hasOwnAuthorities_; }
  ssl_ctx_st* Handle() const { return handle_.get(); }

 private:
  void LoadAuthorities();
  void LoadOwnCertificate();

  TKvSSLClientOptions options_;
  std::shared_ptr<ssl_ctx_st> handle_;
  bool hasOwnAuthorities_ = false;
};

// What a later handshake needs to go on with a session. Copies share it.
class TKvSSLSessionInfo {
 public:
  TKvSSLProtocol Protocol() const;
  // The server has given it an id or a ticket. In TLS 1.3 tickets come with the first bytes that are read.
  bool IsResumable() const;

 private:
  friend class TKvSSLClient;
  std::shared_ptr<ssl_session_st> session_;
};

// One TLS connection, for one thread at a time. Destroying it sends nothing.
class TKvSSLClient {
 public:
  // Shakes hands with the peer of the link, whose certificate must be for `hostName`; a session that is given is
  // offered for resumption. Throws EKvError.
  TKvSSLClient(std::shared_ptr<const TKvSSLContext> context, TKvLink link, const std::string& hostName,
               const std::optional<TKvSSLSessionInfo>& session = {});
  TKvSSLClient(const TKvSSLClient&) = delete;
  TKvSSLClient& operator=(const TKvSSLClient&) = delete;
  ~TKvSSLClient();

  // As the three functions of a link.
  std::optional<size_t> ReadNoWait(void* to, size_t count);
  bool WriteBuffer(TByteView bytes);
  bool WaitForData(int milliseconds);
  // Why the connection has failed, unless it was the link that did.
  const std::string& LastError() const;

  // Tells the peer that we will send no more.
  void Shutdown();
  // Whether the peer has told us so.
  bool IsShutDownByPeer() const;
  // Asks for new keys, with the next bytes that are read or written.
  void Renegotiate();

  TKvSSLSessionInfo SessionInfo() const;
  bool IsResumed() const;
  // "TLSv1.3, TLS_AES_256_GCM_SHA384"
  std::string Description() const;
  TKvCertificate PeerCertificate() const;

 private:
  struct TState;
  std::unique_ptr<TState> state_;
};

}  // namespace kelvorn
