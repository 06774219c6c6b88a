// All that describes an HTTP request, and the head that it makes.
#pragma once

#include "Http/HttpDate.h"
#include "Http/HttpHeaders.h"
#include "Http/HttpParser.h"
#include "Http/HttpStatus.h"
#include "Http/WebTypes.h"
#include "Transport/IOHandler.h"

namespace rynx {

class TRequestProperties {
 public:
  TKvRequestMethod Method = rmGET;
  TKvVersion ProtocolVersion{1, 1};

  // Fields of the head; what is empty is not sent.
  std::string Accept, Connection, ContentType, Expect, From, Range, Referer, Upgrade, UserAgent;
  std::string Host;  // in the place of the URL's
  std::optional<THttpDate> Date, IfModifiedSince;
  std::vector<std::string> Cookies;
  TKvRequestCachePolicy CachePolicy;
  TKvWebRequestHeaderCollection Headers;
  // Basic ones are sent with every head, without waiting for a challenge.
  TKvNetworkCredential Credentials;

  int64_t ContentLength = -1;
  int32_t SendBlockSize = 16384;          // 0 or less: no limit
  std::istream* RequestStream = nullptr;  // of a chunked body

  TKvWebProxy Proxy;
  TIPVersion IPVersion = ivIPv4;
  TSSLOptions SSLOptions;
  std::shared_ptr<TZnIOHandler> IOHandler;  // runs TLS; without one the request makes its own
  // With a name and KeepAlive, the connection comes from the pool.
  std::string ConnectionGroupName;
  // Seconds, 0 for none: for connecting, each read and each write, and the longest Retry-After that is waited for.
  int ReadWriteTimeout = 15;
  TDeadline Deadline;  // for all of them together

  int MaximumAutomaticRedirections = 50;
  int MaximumAutomaticReconnections = 10;
  bool AllowInsecureRedirection = true;  // from https to http
  // Failures that are returned as a response.
  std::vector<TKvHttpStatusCode> AllowedStatuses;

  const std::string& RequestUri() const { return requestUri_; }
  void SetRequestUri(std::string_view uri) { address_ = requestUri_ = kelvorn::Trim(uri); }
  // The same until a redirect leads elsewhere.
  const std::string& Address() const { return address_; }

  bool KeepAlive() const { return keepAlive_; }
  void SetKeepAlive(bool value);
  // Brings Connection in line with KeepAlive.
  void UpdateConnectionHeader();

  bool SendChunked() const { return sendChunked_; }
  void SetSendChunked(bool value);
  const std::string& TransferEncoding() const { return transferEncoding_; }
  void SetTransferEncoding(std::string value);

  // From the request line to the empty line. A text that would begin a line of its own is refused: HttpException.
  std::string Head(const TUrl& url) const;
  // The same for the request that asks an HTTP proxy for the way there.
  std::string ProxyHead(const TUrl& url) const;

  // What the request line asks for.
  std::string Target(const TUrl& url) const;

 private:
  friend class TKvHttpWebRequest;

  std::string BeginHead(TKvRequestMethod method, const TUrl& url) const;

  std::string requestUri_;
  std::string address_;
  bool keepAlive_ = true;
  bool sendChunked_ = false;
  std::string transferEncoding_;
};

}  // namespace rynx
