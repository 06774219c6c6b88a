// A request on its way: bodies, proxies, redirects, logins, second tries and aborts.
#include <openssl/ssl.h>

#include <future>
#include <sstream>

#include "WebPeer.h"

using namespace rynx;
using kelvorn::AsBytes;

namespace {

const std::string kDone = Answer("200 OK", "done");
const std::string kChallenge = Answer("401 Unauthorized", "who?", "WWW-Authenticate: Digest qop=auth, nonce=n\r\n");

std::string Redirect(const std::string& location, const char* status = "302 Found") {
  return Answer(status, "", "Location: " + location + "\r\nSet-Cookie: session=1\r\n");
}

std::string BodyOf(const std::string& request) {
  return request.substr(request.find("\r\n\r\n") + 4);
}

// The body of the answer, or status and message of the failure.
std::string Outcome(TKvHttpWebRequest& request) {
  try {
    return request.GetResponse()->ReadAsString();
  } catch (const HttpException& error) {
    return kelvorn::Format("%d %s", error.Code(), error.Message());
  }
}

void Post(TKvHttpWebRequest& request, std::string_view body) {
  request.Change().Method = rmPOST;
  request.Change().ContentLength = std::ssize(body);
  request.WriteBuffer(AsBytes(body));
}

}  // namespace

TEST(HttpRequest, IsExecutedUntilItIsDisconnected) {
  const TWebPeer peer({kDone});
  TKvHttpWebRequest request(kelvorn::Format(" name:word@127.0.0.1:%d/x ", peer.Port()));
  std::string events;
  request.BeforeSendRequest = [&](auto&) { events += "before "; };
  request.AfterSendRequest = [&](auto&) { events += "sent "; };
  request.OnConnected = [&](auto&) { events += "connected "; };
  request.AfterRetrieveHeaders = [&](auto&) { events += "head "; };
  const auto response = request.GetResponse();
  EXPECT_EQ(events, "before sent connected head connected ");
  EXPECT_EQ(response->ResponseUri(), request.Properties().RequestUri());
  EXPECT_EQ(peer.Requests("Authorization: Basic bmFtZTp3b3Jk\r\nConnection: keep-alive\r\n").size(), 1u);

  EXPECT_THROW(request.Change(), HttpException);
  EXPECT_EQ(Outcome(request), "0 The operation is not allowed when the request is executed");
  request.Disconnect();
  EXPECT_EQ(Outcome(request), "done");
}

TEST(HttpRequest, RefusesABodyThatDoesNotFitItsProperties) {
  std::istringstream stream;
  using P = TRequestProperties;
  const std::pair<std::function<void(P&)>, const char*> cases[] = {
      {[](P& p) { p.Method = rmHEAD; }, "Cannot send a content-body with the HEAD verb-type"},
      {[](P& p) { p.ContentLength = -1; }, "ContentLength must be set for POST or PUT requests"},
      {[](P& p) { p.ContentLength = 5; },
       "You must write ContentLength bytes to the request buffer before calling GetResponse"},
      {[](P& p) { p.SetTransferEncoding("chunked"); }, "SendChunked must be set when TransferEncoding is set"},
      {[](P& p) { p.SetSendChunked(true); }, "RequestStream must be assigned when SendChunked is set"},
      {[&](P& p) { p.RequestStream = &stream; }, "RequestStream should not be assigned when SendChunked is set"},
      {[&](P& p) { p.RequestStream = &stream, p.SetSendChunked(true); },
       "Buffered data should not be wrote when SendChunked is set"},
  };
  for (const auto& [change, message] : cases) {
    TKvHttpWebRequest request("127.0.0.1:1");
    Post(request, "body");
    change(request.Change());
    EXPECT_EQ(MessageOf([&] { request.GetResponse(); }), message);
  }
}

