// The tunnel against scripts that are slow, odd or broken.
#include "Http/VioHttp.h"

#include <openssl/ssl.h>
#include <unistd.h>

#include <future>
#include <map>

#include "Support/Child.h"
#include "Transport/SSLIOHandler.h"
#include "WebPeer.h"

using namespace rynx;
using kelvorn::Format;

namespace {

std::string Ok(const std::string& text = {}) {
  return Answer("200 OK", "OK:" + text);
}

// Answers the n-th request of its action.
using TAction = std::function<void(size_t n, TScriptedClient&)>;

// One after the other, and the last one from then on. Each connection ends behind its answer.
TAction Says(std::vector<std::string> answers) {
  return [answers](size_t n, TScriptedClient& client) {
    client.SendBytes(answers[std::min(n, answers.size() - 1)]);
    client.Close();
  };
}

void Silence(size_t, TScriptedClient&) {}

// Goes on behind this beginning until the client leaves, and is never silent for long.
TAction Drips(const std::string& beginning) {
  return [beginning](size_t, TScriptedClient& client) {
    for (client.SendBytes(beginning);; std::this_thread::sleep_for(std::chrono::milliseconds(20)))
      client.SendBytes("x");
  };
}

// A script that does well all that the test does not speak of, and a tunnel to it.
struct TTunnel {
  explicit TTunnel(std::map<char, TAction> actions = {}, bool isSecure = false)
      : Actions(std::move(actions)),
        Peer(
            [this](const std::string& request, TScriptedClient& client) {
              const char letter = request[request.find("?a=") + 3];
              Actions.contains(letter) ? Actions.at(letter)(Count(letter) - 1, client) : client.SendBytes(Ok());
            },
            isSecure),
        Vio(std::make_shared<TODBCSSLIOHandler>(),
            {.Server = "db &x\r\n", .Port = 3306, .Http = {true, Peer.Url("/script"), "name", "word", true}}) {
    Actions.try_emplace('c', Silence);
    Actions.try_emplace('t', Says({Ok("7\n600\n")}));
  }

  size_t Count(char letter) const { return Peer.Requests(std::string("?a=") + letter).size(); }

  std::map<char, TAction> Actions;
  TWebPeer Peer;
  TZnVioHttp Vio;
};

struct TOpenTunnel : TTunnel {
  explicit TOpenTunnel(std::map<char, TAction> actions = {}, bool isSecure = false)
      : TTunnel(std::move(actions), isSecure) {
    Vio.Connect();
  }
};

}  // namespace

TEST(VioHttp, SpeaksTheScriptsProtocol) {
  TTunnel tunnel({{'t', Says({Answer("200 OK", "ER:not yet"), Ok("7\n"), Answer("200 OK", "ok:\n 7\r\n600 \n")})}});
  EXPECT_FALSE(Put(tunnel.Vio, "early"));
  tunnel.Vio.Close();
  tunnel.Vio.SetIPVersion(ivIPBoth);
  EXPECT_EQ(tunnel.Peer.Connections(), 0);

  tunnel.Vio.Connect();
  EXPECT_THROW(tunnel.Vio.SetIPVersion(ivIPv4), SocketException);
  const TByteView parts[] = {kelvorn::AsBytes("hel"), {}, kelvorn::AsBytes("lo")};
  EXPECT_EQ(tunnel.Vio.Write(parts), 5u);
  EXPECT_FALSE(tunnel.Vio.WaitForData(0));
  tunnel.Vio.Close();
  tunnel.Vio.Close();
  EXPECT_FALSE(tunnel.Vio.Connected());

  tunnel.Peer.AwaitRequest("?a=c");
  tunnel.Peer.AwaitRequest("?a=x&port=7 ");
  const std::string start = tunnel.Peer.Requests("GET /script/?a=c&s=db+%26x%0D%0A&p=3306&id=").at(0);
  const size_t at = start.find("&s=");
  EXPECT_EQ(tunnel.Peer.Requests("?a=t" + start.substr(at, start.find("&port=0 ") + 8 - at)).size(), 3u);
  EXPECT_EQ(tunnel.Peer.Requests("?a=w").at(0),
            Format("POST /script/?a=w&port=7 HTTP/1.1\r\nHost: 127.0.0.1:%d\r\nCache-Control: no-store,no-cache\r\n"
                   "Pragma: no-cache\r\nAuthorization: Basic bmFtZTp3b3Jk\r\nConnection: keep-alive\r\n"
                   "Content-Type: application/octet-stream\r\nContent-Length: 5\r\n\r\nhello",
                   tunnel.Peer.Port()));
  EXPECT_EQ(tunnel.Peer.Requests().size(), 6u);
}

