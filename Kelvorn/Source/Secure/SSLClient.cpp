/*
 * Runs TLS over a link by giving OpenSSL a BIO of our own instead of a socket. What OpenSSL writes
 * gathers in outgoing_ and leaves through Flush: when much has gathered, before the link is read,
 * and at the end of a handshake, read, write or shutdown. The constructor completes the handshake
 * and its checks, so whoever holds a client has a peer that passed them. A failed read or write
 * sets isBroken_, after which nothing is sent. An exception from the certificate check waits in
 * refusal_ until OpenSSL has returned.
 */
#include "Secure/SSLClient.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include "Secure/OpenSSL.h"
#include "Secure/ServerCertificate.h"

namespace kelvorn {
namespace {

constexpr size_t kRecordSize = SSL3_RT_MAX_PLAIN_LENGTH;
constexpr size_t kReadAhead = 4 * kRecordSize;
// Encrypted records are a little longer than their data, so the eighth full one reaches these
// 131072 bytes and sets off a send.
constexpr size_t kSendAtOnce = 8 * kRecordSize;

using TSession = TOwned<SSL_SESSION, SSL_SESSION_free>;

// A connection marks its session as used up when it ends, so each gets its own.
TSession CopyOf(const SSL_SESSION* session) {
  return TSession(session ? SSL_SESSION_dup(session) : nullptr);
}

// Elliptic curves have no sizes that are too small.
bool IsShort(const EVP_PKEY* key) {
  constexpr int kShortest = 1024;
  // No key counts as long enough, for not every handshake has a temporary one. A key of 1024 bits
  // passes, one of 1023 does not.
  const int kind = key ? EVP_PKEY_get_base_id(key) : EVP_PKEY_NONE;
  return (kind == EVP_PKEY_RSA || kind == EVP_PKEY_RSA_PSS || kind == EVP_PKEY_DSA || kind == EVP_PKEY_DH) &&
         EVP_PKEY_get_bits(key) < kShortest;
}

}  // namespace

TKvSSLProtocol TKvSSLSessionInfo::Protocol() const {
  if (!session_) throw EKvError(seConnectionNotSecure);
  // The versions are numbered in a row, as the enum is: TLS 1.2 is 0x0303, less 0x0301 gives 2,
  // which is spTls12.
  return static_cast<TKvSSLProtocol>(SSL_SESSION_get_protocol_version(session_.get()) - TLS1_VERSION);
}

bool TKvSSLSessionInfo::IsResumable() const {
  return session_ && SSL_SESSION_is_resumable(session_.get());
}

// OpenSSL never gets a socket: it could not be aborted there, and would raise SIGPIPE in the host program.
const BIO_METHOD* TKvSSLClient::LinkMethod() {
  static const BIO_METHOD* const method = [] {
    BIO_METHOD* const made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "link");
    BIO_meth_set_read(made, [](BIO* bio, char* to, int count) {
      auto& client = *static_cast<TKvSSLClient*>(BIO_get_data(bio));
      BIO_clear_retry_flags(bio);
      // The peer cannot answer what still waits here, such as our first message, so it must leave
      // before we wait. A -1 without the retry flag tells OpenSSL that the link has failed.
      if (!client.Flush()) return -1;
      const auto came =
          client.mayWait_ || client.link_.WaitForData(0) ? client.link_.Receive(to, count) : std::nullopt;
      // 0 is the end of the link. Only a time-out, or no data when mayWait_ is off, sets the retry
      // flag and so becomes SSL_ERROR_WANT_READ.
      if (came) return static_cast<int>(*came);
      BIO_set_retry_read(bio);
      return -1;
    });
    BIO_meth_set_write(made, [](BIO* bio, const char* bytes, int count) {
      auto& client = *static_cast<TKvSSLClient*>(BIO_get_data(bio));
      client.outgoing_.insert(client.outgoing_.end(), bytes, bytes + count);
      return client.outgoing_.size() < kSendAtOnce || client.Flush() ? count : -1;
    });
    // OpenSSL flushes its BIO during the handshake and would stop at a 0. It gets its 1 although
    // the bytes stay in outgoing_ until our own Flush.
    BIO_meth_set_ctrl(made, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
    return made;
  }();
  return method;
}

bool TKvSSLClient::Flush() {
  if (outgoing_.empty()) return true;
  // After a failed send the later bytes are dropped: TLS numbers its records, so the peer could
  // not decrypt any that follow a gap.
  isBroken_ = isBroken_ || !link_.Send(outgoing_);
  outgoing_.clear();
  return !isBroken_;
}

TKvSSLClient::TKvSSLClient(std::shared_ptr<const TKvSSLContext> context, TKvLink link, std::string hostName,
                           const std::optional<TKvSSLSessionInfo>& session)
    : context_(std::move(context)),
      link_(std::move(link)),
      hostName_(std::move(hostName)),
      ssl_(SSL_new(context_->Handle()), SSL_free) {
  BIO* const bio = ssl_ ? BIO_new(LinkMethod()) : nullptr;
  if (!bio) throw std::bad_alloc();
  BIO_set_data(bio, this);
  // Given the same BIO for both directions, OpenSSL takes over one reference, and SSL_free
  // releases it.
  SSL_set_bio(ssl_.get(), bio, bio);
  SSL_set_app_data(ssl_.get(), this);
  SSL_set_default_read_buffer_len(ssl_.get(), kReadAhead);
  // The extension for the server's name allows no IP addresses.
  if (!IsIPAddress(hostName_)) SSL_set_tlsext_host_name(ssl_.get(), hostName_.c_str());
  // A session that cannot be resumed is passed over, and a full handshake follows. SSL_set_session
  // takes a reference of its own, so the copy may go at once.
  if (session && session->IsResumable()) SSL_set_session(ssl_.get(), CopyOf(session->session_.get()).get());
  ShakeHands();
}

void TKvSSLClient::ShakeHands() {
  SSL_set_connect_state(ssl_.get());
  ERR_clear_error();
  const int result = SSL_do_handshake(ssl_.get());
  // Flush comes first so that it runs whatever the result: our last message may still wait here,
  // or the alert that tells the server why we stop.
  if (!Flush() || result != 1) ThrowHandshakeError(result);
  // A cipher suite without certificates would go round every check.
  if (!SSL_get0_peer_certificate(ssl_.get())) throw EKvError(seServerCertificateNotReceived);
  // A resumed handshake brings no certificate and does not call VerifyServer. The one that is
  // looked at here comes from the session.
  if (IsResumed()) CheckResumedServer(ssl_.get(), *context_, hostName_);
  CheckKeySizes();
}

void TKvSSLClient::ThrowHandshakeError(int result) {
  // Both calls look at the thread's error queue, so they come before TakeOpenSSLError. If only the
  // last Flush failed, result is 1, error is SSL_ERROR_NONE, and the code becomes
  // seConnectionClosed.
  const int error = SSL_get_error(ssl_.get(), result);
  const int reason = ERR_GET_REASON(ERR_peek_last_error());
  const std::string words = TakeOpenSSLError();
  if (refusal_) std::rethrow_exception(refusal_);

  TKvErrorCode code = seSSLNegotiationCommandFailed;
  if (error != SSL_ERROR_SSL)
    code = error == SSL_ERROR_WANT_READ ? seConnectionTimeout : seConnectionClosed;
  else if (reason == SSL_R_UNSUPPORTED_PROTOCOL || reason == SSL_R_TLSV1_ALERT_PROTOCOL_VERSION)
    code = seNotAgreeOnProtocol;
  else if (reason >= SSL_AD_REASON_OFFSET && reason <= SSL_AD_REASON_OFFSET + UINT8_MAX)
    code = seFailureAlert;
  // Alerts from the peer have reasons from 1000 on: alert 40 comes as 1040 and is shown as 40.
  // Alert 70, about the version, was caught before as seNotAgreeOnProtocol.
  const std::string text =
      code == seFailureAlert ? Format(ErrorText(code), reason - SSL_AD_REASON_OFFSET) : ErrorText(code);
  throw EKvHandshakeError(code, words.empty() ? text : text + " (" + words + ")", result, error);
}

void TKvSSLClient::CheckKeySizes() const {
  if (IsShort(X509_get0_pubkey(SSL_get0_peer_certificate(ssl_.get())))) throw EKvError(seErrorPublicKeyLength);
  EVP_PKEY* exchanged = nullptr;
  // Leaves null where there was no temporary key; otherwise the key is ours to free.
  SSL_get_peer_tmp_key(ssl_.get(), &exchanged);
  if (IsShort(TPrivateKey(exchanged).get())) throw EKvError(seErrorDiffieHelmanKeyLength);
}

int TKvSSLClient::VerifyServer(X509_STORE_CTX* chain, void*) {
  const auto* const ssl = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(chain, SSL_get_ex_data_X509_STORE_CTX_idx()));
  auto& client = *static_cast<TKvSSLClient*>(SSL_get_app_data(ssl));
  try {
    CheckServerCertificate(chain, *client.context_, client.hostName_);
    ERR_clear_error();  // of whatever the event has tried
    return 1;
  } catch (...) {
    client.refusal_ = std::current_exception();
    // From this error OpenSSL picks the alert for the server. The 0 ends the handshake, and
    // ThrowHandshakeError throws the exception on.
    X509_STORE_CTX_set_error(chain, X509_V_ERR_CERT_REJECTED);
    return 0;
  }
}