TEST(HttpRequest, SendsWhatWasWrittenInBlocks) {
  const TWebPeer peer({kDone});
  TKvHttpWebRequest request(peer.Url());
  Post(request, "replaced");
  std::istringstream stream("skipped start&");
  request.WriteData(stream.ignore(8));
  request.WriteAsStringParams(std::vector<std::string>{"a b=c=d", "é"});
  request.Write(AsBytes("beyond the length"));
  request.Change().ContentLength = 22;
  request.Change().SendBlockSize = 10;
  char copy[30];
  EXPECT_EQ(std::string(copy, request.Read(copy, sizeof copy)), "start&a+b=c%3Dd&%C3%A9");

  std::vector<int64_t> offsets;
  request.BeforeSendData = [&](int64_t offset, int64_t, bool& cancel) {
    offsets.push_back(offset);
    cancel = offsets.size() == 2;
  };
  EXPECT_EQ(MessageOf([&] { request.GetResponse(); }), "Data sending canceled");
  EXPECT_EQ(Outcome(request), "done");
  EXPECT_EQ(offsets, (std::vector<int64_t>{0, 10, 0, 10, 20}));
  EXPECT_EQ(BodyOf(peer.Requests().at(0)), "start&a+b=c%3Dd&%C3%A9");
}

TEST(HttpRequest, SendsChunksAndAllOfThemAgainAfterARedirect) {
  const TWebPeer peer({Redirect("/moved"), kDone});
  TKvHttpWebRequest request(peer.Url());
  std::istringstream stream("0123456789abcdefghijABCDE");
  request.Change().Method = rmPUT;
  request.Change().SetSendChunked(true);
  request.Change().SendBlockSize = 10;
  request.Change().RequestStream = &stream;
  EXPECT_THROW(request.WriteBuffer(AsBytes("x")), HttpException);
  EXPECT_EQ(Outcome(request), "done");
  EXPECT_EQ(BodyOf(peer.Requests("PUT /moved").at(0)),
            "A\r\n0123456789\r\nA\r\nabcdefghij\r\n5\r\nABCDE\r\n0\r\n\r\n");

  request.Disconnect();
  stream.clear(std::ios::failbit);  // like a file that could not be opened
  EXPECT_EQ(MessageOf([&] { request.GetResponse(); }), "Stream read error") << "not an empty body";

  request.Disconnect();
  request.Change().RequestStream = nullptr;
  request.Change().ContentLength = 4;
  request.OnGetNextChunkData = [] { return AsBytes("ab"); };
  EXPECT_EQ(Outcome(request), "done");
  EXPECT_EQ(BodyOf(peer.Requests().back()), "2\r\nab\r\n2\r\nab\r\n0\r\n\r\n");
}

TEST(HttpRequest, FailsOnAStatusThatItCannotHelp) {
  const struct {
    std::string Answer;
    const char* Outcome;
    size_t Requests;
  } cases[] = {
      {"HTTP/1.1 404\r\n\r\n", "404 HTTP status 404", 1},
      {Answer("302 Found"), "302 Found", 1},
      {Redirect("/again"), "302 Found", 3},
      {Redirect("127.0.0.1", "305 Use Proxy"), "305 Use Proxy", 1},
      {kChallenge, "401 Unauthorized", 2},
      {Answer("503 Busy"), "503 Busy", 1},
      {Answer("503 Busy", "", "Retry-After: 16\r\n"), "503 Busy", 1},
      {Answer("502 Bad Gateway"), "502 Bad Gateway", 2},
  };
  for (const auto& c : cases) {
    const TWebPeer peer({c.Answer});
    TKvHttpWebRequest request(peer.Url());
    request.Change().MaximumAutomaticRedirections = 2;
    request.Change().MaximumAutomaticReconnections = 1;
    EXPECT_EQ(Outcome(request), c.Outcome);
    EXPECT_EQ(kelvorn::Format("%d %s", int(request.StatusCode()), request.StatusDescription()), c.Outcome);
    EXPECT_EQ(peer.Requests().size(), c.Requests) << c.Outcome;
  }
}

