// The answer to an HTTP request: its head, and the body that is still on the connection.
#pragma once

#include "Http/HttpDate.h"
#include "Http/HttpHeaders.h"
#include "Http/HttpStatus.h"
#include "Http/SecureConnection.h"
#include "Http/WebTypes.h"

namespace rynx {

// Belongs to one thread, apart from Abort. A body that stops short of the end that was announced is an error, never
// a shorter body.
class TKvHttpWebResponse {
 public:
  // `method` is that of the request, which has been sent on the connection.
  TKvHttpWebResponse(std::shared_ptr<TKvSecureConnection> connection, TKvRequestMethod method)
      : connection_(std::move(connection)), method_(method) {}
  TKvHttpWebResponse(const TKvHttpWebResponse&) = delete;
  // On a connection of a pool it reads the body to its end, so that the next request can follow.
  ~TKvHttpWebResponse();

  // Reads the head, or after EStillWaiting the rest of it. Interim heads are passed over.
  void RetrieveHeaders(const kelvorn::TKvCancellationToken* token = nullptr);
  void Abort() { connection_->Abort(); }

  TKvRequestMethod Method() const { return method_; }
  bool IsSecure() const { return connection_->IsSecure(); }
  const TKvVersion& ProtocolVersion() const { return protocolVersion_; }
  int32_t Code() const { return code_; }
  TKvHttpStatusCode StatusCode() const { return HttpStatusCodeFromNumber(code_); }
  const std::string& StatusDescription() const { return statusDescription_; }
  // The URL that has answered in the end.
  const std::string& ResponseUri() const { return responseUri_; }

  // With the trailer, once the body is read.
  const TKvWebResponseHeaderCollection& Headers() const { return headers_; }
  // Throws when there is no such field.
  const std::string& GetResponseHeader(std::string_view name) const;
  // From the first field of their name; empty or 0 without one.
  std::string ContentEncoding() const { return headers_.GetName("Content-Encoding"); }
  std::string ContentType() const { return headers_.GetName("Content-Type"); }
  std::string Server() const { return headers_.GetName("Server"); }
  std::string Location() const { return headers_.GetName("Location"); }
  std::string WWWAuthenticate() const { return headers_.GetName("WWW-Authenticate"); }
  THttpDate LastModified() const { return HttpDateToDateTime(headers_.GetName("Last-Modified")); }
  std::vector<std::string> Cookies() const;
  int64_t RetryAfter() const;  // seconds

  // -1 where the body runs until the connection ends. Of a chunked body, the chunks that have begun.
  int64_t ContentLength() const { return contentLength_; }
  // Whether the body is known to go on. Only one without a length is waited for.
  bool WaitForData(int milliseconds);

  // The two reads answer 0 at the body's end; without a target they drop the bytes.
  // What has come, at least one byte. After EStillWaiting it goes on where it stopped.
  size_t ReadSome(void* to, size_t count);
  // Waits for `count` bytes, but stops at the end of a chunk, and without a length when no more has come.
  size_t ReadBuffer(void* to, size_t count);
  // The rest of the body, or so many bytes of it.
  std::string ReadAsString(size_t most = SIZE_MAX);
  kelvorn::TBytes ReadAsBytes(size_t most = SIZE_MAX);
  int64_t ReadToStream(std::ostream& stream);
  // As a stream it can only be read: no byte is taken.
  static size_t Write(TByteView) { return 0; }

  kelvorn::TKvOnProgressEvent OnProgress;

 private:
  friend class TKvHttpWebRequest;

  // What comes next on the connection.
  enum class TStep : uint8_t { StatusLine, Fields, ChunkSize, Data, ChunkCR, ChunkLF, Trailers, Ended, Broken };

  std::string ReadLine(const kelvorn::TKvCancellationToken* token = nullptr);
  std::string ReadHeadLine(const kelvorn::TKvCancellationToken* token);
  void ReadStatusLine(const kelvorn::TKvCancellationToken* token);
  void ReadFields(const kelvorn::TKvCancellationToken* token);
  void BeginBody();
  void ReadChunkHeader();
  void ReadChunkEnd();
  size_t ReadContent(void* to, size_t count);
  [[noreturn]] void Break(const char* message);
  void ReportProgress();
  void SkipContent();
  bool LeavesConnectionOpen() const;

  const std::shared_ptr<TKvSecureConnection> connection_;
  const TKvRequestMethod method_;
  TStep step_ = TStep::StatusLine;
  TKvVersion protocolVersion_;
  int32_t code_ = 0;
  std::string statusDescription_;
  std::string responseUri_;
  TKvWebResponseHeaderCollection headers_;
  size_t headsSize_ = 0;
  bool isChunked_ = false;
  bool isUntilClose_ = false;
  int64_t contentLength_ = -1;
  int64_t contentRead_ = 0;
};

using TZnHttpWebResponse = TKvHttpWebResponse;

}  // namespace rynx