TEST(VioHttp, CutsALargeWriteAndCountsWhatHasArrived) {
  TOpenTunnel tunnel({{'w', Says({Ok(), Ok(), Answer("200 OK", "ER:full")})}});
  EXPECT_EQ(tunnel.Vio.Write(kelvorn::TBytes(5'000'000)), 4194304u);
  EXPECT_EQ(tunnel.Peer.Requests("Content-Length: 2097152").size(), 2u);
  EXPECT_EQ(tunnel.Peer.Requests("Content-Length: 805696").size(), 1u);
}

// The reader gives up at each stop, as after a time-out, and comes back.
TEST(VioHttp, LosesNothingWhereverAnAnswerStops) {
  const std::string answers[] = {
      Ok("hello"),
      "HTTP/1.1 200 OK\r\n\r\nOK:hello",
      "HTTP/1.1 200\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nO\r\n4\r\nK:he\r\n3\r\nllo\r\n0\r\n\r\n",
  };
  for (const bool isSecure : {false, true}) {
    for (const std::string& answer : answers) {
      std::counting_semaphore<> sent(0), mayGoOn(0);
      const auto drip = [&](size_t n, TScriptedClient& client) {
        if (n != 0) return client.SendBytes(Ok("!"));
        sent.release();
        for (const char c : answer) {
          mayGoOn.acquire();
          client.SendBytes({&c, 1});
          sent.release();
        }
        if (isSecure) SSL_shutdown(client.Tls());
        client.Close();
      };
      TOpenTunnel tunnel({{'r', drip}}, isSecure);
      for (int patience = 10; !sent.try_acquire(); patience += 10) EXPECT_FALSE(tunnel.Vio.WaitForData(patience));
      std::string got;
      for (size_t i = 0; i < answer.size(); ++i) {
        mayGoOn.release();
        sent.acquire();
        for (char c; tunnel.Vio.WaitForData(0) && tunnel.Vio.ReadSome(&c, 1) == 1;) got += c;
      }
      EXPECT_EQ(got + Take(tunnel.Vio, 6 - got.size()), "hello!") << answer << tunnel.Vio.LastError();
      EXPECT_EQ(tunnel.Count('r'), 2u);
    }
  }
}

TEST(VioHttp, TakesATestAnswerThatComesInPieces) {
  TOpenTunnel tunnel({{'t', Says({"HTTP/1.1 200\r\nTransfer-Encoding: chunked\r\n\r\n"
                                  "2\r\nOK\r\n2\r\n:1\r\n3\r\n2\n6\r\n3\r\n00\n\r\n0\r\n\r\n"})}});
  Put(tunnel.Vio, "x");
  EXPECT_EQ(tunnel.Peer.Requests("?a=w&port=12 ").size(), 1u);
}

