#include "Http/TunnelScript.h"

#include "Crypto/Random.h"
#include "Data/NumberText.h"
#include "Http/HttpParser.h"

namespace rynx {

using kelvorn::EqualsNoCase;
using kelvorn::Format;
using enum TTunnelAction;

namespace {

constexpr size_t kPrefixSize = 3;

uint64_t RandomNumber() {
  return kelvorn::Load<uint64_t>(kelvorn::TKvRandom::Random(sizeof(uint64_t)).data()) % 1'000'000;
}

// A failure while reading it must not hide what has been said.
std::string ReadComplaint(TKvHttpWebResponse& response) {
  uint8_t text[1024];
  size_t size = 0;
  try {
    while (const size_t came = response.ReadSome(text + size, sizeof text - size)) size += came;
  } catch (const kelvorn::Exception&) {
  }
  return kelvorn::Encoding::Default.GetString({text, size});
}

}  // namespace

TTunnelScript::TTunnelScript(std::shared_ptr<TZnIOHandler> ioHandler, const TZnRoute& route)
    : Url(kelvorn::Trim(route.Http.Url)),
      StartQuery(Format("&s=%s&p=%d&id=%d_%d", UrlEncode(route.Server), route.Port, RandomNumber(), RandomNumber())) {
  if (!Url.ends_with('/') && !Url.ends_with(".php")) Url += '/';

  TRequestProperties& p = Properties;
  p.ContentType = "application/octet-stream";
  p.CachePolicy.Level = clNoCacheNoStore;
  p.Credentials = {route.Http.Username, route.Http.Password};
  p.Proxy = {route.Proxy.Hostname, route.Proxy.Port, {route.Proxy.Username, route.Proxy.Password}};
  p.IPVersion = route.IPVersion;
  p.IOHandler = std::move(ioHandler);
  p.SSLOptions.IgnoreServerCertificateValidity = p.SSLOptions.IgnoreServerCertificateConstraints =
      p.SSLOptions.TrustServerCertificate = route.Http.TrustServerCertificate;
  p.AllowInsecureRedirection = false;
}

bool TTunnelScript::HasKnownScheme() const {
  std::string_view rest = Url;
  const std::string_view scheme = TKvHttpParser::ParseScheme(rest);
  return scheme.empty() || EqualsNoCase(scheme, "http:") || EqualsNoCase(scheme, "https:");
}

std::string TTunnelScript::UrlOf(TTunnelAction action) const {
  return Format("%s?a=%s%s&port=%d", Url, std::string(1, static_cast<char>(action)),
                action == Start || action == Test ? StartQuery : "", action == Start ? 0 : PortID);
}

TScriptCall::TScriptCall(const TTunnelScript& script, TTunnelAction action, int timeout, const TDeadline& deadline,
                         const kelvorn::TKvCancellationToken* token) {
  TRequestProperties& p = request_.Change() = script.Properties;
  p.SetRequestUri(script.UrlOf(action));
  p.Method = action == Write ? rmPOST : rmGET;
  p.ReadWriteTimeout = timeout;
  p.Deadline = deadline;
  // A gateway may fail after the script has done its work. A second Write would then run a statement twice and a
  // second Read lose rows; for a second Close nobody wants to wait.
  if (action == Write || action == TTunnelAction::Read || action == Close) p.MaximumAutomaticReconnections = 0;
  if (token) interruption_ = token->Register([this] { request_.Abort(); });
}

bool TScriptCall::IsAnsweredOk() {
  if (!response_) response_ = request_.GetResponse();
  for (char c; prefix_.size() < kPrefixSize; prefix_ += c)
    if (response_->ReadSome(&c, 1) == 0) throw HttpException("Invalid script response. Failed to read success flag");
  return EqualsNoCase(prefix_, "OK:");
}

void TScriptCall::CheckResponse() {
  if (IsAnsweredOk()) return;
  const std::string prefix = kelvorn::Encoding::Default.GetString(kelvorn::AsBytes(prefix_));
  const std::string complaint = ReadComplaint(*response_);
  if (!EqualsNoCase(prefix, "ER:")) throw HttpException("HTTP script unknown error: " + prefix + complaint);
  throw HttpException(complaint.empty() ? "HTTP script reported error" : complaint);
}

size_t TScriptCall::Read(void* to, size_t count) {
  CheckResponse();
  const size_t came = response_->ReadSome(to, count);
  hasGivenBytes_ |= came != 0;
  return came;
}

TRelay ReadTestResponse(TScriptCall& test) {
  constexpr size_t kLongest = 64;
  const HttpException invalid("Invalid HTTP script response on connection");
  size_t count = 0;
  const auto readNumber = [&] {
    std::string line;
    for (char c = 0; c != '\n' || count == 1; line += c)  // some scripts begin with an empty line
      if (++count > kLongest || test.Read(&c, 1) == 0) throw invalid;
    const auto number = TextToInt64(kelvorn::Trim(line));
    if (!number || !std::in_range<int32_t>(*number)) throw invalid;
    return static_cast<int32_t>(*number);
  };
  return {readNumber(), readNumber()};
}

}  // namespace rynx