TEST(HttpRequest, KeepsTheServersWordsOrReturnsAnAllowedStatus) {
  const TWebPeer peer({Answer("404 Not Found", "no such page")});
  TKvHttpWebRequest request(peer.Url());
  try {
    request.GetResponse();
    FAIL();
  } catch (const HttpException& error) {
    EXPECT_EQ(error.ServerMessage(), "no such page");
  }
  request.Change().AllowedStatuses = {scNotFound, scUnknown};
  EXPECT_EQ(request.GetResponse()->StatusCode(), scNotFound);

  request.Disconnect();
  request.Change().SetRequestUri("127.0.0.1:1");
  EXPECT_THROW(request.GetResponse(), SocketException);
}

TEST(HttpRequest, KeepsOnlyTheBeginningOfAnEndlessComplaint) {
  const TWebPeer peer({"HTTP/1.1 500 Broken\r\nContent-Length: 999999999999\r\n\r\n" + std::string(2 << 20, 'x')});
  try {
    TKvHttpWebRequest(peer.Url()).GetResponse();
    FAIL();
  } catch (const HttpException& error) {
    EXPECT_EQ(error.ServerMessage().size(), 1u << 20);
  }
}

// Anybody on the way can end a connection, but only the server can say goodbye in TLS.
TEST(HttpRequest, TakesAnAnswerWithoutLengthForWholeOnlyIfTheServerHasEndedIt) {
  for (const bool saysGoodbye : {true, false}) {
    const auto answer = [&](const std::string&, TScriptedClient& client) {
      client.SendBytes("HTTP/1.1 200 OK\r\n\r\nrows");
      if (saysGoodbye) SSL_shutdown(client.Tls());
      client.Close();
    };
    for (const bool isAnybodyTrusted : {true, false}) {
      const TWebPeer peer(answer, true);
      TKvHttpWebRequest request(peer.Url());
      request.Change().SSLOptions.CA = TestAuthority();
      request.Change().SSLOptions.TrustServerCertificate = isAnybodyTrusted;
      EXPECT_EQ(MessageOf([&] { EXPECT_EQ(request.GetResponse()->ReadAsString(), "rows"); }),
                saysGoodbye ? "" : "Protocol error: message length is invalid");
    }
  }
}

TEST(HttpRequest, WaitsAsLongAsABusyServerAsks) {
  const TWebPeer peer({Answer("503 Busy", "", "Retry-After: 1\r\n"), kDone});
  TKvHttpWebRequest request(peer.Url());
  const TDeadline aSecond(1000);
  EXPECT_EQ(Outcome(request), "done");
  EXPECT_TRUE(aSecond.HasPassed());
}

TEST(HttpRequest, AsksForAnotherLoginWhenDigestHasFailed) {
  const TWebPeer peer({kChallenge, kChallenge, kDone});
  TKvHttpWebRequest request(peer.Url());
  request.Change().Credentials = {"first", "word"};
  request.OnAuthenticationNeeded = [](TKvHttpWebRequest& asker) {
    asker.Disconnect();
    asker.Change().Headers.SetName("Authorization", "Bearer x");
  };
  Post(request, "body");
  EXPECT_EQ(Outcome(request), "done");
  const auto requests = peer.Requests("\r\n\r\nbody");
  ASSERT_EQ(requests.size(), 3u);
  EXPECT_TRUE(Has(requests[1], "Authorization: Digest username=\"first\"") && !Has(requests[1], "Basic"));
  EXPECT_TRUE(Has(requests[2], "Authorization: Bearer x") && !Has(requests[2], "Digest"));
}