TEST(VioHttp, WaitsOnForTheSameAnswerAfterATimeOut) {
  std::promise<void> mayAnswer;
  TOpenTunnel tunnel({{'r', [&](size_t, TScriptedClient& client) {
                         mayAnswer.get_future().wait();
                         client.SendBytes(Ok("late"));
                       }}});
  tunnel.Vio.SetReceiveTimeout(1);
  EXPECT_EQ(Take(tunnel.Vio, 4), "");
  EXPECT_TRUE(tunnel.Vio.TimedOut());
  tunnel.Vio.SetReceiveTimeout(0);
  EXPECT_TRUE(Put(tunnel.Vio, "meanwhile"));
  mayAnswer.set_value();
  EXPECT_EQ(Take(tunnel.Vio, 4), "late");
  EXPECT_EQ(tunnel.Count('r'), 1u);
}

TEST(VioHttp, EndsWhenAReadIsEmptyAlthoughThereIsSomething) {
  TOpenTunnel tunnel({{'r', Says({Ok(), Ok("a"), Ok(), Ok("b"), Ok()})},
                      {'s', Says({Answer("200 OK", "ER:"), Answer("200 OK", "..."), Ok()})}});
  EXPECT_EQ(Take(tunnel.Vio, 10), "ab");
  EXPECT_EQ(tunnel.Vio.LastError(), "");
  EXPECT_EQ(tunnel.Count('r'), 6u);
  EXPECT_EQ(tunnel.Count('s'), 5u);
}

TEST(VioHttp, AWaitHasItsTimeOutAndItsPauses) {
  for (const TAction& wait : {Says({Answer("200 OK", "ER:")}), TAction(Silence)}) {
    TOpenTunnel tunnel({{'s', wait}});
    const TDeadline due(200);
    EXPECT_FALSE(tunnel.Vio.WaitForData(200));
    EXPECT_TRUE(due.HasPassed());
    EXPECT_LE(tunnel.Count('s'), 4u);
    EXPECT_TRUE(tunnel.Vio.Connected());
  }
  TOpenTunnel tunnel({{'s', Says({Answer("500 Broken")})}});
  EXPECT_THROW(tunnel.Vio.WaitForData(-1), HttpException);
}

TEST(VioHttp, AWebServerMayBeSlowerThanOurWaitsAreLong) {
  const auto after = [](int milliseconds) {
    return [=](size_t, TScriptedClient& client) {
      std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
      client.SendBytes(Ok());
    };
  };
  TOpenTunnel tunnel({{'s', after(100)}, {'w', after(1200)}, {'r', Says({Ok("x")})}});
  tunnel.Vio.SetReceiveTimeout(1);
  EXPECT_TRUE(Put(tunnel.Vio, "x"));
  while (!tunnel.Vio.WaitForData(5)) ASSERT_LE(tunnel.Count('s'), 1u);
}

