#include "Http/HttpRequest.h"

#include "Http/ConnectionPool.h"
#include "Http/HttpDigest.h"
#include "Transport/SSLIOHandler.h"

namespace rynx {

using kelvorn::TKvCancellationToken;

namespace {

constexpr const char* kIsExecuted = "The operation is not allowed when the request is executed";
constexpr size_t kLongestServerMessage = 1 << 20;

TUrl ParseAddress(std::string_view address) {
  TUrl url = TKvHttpParser::ParseURL(address);
  if (url.Scheme.empty()) url.Scheme = "http:";
  return url;
}

TKvSecureConnectionParameters ParametersOf(const TRequestProperties& request, const TUrl& url) {
  const TKvWebProxy& proxy = request.Proxy;
  TKvSecureConnectionParameters parameters;
  parameters.Hostname = proxy.IsHttp() ? proxy.Address : url.HostName();
  parameters.Port = proxy.IsHttp() ? proxy.Port : url.PortNo();
  parameters.Site = kelvorn::Format("%s:%d", url.NetworkLocation, url.PortNo());
  parameters.IPVersion = request.IPVersion;
  parameters.ProxyOptions = {.Hostname = proxy.Address,
                             .Port = proxy.Port,
                             .Username = proxy.Credentials.UserName,
                             .Password = proxy.Credentials.Password,
                             .SocksVersion = proxy.SocksVersion,
                             .DenyHttp = true};
  parameters.Timeout = request.ReadWriteTimeout;
  parameters.IsSecure = url.IsSecure();
  parameters.SSLOptions = request.SSLOptions;
  parameters.IOHandler = request.IOHandler;
  parameters.ConnectionGroupName = request.ConnectionGroupName;
  return parameters;
}

}  // namespace

TRequestProperties& TKvHttpWebRequest::Change() {
  if (connection_) throw HttpException(kIsExecuted);
  return properties_;
}

void TKvHttpWebRequest::AssignSecureSession(const TKvHttpWebRequest& source) {
  auto session = source.connection_ ? source.connection_->SessionInfo() : std::nullopt;
  if (!session) throw HttpException("The operation is not allowed when the request is not executed");
  assignedSession_ = std::move(session);
}

void TKvHttpWebRequest::SetPatience(const TDeadline& patience) {
  patience_ = patience;
  if (connection_) connection_->SetPatience(patience);
}

void TKvHttpWebRequest::Disconnect() {
  if (exchange_ && !exchange_->IsPaused) {
    if (connection_) Abort();
    return;
  }
  DropConnection();
  exchange_.reset();
  sendBuffer_.clear();
  abort_.ReInit();
}

void TKvHttpWebRequest::DropConnection() {
  abortsConnection_.Unregister();
  if (const auto connection = std::move(connection_)) connection->Disconnect();
}

std::unique_ptr<TKvHttpWebResponse> TKvHttpWebRequest::GetResponse(const TKvCancellationToken* token) {
  if (exchange_ && exchange_->IsPaused) {
    exchange_->IsPaused = false;
  } else {
    if (connection_ || exchange_) throw HttpException(kIsExecuted);
    CheckRequest();
    statusCode_ = 0;
    statusDescription_.clear();
    exchange_ = TExchange{};
  }
  TKvCancellationToken::TRegistration interruption;
  if (token) interruption = token->Register([this] { Abort(); });

  try {
    do MakeAttempt();
    while (NeedsAnotherAttempt());
    exchange_->Response->responseUri_ = properties_.Address();
    connection_->SetPatience(patience_);
  } catch (const EStillWaiting&) {
    exchange_->IsPaused = true;
    throw;
  } catch (const std::exception& error) {
    TExchange failed = *std::exchange(exchange_, std::nullopt);
    interruption.Unregister();
    Fail(failed, error, token);
    return std::move(failed.Response);
  }
  auto response = std::move(exchange_->Response);
  exchange_.reset();
  Notify(OnConnected);
  return response;
}

// While `error` is being handled. Returns only for a status that is allowed.
void TKvHttpWebRequest::Fail(const TExchange& exchange, const std::exception& error,
                             const TKvCancellationToken* token) {
  const TKvHttpWebResponse* const response = exchange.Response.get();
  statusCode_ = exchange.SocketFailure ? 504 : response ? response->Code() : 0;
  const bool isStatus = !exchange.SocketFailure && statusCode_ >= 300;
  statusDescription_ =
      isStatus && !response->StatusDescription().empty() ? response->StatusDescription() : error.what();
  const bool isAllowed =
      isStatus && connection_ && std::ranges::count(properties_.AllowedStatuses, StatusCode()) != 0;
  if (!isAllowed) {
    DropConnection();
    abort_.ReInit();
  }
  Notify(OnConnected);
  if (isAllowed) return;
  if (token) token->ThrowIfCancellationRequested();
  if (isStatus) throw HttpException(statusCode_, statusDescription_, exchange.ServerMessage);
  throw;
}

// Sends the request, unless that is done, and reads the head of the answer.
void TKvHttpWebRequest::MakeAttempt() {
  TExchange& exchange = *exchange_;
  if (!connection_) {
    exchange.Response.reset();
    exchange.SocketFailure = nullptr;
    exchange.IsRefusedByProxy = false;
    Notify(BeforeSendRequest);
    exchange.Url = ParseAddress(properties_.Address());
    TakeConnection(exchange.Url);
    if (!connection_->IsConnected()) {
      connection_->Connect();
      if (!PassProxy()) return;
    }
  }
  try {
    if (!exchange.Response) SendRequest();
    connection_->SetPatience(patience_);
    exchange.Response->RetrieveHeaders(&abort_);
    connection_->SetPatience(std::nullopt);
    Notify(AfterRetrieveHeaders);
  } catch (const HttpException&) {
    throw;
  } catch (const SocketException&) {
    // The server may have closed it while it was idle.
    if (!connection_->IsPooled() || abort_.IsCancellationRequested()) throw;
    exchange.SocketFailure = std::current_exception();
  }
}

void TKvHttpWebRequest::TakeConnection(const TUrl& url) {
  TRequestProperties& p = properties_;
  if (!url.User.empty() || !url.Password.empty()) {
    p.Credentials.UserName = url.User;
    p.Credentials.Password = url.Password;
  }
  p.SSLOptions.IdentityDNSName = kelvorn::ToLower(url.HostName());
  if (url.IsSecure() && !p.IOHandler) p.IOHandler = std::make_shared<TODBCSSLIOHandler>();

  const TKvSecureConnectionParameters parameters = ParametersOf(p, url);
  if (!p.ConnectionGroupName.empty() && p.KeepAlive()) {
    connection_ = TKvConnectionPoolManager::GetConnection(parameters);
    connection_->SetReadWriteTimeout(p.ReadWriteTimeout);
    connection_->SetPatience(std::nullopt);
  } else {
    connection_ = std::make_shared<TKvSecureConnection>();
    connection_->CreateVio(parameters);
  }
  connection_->SetDeadline(p.Deadline);
  abortsConnection_ = abort_.Register([connection = connection_.get()] { connection->Abort(); });
  abort_.ThrowIfCancellationRequested();
}

// False when the proxy has answered with something else than the way to the server.
bool TKvHttpWebRequest::PassProxy() {
  if (!properties_.Proxy.IsHttp() || properties_.Method == rmCONNECT) return true;
  TExchange& exchange = *exchange_;
  connection_->Write(kelvorn::AsBytes(properties_.ProxyHead(exchange.Url)));
  auto answer = std::make_unique<TKvHttpWebResponse>(connection_, rmCONNECT);
  answer->RetrieveHeaders(&abort_);
  if (answer->Code() / 100 == 2) return true;
  exchange.Response = std::move(answer);
  exchange.IsRefusedByProxy = true;
  return false;
}

void TKvHttpWebRequest::SendRequest() {
  TExchange& exchange = *exchange_;
  properties_.UpdateConnectionHeader();
  const std::string head = properties_.Head(exchange.Url);
  if (exchange.Url.IsSecure()) {
    if (assignedSession_) connection_->AssignSession(*assignedSession_);
    connection_->SetIsSecure(true);
    if (!connection_->IsSecure()) throw kelvorn::Exception("Secure connection is not available");
  }
  connection_->ClearBuffer();
  connection_->BeginWriteBuffering();
  connection_->Write(kelvorn::AsBytes(head));
  if (CarriesBody(properties_.Method)) SendContent();
  connection_->EndWriteBuffering();
  abort_.ThrowIfCancellationRequested();

  exchange.Response = std::make_unique<TKvHttpWebResponse>(connection_, properties_.Method);
  Notify(AfterSendRequest);
  Notify(OnConnected);
}

// Looks at the status. If the request is to be repeated, it is ready for that afterwards.
bool TKvHttpWebRequest::NeedsAnotherAttempt() {
  TExchange& exchange = *exchange_;
  const int32_t code = exchange.SocketFailure ? 504 : exchange.Response->Code();
  if (code >= 502 && code <= 504) {
    PauseBeforeReconnecting(code);
  } else if (code >= 300 && code <= 308) {
    FollowRedirect();
  } else if (code >= 400) {
    TKvHttpWebResponse& response = *exchange.Response;
    if (!response.isUntilClose_) exchange.ServerMessage = response.ReadAsString(kLongestServerMessage);
    if (code != 401 || !AnswerChallenge()) ThrowStatus();
  } else {
    if (exchange.IsRefusedByProxy) ThrowStatus();
    return false;
  }
  DropConnection();
  return true;
}

void TKvHttpWebRequest::ThrowStatus() const {
  if (exchange_->SocketFailure) std::rethrow_exception(exchange_->SocketFailure);
  const TKvHttpWebResponse& response = *exchange_->Response;
  throw HttpException(response.Code(), kelvorn::Format("HTTP status %d", response.Code()));
}

void TKvHttpWebRequest::PauseBeforeReconnecting(int32_t code) {
  int64_t seconds = ++exchange_->Reconnections;
  if (seconds > properties_.MaximumAutomaticReconnections) ThrowStatus();
  if (code == 503) {
    seconds = exchange_->Response->RetryAfter();
    if (seconds < 1 || seconds > properties_.ReadWriteTimeout) ThrowStatus();
  }
  if (properties_.Deadline.IsLimited() && seconds * 1000 >= properties_.Deadline.Left()) ThrowStatus();
  DropConnection();
  abort_.Delay(std::chrono::seconds(seconds));
}

void TKvHttpWebRequest::FollowRedirect() {
  TRequestProperties& p = properties_;
  TKvHttpWebResponse& response = *exchange_->Response;
  const TUrl& from = exchange_->Url;
  const std::string location = response.Location();
  // No server chooses our proxy, and no proxy speaks for a server that has to prove who it is.
  if (++exchange_->Redirections > p.MaximumAutomaticRedirections || location.empty() || location == p.Address() ||
      response.StatusCode() == scUseProxy || (exchange_->IsRefusedByProxy && from.IsSecure()))
    ThrowStatus();

  const std::string address = from.Resolve(location);
  const TUrl to = ParseAddress(address);
  const bool losesProtection = from.IsSecure() && !to.IsSecure();
  if (losesProtection && !p.AllowInsecureRedirection) {
    response.statusDescription_ = "The server redirects from https to http";
    ThrowStatus();
  }
  p.address_ = address;
  if (p.Method == rmCONNECT) p.Method = rmGET;
  if (auto cookies = response.Cookies(); !cookies.empty()) p.Cookies = std::move(cookies);
  if (losesProtection || !kelvorn::EqualsNoCase(from.NetworkLocation, to.NetworkLocation)) {
    p.Credentials = {};
    p.Cookies.clear();
    while (const auto index = p.Headers.IndexOf("Authorization")) p.Headers.Delete(*index);
  }
}

bool TKvHttpWebRequest::AnswerChallenge() {
  TRequestProperties& p = properties_;
  if (!exchange_->HasTriedDigest) {
    const std::string challenge = exchange_->Response->WWWAuthenticate();
    if (auto answer = DigestAuthenticate(challenge, p.Credentials, p.Method, p.Target(exchange_->Url))) {
      p.Headers.SetName("Authorization", std::move(*answer));
      p.Credentials.AuthenticationType = watDigest;
      return exchange_->HasTriedDigest = true;
    }
  }
  if (!OnAuthenticationNeeded) return false;
  DropConnection();  // the handler is there to change the request
  OnAuthenticationNeeded(*this);
  return true;
}

}  // namespace rynx