TEST(HttpRequest, TakesItsSecretsOnlyToTheSameHostAndNeverOutOfTls) {
  const struct {
    bool FromSecure, ToSecure;
    const char* Host;
    bool KeepsSecrets;
  } cases[] = {
      {false, false, "127.0.0.1", true},
      {false, true, "127.0.0.1", true},
      {false, false, "localhost", false},
      {true, false, "127.0.0.1", false},
  };
  for (const auto& c : cases) {
    for (const bool asksDigest : {false, true}) {
      const TWebPeer to({kDone}, c.ToSecure);
      const std::string redirect = Redirect(to.Url("/there", c.Host));
      const TWebPeer from({asksDigest ? kChallenge : redirect, redirect}, c.FromSecure);
      TKvHttpWebRequest request(from.Url());
      request.Change().Credentials = {"name", "word"};
      request.Change().SSLOptions.CA = TestAuthority();
      Post(request, "body");
      EXPECT_EQ(request.GetResponse()->ResponseUri(), to.Url("/there", c.Host));
      const std::string arrived = to.Requests("POST /there").at(0);
      EXPECT_EQ(BodyOf(arrived), "body");
      EXPECT_EQ(Has(arrived, "Authorization"), c.KeepsSecrets) << arrived;
      EXPECT_EQ(Has(arrived, "Cookie: session=1"), c.KeepsSecrets) << arrived;
    }
  }
}

TEST(HttpRequest, PassesAProxyThatCannotSpeakForTheServer) {
  const std::string forged = Answer("200 OK", "forged");
  const std::pair<std::string, const char*> cases[] = {
      {"HTTP/1.0 200 Connection established\r\n\r\n", "done"},
      {"HTTP/1.1 200 OK\r\n\r\n" + forged, "done"},
      {Answer("299 Other", "forged"), "done"},
      {Answer("407 Who", "text"), "407 Who"},
      {Answer("399 Other", "forged"), "399 Other"},
      {Redirect("https://127.0.0.1/"), "302 Found"},
  };
  for (const auto& [answer, outcome] : cases) {
    const TWebPeer proxy([&](const std::string& request, TScriptedClient& client) {
      client.SendBytes(request.starts_with("CONNECT") ? answer : kDone);
      if (request.starts_with("CONNECT")) StartTls(client);
    });
    TKvHttpWebRequest request("https://localhost/");
    request.Change().Proxy = {"127.0.0.1", proxy.Port(), {"p", "q"}};
    request.Change().SSLOptions.CA = TestAuthority();
    EXPECT_EQ(Outcome(request), outcome) << answer;
    EXPECT_EQ(proxy.Requests("CONNECT localhost:443 ").size(), 1u);
    EXPECT_EQ(proxy.Requests("Proxy-Authorization: Basic cDpx"), proxy.Requests("CONNECT"));
  }
}

TEST(HttpRequest, SendsNothingToAServerThatItDoesNotBelieve) {
  const TWebPeer peer({kDone}, true);
  TKvHttpWebRequest request(peer.Url());
  EXPECT_THROW(request.GetResponse(), kelvorn::EKvError);
  EXPECT_TRUE(peer.Requests().empty());
}

TEST(HttpRequest, StopsWhereverItIsAbortedOrCancelled) {
  for (const std::string& answer : {std::string(), Answer("503 Busy", "", "Retry-After: 3000\r\n")}) {
    for (const bool byToken : {false, true}) {
      const TWebPeer peer({answer});
      TKvHttpWebRequest request(peer.Url());
      request.Change().ReadWriteTimeout = 3000;
      kelvorn::TKvCancellationToken token;
      auto running = std::async(std::launch::async, [&] { request.GetResponse(&token); });
      peer.AwaitRequest("GET");
      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // most often it is asleep by then
      if (byToken) {
        token.Cancel();
        EXPECT_THROW(running.get(), kelvorn::OperationCanceledException);
      } else {
        request.Abort();
        EXPECT_THROW(running.get(), kelvorn::Exception);
      }
    }
  }

  const TWebPeer peer({kDone});
  TKvHttpWebRequest request(peer.Url());
  request.Abort();
  EXPECT_THROW(request.GetResponse(), kelvorn::OperationCanceledException);
  EXPECT_EQ(peer.Connections(), 0);
  EXPECT_EQ(Outcome(request), "done");
}