TEST(VioHttp, ClosesAfterAFailedReadOrWriteAndNeverRepeatsIt) {
  const std::pair<std::string, const char*> cases[] = {
      {Answer("200 OK", "er:no relay"), "no relay"},
      {Answer("200 OK", "ER:"), "HTTP script reported error"},
      {Answer("200 OK", "XY:zz"), "HTTP script unknown error: XY:zz"},
      {Answer("200 OK", "OK"), "Invalid script response. Failed to read success flag"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nO", "Protocol error: message length is invalid"},
      {Answer("502 Bad Gateway"), "Bad Gateway"},
      {Answer("503 Busy", "", "Retry-After: 1\r\n"), "Busy"},
  };
  for (const auto& [answer, message] : cases) {
    for (const char letter : {'r', 'w'}) {
      TOpenTunnel tunnel({{letter, Says({answer, Ok("more")})}});
      for (int i = 0; i < 2; ++i) EXPECT_FALSE(letter == 'w' ? Put(tunnel.Vio, "x") : !Take(tunnel.Vio, 1).empty());
      EXPECT_EQ(tunnel.Vio.LastError(), message);
      EXPECT_FALSE(tunnel.Vio.Connected() || tunnel.Vio.TimedOut());
      EXPECT_EQ(tunnel.Count(letter), 1u);
      tunnel.Peer.AwaitRequest("?a=x");
    }
  }
}

TEST(VioHttp, NeverReadsOnBehindAHole) {
  TOpenTunnel tunnel({{'r', Says({"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nOK:123", Ok("789")})}});
  EXPECT_EQ(Take(tunnel.Vio, 6), "123");
  EXPECT_EQ(tunnel.Vio.LastError(), "Protocol error: message length is invalid");
}

// Over TLS the end of an answer without a length can be told from a cut, whoever the server is.
TEST(VioHttp, TakesACutForNoEnd) {
  for (const auto cut : {&TScriptedClient::Close, &TScriptedClient::Reset}) {
    const auto answer = [&](size_t n, TScriptedClient& client) {
      client.SendBytes(n == 0 ? "HTTP/1.1 200 OK\r\n\r\nOK:123" : Ok("789"));
      (client.*cut)();
    };
    TOpenTunnel tunnel({{'r', answer}}, true);
    EXPECT_EQ(Take(tunnel.Vio, 6), "123");
    EXPECT_NE(tunnel.Vio.LastError(), "");
    EXPECT_EQ(tunnel.Count('r'), 1u);
  }
}

TEST(VioHttp, IsNotRedirectedOutOfTls) {
  const TWebPeer plain({Ok("7\n600\n")});
  const TAction redirect = Says({Answer("302 Found", "", "Location: " + plain.Url() + "\r\n")});
  TTunnel tunnel({{'c', redirect}, {'t', redirect}}, true);
  EXPECT_EQ(MessageOf([&] { tunnel.Vio.Connect(); }),
            "Cannot establish HTTP connection: The server redirects from https to http");
  EXPECT_EQ(tunnel.Count('c'), 3u);
  EXPECT_EQ(plain.Connections(), 0);
}

TEST(VioHttp, GivesUpAConnectInTimeAndWithoutHammering) {
  // The start request sleeps before its second try when the test succeeds.
  const TDeadline longBefore(20'000);
  TOpenTunnel(
      {{'c', Says({Answer("503 Busy", "", "Retry-After: 30\r\n")})}, {'t', Says({Ok(), Ok(), Ok("7\n600\n")})}});

  for (const TAction& test : {Says({Answer("200 OK", "ER:")}), TAction(Silence)}) {
    TTunnel tunnel({{'t', test}});
    tunnel.Vio.SetDeadline(TDeadline(300));
    EXPECT_TRUE(MessageOf([&] { tunnel.Vio.Connect(); }).starts_with("Cannot establish HTTP connection"));
    EXPECT_LE(tunnel.Count('t'), 5u);
  }
  EXPECT_FALSE(longBefore.HasPassed());
}

TEST(VioHttp, NoAnswerOutlastsTheDeadline) {
  TOpenTunnel complaining({{'r', Drips("HTTP/1.1 500 Broken\r\nContent-Length: 999999\r\n\r\n")}});
  complaining.Vio.SetDeadline(TDeadline(300));
  EXPECT_EQ(Take(complaining.Vio, 1), "");

  TOpenTunnel flooding({{'r', Says({Ok(std::string(100'000, 'x'))})}});
  char c;
  EXPECT_EQ(flooding.Vio.ReadSome(&c, 1), 1u);
  flooding.Vio.SetDeadline(TDeadline(0));
  EXPECT_EQ(flooding.Vio.ReadSome(&c, 1), 0u);
  EXPECT_TRUE(flooding.Vio.TimedOut());
  flooding.Vio.SetDeadline({});
  EXPECT_EQ(Take(flooding.Vio, 99'999).size(), 99'999u);
}

TEST(VioHttp, IsNotKeptFromClosing) {
  TOpenTunnel tunnel({{'x', Drips("HTTP/1.1 200 ")}});
  tunnel.Vio.Close();
  EXPECT_FALSE(tunnel.Vio.Connected());
}

TEST(VioHttp, AbortWakesWhateverWaits) {
  const std::pair<char, std::function<bool(TZnVio&)>> cases[] = {
      {'t', [](TZnVio& vio) { return MessageOf([&] { vio.Connect(); }).empty(); }},
      {'r', [](TZnVio& vio) { return !Take(vio, 1).empty(); }},
      {'w', [](TZnVio& vio) { return Put(vio, "x"); }},
      {'s', [](TZnVio& vio) { return !vio.WaitForData(-1); }},
  };
  for (const auto& [letter, succeeds] : cases) {
    TTunnel tunnel({{letter, Silence}});
    tunnel.Vio.SetTimeout(0);
    if (letter != 't') tunnel.Vio.Connect();
    auto waiting = std::async(std::launch::async, succeeds, std::ref(tunnel.Vio));
    tunnel.Peer.AwaitRequest(std::string("?a=") + letter);
    tunnel.Vio.Abort();
    EXPECT_FALSE(waiting.get()) << letter;
    EXPECT_NE(tunnel.Vio.LastError(), "");
    tunnel.Vio.Close();
    if (letter != 't') tunnel.Vio.Connect();
  }
}

TEST(VioHttp, KeepsTheRelayAliveAndReportsWhenThatFails) {
  EXPECT_EQ(TZnVioHttp::KeepAliveInterval(60, 30), 30000u);
  EXPECT_EQ(TZnVioHttp::KeepAliveInterval(60, 0), 53000u);
  EXPECT_EQ(TZnVioHttp::KeepAliveInterval(1, 30), 1000u);
  EXPECT_EQ(TZnVioHttp::KeepAliveInterval(INT32_MAX, 30), uint32_t{INT32_MAX});

  TOpenTunnel hanging({{'t', Says({Ok("7\n1\n")})}, {'l', Silence}});
  TOpenTunnel failing({{'t', Says({Ok("7\n1\n")})}, {'l', Says({Ok(), Answer("200 OK", "ER:gone")})}});
  while (failing.Vio.Connected()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_FALSE(Put(failing.Vio, "x"));
  EXPECT_EQ(failing.Vio.LastError(), "gone");
  EXPECT_EQ(failing.Count('l'), 2u);

  hanging.Peer.AwaitRequest("?a=l&port=7 ");
  const TDeadline longBefore(20'000);
  hanging.Vio.Close();
  EXPECT_FALSE(longBefore.HasPassed());
}

// As the keep-alive of SSH does. It takes the thread sanitizer to see a race here.
TEST(VioHttp, CanBeAskedWhetherItIsOpenWhileAnotherThreadWrites) {
  TOpenTunnel tunnel({{'w', Says({Answer("200 OK", "ER:gone")})}});
  auto isSent = std::async(std::launch::async, [&] { return Put(tunnel.Vio, "x"); });
  while (tunnel.Vio.Connected()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_FALSE(isSent.get());
}

TEST(VioHttp, ReceivesOnAThread) {
  TOpenTunnel tunnel({{'r', Says({Ok("news")})}});
  uint8_t buffer[1];
  std::promise<size_t> came;
  tunnel.Vio.BeginReceive(buffer, [&] { came.set_value(tunnel.Vio.EndReceive()); });
  EXPECT_EQ(came.get_future().get(), 1u);
  EXPECT_EQ(buffer[0], 'n');
  tunnel.Vio.Close();
}

TEST(VioHttp, AForkedChildLeavesTheRelayToItsParent) {
  TOpenTunnel tunnel({{'r', Says({Ok(std::string(100'000, 'x'))})}}, true);
  EXPECT_EQ(Take(tunnel.Vio, 1), "x");
  EXPECT_TRUE(SucceedsInChild([&] { tunnel.Vio.Close(); }));
  EXPECT_EQ(Take(tunnel.Vio, 99'999).size(), 99'999u);
  EXPECT_EQ(tunnel.Count('x'), 0u);
}