std::optional<size_t> TKvSSLClient::ReadNoWait(void* to, size_t count) {
  return Read(SSL_read_ex, to, count);
}

// Peeking decrypts a record but leaves its bytes for ReadNoWait. An end or a failure counts as
// data too, since Read then returns 0 and not nothing.
bool TKvSSLClient::HasData() {
  uint8_t first;
  mayWait_ = false;
  const bool hasData = Read(SSL_peek_ex, &first, 1).has_value();
  mayWait_ = true;
  return hasData;
}

// The end of the link without the peer's goodbye is an end like any other: few servers say it. A protocol that
// does not know its own lengths has to ask IsShutDownByPeer.
std::optional<size_t> TKvSSLClient::Read(int (*read)(SSL*, void*, size_t, size_t*), void* to, size_t count) {
  ERR_clear_error();
  size_t came = 0;
  const int result = read(ssl_.get(), to, count, &came);
  const int error = SSL_get_error(ssl_.get(), result);
  // Reading can make OpenSSL write, such as an answer to a key update, and nothing else would send
  // that soon.
  Flush();
  if (error == SSL_ERROR_NONE || error == SSL_ERROR_ZERO_RETURN) return came;
  if (error == SSL_ERROR_WANT_READ) return {};
  NoteFailure();
  return 0;
}

