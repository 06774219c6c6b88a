// The client's side of TLS, over any link. OpenSSL does the work.
#pragma once

#include <exception>
#include <memory>
#include <optional>

#include "Base/Errors.h"
#include "Secure/Link.h"
#include "Secure/SSLOptions.h"

struct bio_method_st;
struct ssl_ctx_st;
struct ssl_session_st;
struct ssl_st;
struct x509_store_ctx_st;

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

// The handshake has failed, for another reason than the server's certificate.
class EKvHandshakeError : public EKvError {
 public:
  EKvHandshakeError(TKvErrorCode code, std::string message, int result, int libraryError)
      : EKvError(code, std::move(message)), Result(result), LibraryError(libraryError) {}

  int Result;        // of SSL_do_handshake
  int LibraryError;  // of SSL_get_error
};

// One TLS connection, for one thread at a time. Destroying it sends nothing.
class TKvSSLClient {
 public:
  // Shakes hands with the peer of the link, whose certificate must be for `hostName`; a session that is given is
  // offered for resumption. Throws EKvError.
  TKvSSLClient(std::shared_ptr<const TKvSSLContext> context, TKvLink link, std::string hostName,
               const std::optional<TKvSSLSessionInfo>& session = {});
  TKvSSLClient(const TKvSSLClient&) = delete;
  TKvSSLClient& operator=(const TKvSSLClient&) = delete;

  // As Receive and Send of a link. The parts share records, and the records share calls of Send.
  std::optional<size_t> ReadNoWait(void* to, size_t count);
  bool WriteBuffer(std::span<const TByteView> parts);
  // Whether ReadNoWait would not wait. Bytes on the link do not say so: they may be half a record, or no data.
  bool HasData();
  // Why the connection has failed, unless it was the link that did.
  const std::string& LastError() const { return lastError_; }

  // Takes from the link as much as it has, not one record at a time: only for a link that will carry nothing else.
  void SetReadAhead(bool value);
  // Tells the peer that we will send no more.
  void Shutdown();
  // Whether the peer has told us so.
  bool IsShutDownByPeer() const;
  // Asks for new keys, with the next bytes that are read or written.
  void Renegotiate();

  TKvSSLSessionInfo SessionInfo() const;
  bool IsResumed() const;
  TKvCertificate PeerCertificate() const;

 private:
  friend class TKvSSLContext;
  static int VerifyServer(x509_store_ctx_st* chain, void*);
  static const bio_method_st* LinkMethod();

  void ShakeHands();
  [[noreturn]] void ThrowHandshakeError(int result);
  void CheckKeySizes() const;
  std::optional<size_t> Read(int (*read)(ssl_st*, void*, size_t, size_t*), void* to, size_t count);
  bool WriteRecord(TByteView bytes);
  void NoteFailure();
  bool Flush();

  const std::shared_ptr<const TKvSSLContext> context_;
  const TKvLink link_;
  const std::string hostName_;
  std::unique_ptr<ssl_st, void (*)(ssl_st*)> ssl_;
  TBytes outgoing_;  // records that wait for others
  bool mayWait_ = true;
  bool isBroken_ = false;       // nothing can be sent any more
  std::exception_ptr refusal_;  // of the server's certificate; it cannot be thrown through OpenSSL
  std::string lastError_;
};

}  // namespace kelvorn
