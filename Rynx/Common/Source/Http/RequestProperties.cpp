#include "Http/RequestProperties.h"

namespace rynx {

using kelvorn::EqualsNoCase;
using kelvorn::Format;

namespace {

bool BreaksLine(std::string_view text) {
  return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos;
}

// The value is not shown: it may be a secret.
void AppendField(std::string& head, std::string_view name, std::string_view value) {
  if (BreaksLine(name) || BreaksLine(value)) throw HttpException("A header field must not contain a line break");
  head.append(name).append(": ").append(value).append("\r\n");
}

void AppendIfGiven(std::string& head, std::string_view name, std::string_view value) {
  if (!value.empty()) AppendField(head, name, value);
}

std::string TextOf(const std::optional<THttpDate>& date) {
  return date ? DateTimeToHttpDate(*date) : "";
}

std::string BasicLogin(const TKvNetworkCredential& credentials) {
  if (credentials.UserName.empty() || credentials.Password.empty()) return {};
  return "Basic " + kelvorn::Base64Encode(kelvorn::AsBytes(credentials.UserName + ":" + credentials.Password));
}

std::string CookieText(const std::string& cookie) {
  if (cookie.find_first_of(";\"") == cookie.npos) return cookie;
  return '"' + kelvorn::Replace(cookie, "\"", "\"\"") + '"';
}

std::string TargetOf(TKvRequestMethod method, const TUrl& url) {
  if (method != rmCONNECT) return url.Target();
  std::string target = Format("%s:%d", url.NetworkLocation, url.PortNo());
  std::ranges::replace(target, ' ', '+');
  return target;
}

}  // namespace

void TRequestProperties::SetKeepAlive(bool value) {
  if (std::exchange(keepAlive_, value) != value) UpdateConnectionHeader();
}

void TRequestProperties::UpdateConnectionHeader() {
  const char* const wanted = keepAlive_ ? "keep-alive" : "close";
  Connection = TKvHttpParser::AppendOrReplaceHeaderItem(Connection, keepAlive_ ? "close" : "keep-alive", "");
  Connection = TKvHttpParser::AppendOrReplaceHeaderItem(Connection, wanted, wanted);
}

void TRequestProperties::SetSendChunked(bool value) {
  sendChunked_ = value;
  if (value && EqualsNoCase(transferEncoding_, "binary")) transferEncoding_ = "chunked";
}

void TRequestProperties::SetTransferEncoding(std::string value) {
  if (sendChunked_ && EqualsNoCase(value, "binary"))
    throw kelvorn::ArgumentException("TransferEncoding can not be 'binary' when SendChunked is set");
  transferEncoding_ = std::move(value);
}

std::string TRequestProperties::Target(const TUrl& url) const {
  return TargetOf(Method, url);
}

std::string TRequestProperties::BeginHead(TKvRequestMethod method, const TUrl& url) const {
  const std::string target = TargetOf(method, url);
  if (BreaksLine(target)) throw HttpException("A URL must not contain a line break");
  std::string head = Format("%s %s HTTP/%s\r\n", NameOf(method), target, ProtocolVersion.ToString());
  AppendField(head, "Host", Host.empty() ? url.NetworkLocation + url.Port : Host);
  if (!Proxy.IsHttp()) return head;

  if (keepAlive_) AppendField(head, "Proxy-Connection", "keep-alive");
  AppendField(head, "Port", std::to_string(url.PortNo()));
  // Any other request passes through the proxy unread, and would hand its password to the server.
  if (method == rmCONNECT) AppendIfGiven(head, "Proxy-Authorization", BasicLogin(Proxy.Credentials));
  return head;
}

std::string TRequestProperties::ProxyHead(const TUrl& url) const {
  std::string head = BeginHead(rmCONNECT, url);
  AppendIfGiven(head, "User-Agent", UserAgent);
  return head + "\r\n";
}

std::string TRequestProperties::Head(const TUrl& url) const {
  std::string head = BeginHead(Method, url);
  if (CachePolicy.Level != clDefault) {
    AppendField(head, "Cache-Control", CachePolicy.Level == clReload ? "no-cache" : "no-store,no-cache");
    AppendField(head, "Pragma", "no-cache");
  }
  if (Credentials.AuthenticationType == watBasic) AppendIfGiven(head, "Authorization", BasicLogin(Credentials));
  AppendIfGiven(head, "Upgrade", Upgrade);
  AppendIfGiven(head, "Connection", Connection);
  AppendIfGiven(head, "Date", TextOf(Date));
  AppendIfGiven(head, "Transfer-Encoding", sendChunked_ && transferEncoding_.empty() ? "chunked" : transferEncoding_);
  AppendIfGiven(head, "Accept", Accept);
  AppendIfGiven(head, "Expect", Expect);
  AppendIfGiven(head, "From", From);
  AppendIfGiven(head, "If-Modified-Since", TextOf(IfModifiedSince));
  AppendIfGiven(head, "Range", Range);
  AppendIfGiven(head, "Referer", Referer);
  AppendIfGiven(head, "Cookie", kelvorn::Join(Cookies, ";", CookieText));
  if (CarriesBody(Method)) {
    AppendIfGiven(head, "Content-Type", ContentType);
    if (ContentLength >= 0 && !sendChunked_) AppendField(head, "Content-Length", std::to_string(ContentLength));
  }
  for (const auto& [name, value] : Headers) AppendField(head, name, value);
  AppendIfGiven(head, "User-Agent", UserAgent);
  return head + "\r\n";
}

}  // namespace rynx