bool TKvSSLClient::WriteBuffer(std::span<const TByteView> parts) {
  uint8_t record[kRecordSize];
  // Without the last Flush a short request would stay in outgoing_ while the caller believes it
  // sent.
  return WriteGathered(parts, record, [this](TByteView bytes) { return WriteRecord(bytes); }) && Flush();
}

bool TKvSSLClient::WriteRecord(TByteView bytes) {
  ERR_clear_error();
  size_t written = 0;
  // OpenSSL's default mode reports success only when all bytes are written, so `written` needs no
  // look.
  if (!isBroken_ && SSL_write_ex(ssl_.get(), bytes.data(), bytes.size(), &written) == 1) return true;
  NoteFailure();
  return false;
}

void TKvSSLClient::NoteFailure() {
  isBroken_ = true;
  // The words are taken even if they are not kept, which leaves the first reason in place.
  if (std::string words = TakeOpenSSLError(); lastError_.empty()) lastError_ = std::move(words);
}

void TKvSSLClient::SetReadAhead(bool value) {
  SSL_set_read_ahead(ssl_.get(), value);
}

void TKvSSLClient::Shutdown() {
  // The second call would wait for the peer's answer.
  if (isBroken_ || SSL_get_shutdown(ssl_.get()) & SSL_SENT_SHUTDOWN) return;
  SSL_shutdown(ssl_.get());
  ERR_clear_error();
  Flush();
}

bool TKvSSLClient::IsShutDownByPeer() const {
  return !isBroken_ && SSL_get_shutdown(ssl_.get()) & SSL_RECEIVED_SHUTDOWN;
}

void TKvSSLClient::Renegotiate() {
  // TLS 1.3 has no renegotiation; a key update that asks the peer to do the same takes its place.
  const int result = SSL_version(ssl_.get()) >= TLS1_3_VERSION ? SSL_key_update(ssl_.get(), SSL_KEY_UPDATE_REQUESTED)
                                                               : SSL_renegotiate(ssl_.get());
  ERR_clear_error();
  if (result != 1) throw EKvError(seRenegotiationDenied);
}

TKvSSLSessionInfo TKvSSLClient::SessionInfo() const {
  TKvSSLSessionInfo info;
  info.session_ = CopyOf(SSL_get_session(ssl_.get()));
  return info;
}

bool TKvSSLClient::IsResumed() const {
  return SSL_session_reused(ssl_.get());
}

TKvCertificate TKvSSLClient::PeerCertificate() const {
  // Never null, as ShakeHands refuses a server without a certificate.
  return TKvCertificate(Encode<TBytes, X509>(SSL_get0_peer_certificate(ssl_.get()), i2d_X509));
}

}  // namespace kelvorn
