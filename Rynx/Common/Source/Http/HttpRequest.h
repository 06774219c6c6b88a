// A request of an HTTP/1.x client:
//
//   TKvHttpWebRequest request("https://example.org/list");
//   request.Change().Credentials = {"name", "word"};
//   const std::string list = request.GetResponse()->ReadAsString();
#pragma once

#include "Http/HttpResponse.h"
#include "Http/RequestProperties.h"

namespace rynx {

// Belongs to one thread, apart from Abort. It is executed from the moment at which it has a connection until
// Disconnect, and cannot be changed in that time. It shares the connection with its response.
class TKvHttpWebRequest {
 public:
  explicit TKvHttpWebRequest(std::string_view uri = {}) { properties_.SetRequestUri(uri); }

  const TRequestProperties& Properties() const { return properties_; }
  // Throws HttpException while the request is executed.
  TRequestProperties& Change();

  // The body of a request that is not chunked. None of these sets ContentLength.
  void WriteBuffer(TByteView bytes);
  // The rest of the stream, in the place of what was written.
  void WriteData(std::istream& stream);
  // As a form, from lines "name=value".
  void WriteAsStringParams(std::span<const std::string> params,
                           const kelvorn::Encoding& encoding = kelvorn::Encoding::UTF8);
  // What was written, up to ContentLength.
  TByteView ReadBuffer() const;
  // As a stream: Read always copies from the body's start. Both return their count.
  size_t Write(TByteView bytes);
  size_t Read(void* to, size_t count) const;

  // Sends the request and reads the head of its answer. On the way it passes a proxy, follows redirects, answers a
  // Digest challenge and tries again after a gateway's error. A status of 400 or more is an HttpException.
  std::unique_ptr<TKvHttpWebResponse> GetResponse(const kelvorn::TKvCancellationToken* token = nullptr);
  // How long to wait for the answer once the request is sent, in the place of the time-out. When GetResponse or the
  // response's ReadSome has thrown EStillWaiting, set a new one and call it again: nothing is sent twice.
  void SetPatience(const TDeadline& patience);
  // For any thread: the GetResponse that runs, or the next one, fails, and so does reading the response.
  void Abort() { abort_.Cancel(); }
  // Closes the connection, for the response too, and forgets the body. In an event it acts as Abort.
  void Disconnect();

  // Of the last GetResponse, if it has failed.
  TKvHttpStatusCode StatusCode() const { return HttpStatusCodeFromNumber(statusCode_); }
  const std::string& StatusDescription() const { return statusDescription_; }

  bool IsSecure() const { return connection_ && connection_->IsSecure(); }
  // The next handshake offers to resume the TLS session of that request, which must be executed.
  void AssignSecureSession(const TKvHttpWebRequest& source);

  using TNotifyEvent = std::function<void(TKvHttpWebRequest&)>;
  // For each attempt, in this order. OnConnected comes once more when GetResponse ends, however it does.
  TNotifyEvent BeforeSendRequest, AfterSendRequest, OnConnected, AfterRetrieveHeaders;
  // After each 401 that Digest has not answered. The request is repeated until the handler throws.
  TNotifyEvent OnAuthenticationNeeded;
  // Before each block of the body, with the bytes sent so far and ContentLength.
  std::function<void(int64_t offset, int64_t count, bool& cancel)> BeforeSendData;
  // The next block of a chunked body that has no RequestStream; an empty one ends it. Each attempt asks for
  // the whole body: BeforeSendRequest is the time to go back to its start.
  std::function<TByteView()> OnGetNextChunkData;

 private:
  // One GetResponse, over all its attempts.
  struct TExchange {
    bool IsPaused = false;  // by EStillWaiting
    TUrl Url;
    std::unique_ptr<TKvHttpWebResponse> Response;  // from when the attempt is sent
    bool IsRefusedByProxy = false;                 // the response is the proxy's
    std::exception_ptr SocketFailure;              // of a pooled connection
    std::string ServerMessage;
    int Reconnections = 0;
    int Redirections = 0;
    bool HasTriedDigest = false;
    std::optional<std::streamoff> BodyStart;  // in the RequestStream, once it has been read
  };

  void Notify(const TNotifyEvent& event) {
    if (event) event(*this);
  }

  void MakeAttempt();
  void TakeConnection(const TUrl& url);
  void DropConnection();
  bool PassProxy();
  void SendRequest();

  bool NeedsAnotherAttempt();
  void PauseBeforeReconnecting(int32_t code);
  void FollowRedirect();
  bool AnswerChallenge();
  [[noreturn]] void ThrowStatus() const;
  void Fail(const TExchange& exchange, const std::exception& error, const kelvorn::TKvCancellationToken* token);

  // In RequestBody.cpp.
  void CheckNotChunked() const;
  void CheckRequest() const;
  void SendContent();
  void RewindStream();
  void SendChunks();
  void SendData(TByteView block, int64_t offset);

  TRequestProperties properties_;
  kelvorn::TBytes sendBuffer_;
  std::optional<kelvorn::TKvSSLSessionInfo> assignedSession_;
  std::optional<TDeadline> patience_;
  int32_t statusCode_ = 0;
  std::string statusDescription_;

  kelvorn::TKvCancellationToken abort_;
  std::shared_ptr<TKvSecureConnection> connection_;
  kelvorn::TKvCancellationToken::TRegistration abortsConnection_;
  std::optional<TExchange> exchange_;
};

using TZnHttpWebRequest = TKvHttpWebRequest;

}  // namespace rynx
