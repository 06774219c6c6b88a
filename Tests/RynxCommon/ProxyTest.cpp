#include <gtest/gtest.h>

#include "Support/ScriptedServer.h"
#include "Support/TcpPair.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

TProxyOptions Options(TZnSocksVersion version, const std::string& username = {}, const std::string& password = {}) {
  TProxyOptions options;
  options.SocksVersion = version;
  options.Username = username;
  options.Password = password;
  return options;
}

struct TExchange {
  std::string Expected;  // from the client
  std::string Answer;
};

// Connects through a proxy that plays these exchanges. Returns what stands in the stream after them, or the error.
std::string Play(const std::vector<TExchange>& exchanges, TProxyOptions options, const std::string& host,
                 const std::string& providerName = {}) {
  TScriptedServer proxy({[&](TScriptedClient& client) {
    for (const auto& exchange : exchanges) {
      EXPECT_EQ(client.ReceiveBytes(exchange.Expected.size()), exchange.Expected);
      client.SendBytes(exchange.Answer);
    }
  }});
  options.Hostname = "127.0.0.1";
  options.Port = proxy.Port();
  TZnVioTcp vio(host, 3306, ivIPv4, options, providerName);
  try {
    vio.Connect();
  } catch (const SocketException& error) {
    EXPECT_FALSE(vio.Connected());
    return error.Message();
  }
  return Take(vio, 100);
}

const std::string kGranted = "\5\0\0\1\x7f\0\0\1\x0c\xea"s;

}  // namespace

TEST(Proxy, Socks5) {
  const TProxyOptions plain = Options(svSocks5);
  const TProxyOptions login = Options(svSocks5, "me", "secret");
  TProxyOptions named = plain;
  named.ResolveDNS = false;
  const std::string connect = "\5\1\0\1\x0a\0\0\7\x0c\xea"s;
  const struct {
    TProxyOptions options;
    std::string host;
    std::vector<TExchange> exchanges;
    std::string result;
  } cases[] = {
      // The server speaks first: its greeting may come in one piece with the proxy's answer.
      {plain, "10.0.0.7", {{"\5\1\0"s, "\5\0"s}, {connect, kGranted + "greeting"}}, "greeting"},
      {login, "10.0.0.7", {{"\5\2\0\2"s, "\5\2"s}, {"\1\2me\6secret", "\1\0"s}, {connect, kGranted + "hi"}}, "hi"},
      {login, "10.0.0.7", {{"\5\2\0\2"s, "\5\0"s}, {connect, kGranted + "no login"}}, "no login"},
      {named, "db.far", {{"\5\1\0"s, "\5\0"s}, {"\5\1\0\3\6db.far\x0c\xea"s, "\5\0\0\3\2ab\0\0hi"s}}, "hi"},
      {named, "10.0.0.7", {{"\5\1\0"s, "\5\0"s}, {connect, "\5\0\0\4"s + std::string(18, 'a') + "six"}}, "six"},
      {plain, "10.0.0.7", {{"\5\1\0"s, "\5\xFF"}}, "Socks access denided"},
      {login, "10.0.0.7", {{"\5\2\0\2"s, "\5\2"s}, {"\1\2me\6secret", "\1\1"}}, "Socks access denided"},
      {plain, "10.0.0.7", {{"\5\1\0"s, "\5\0"s}, {connect, "\5\2\0\1"s}}, "Socks access denided [2]"},
      {plain, "10.0.0.7", {{"\5\1\0"s, "\5\0"s}, {connect, "\5\0\0\x9"s}}, "Unknown Socks address type [9]"},
      {Options(svSocks5, "me", std::string(256, 's')),
       "10.0.0.7",
       {{"\5\2\0\2"s, "\5\2"s}},
       "The password is too long for a Socks proxy"},
      {plain, "10.0.0.7", {{"\5\1\0"s, "\5"}}, "The connection was closed during the proxy negotiation"},
  };
  for (const auto& c : cases) EXPECT_EQ(Play(c.exchanges, c.options, c.host), c.result);
}

TEST(Proxy, Socks4) {
  const TProxyOptions options = Options(svSocks4, "me");
  const std::string request = "\4\1\x0c\xea\x0a\0\0\7me\0"s;
  EXPECT_EQ(Play({{request, "\0\x5a\0\0\0\0\0\0hi"s}}, options, "10.0.0.7"), "hi");
  EXPECT_EQ(Play({{request, "\0\x5b\0\0\0\0\0\0"s}}, options, "10.0.0.7"), "Socks access denided");
  EXPECT_EQ(Play({}, options, "a00:7::"), "A Socks4 proxy does not lead to an IPv6 address");
}

TEST(Proxy, Http) {
  const std::string plain = "CONNECT db.far:3306 HTTP/1.0\r\n\r\n";
  EXPECT_EQ(Play({{plain, "HTTP/1.0 200 OK\r\nVia: x\r\n\r\n\r\ngreeting"}}, {}, "db.far"), "\r\ngreeting");
  EXPECT_EQ(Play({{"CONNECT db.far:3306 HTTP/1.1\r\nProxy-Authorization: Basic bWU6c2VjcmV0\r\n\r\n",
                   "HTTP/1.1 200 Go\r\n\r\n"}},
                 Options(svNoSocks, "me", "secret"), "db.far"),
            "");
  EXPECT_EQ(Play({{plain, "HTTP/1.1 407 Who?\r\nVia: x\r\n\r\n"}}, {}, "db.far"), "HTTP error: 407 Who?\r\nVia: x");
  EXPECT_EQ(Play({{plain, "SSH-2.0-x\r\n\r\n"}}, {}, "db.far"), "Unknown HTTP version: SSH-2.0-x");
  EXPECT_EQ(Play({{plain, std::string(2000, 'x')}}, {}, "db.far"), "HTTP response is too large");
  EXPECT_EQ(Play({{"CONNECT db.far:3306 HTTP/1.0\r\nUser-Agent: Us\r\n\r\n", "HTTP/1.0 200 OK\r\n\r\nhi"}}, {},
                 "db.far", "Us"),
            "hi");
  EXPECT_EQ(Play({}, {}, "db.far:25 HTTP/1.0\r\nX: y"), "The host name has a line break in it");
  EXPECT_EQ(Play({}, {}, "db.far", "Us\nX: y"), "The provider name has a line break in it");
}

TEST(Proxy, AHttpProxyMayBeForbidden) {
  TScriptedServer server({[](TScriptedClient& client) { client.SendBytes("direct"); }});
  TProxyOptions options;
  options.Hostname = "no.such.host.invalid";
  options.DenyHttp = true;
  TZnVioTcp vio("127.0.0.1", server.Port(), ivIPv4, options);
  vio.Connect();
  std::string text(6, '\0');
  EXPECT_EQ(vio.Read(text.data(), 6), 6u);
  EXPECT_EQ(text, "direct");
}

TEST(Proxy, OurSideOfSocks) {
  const std::string greeting = "\5\1\0"s, welcome = "\5\0"s, granted4 = "\0\x5a\0\0\0\0\0\0"s;
  const std::string granted5 = welcome + kGranted, request4 = "\4\1\x0c\xea\x0a\0\0\xc8"s;
  const struct {
    std::string request, result, answer;
  } cases[] = {
      {request4 + "me\0rest"s, "10.0.0.200:3306 rest", granted4},
      {greeting + "\5\1\0\1\x0a\0\0\7\0\x50rest"s, "10.0.0.7:80 rest", granted5},
      {"\5\2\1\2\5\1\0\3\6db.far\xff\xff"s, "db.far:65535 ", granted5},
      {greeting + "\5\1\0\4"s + std::string(15, '\0') + "\xab\0\1"s, "0000:0000:0000:0000:0000:0000:0000:00AB:1 ",
       granted5},
      {request4 + std::string(1100, 'u'), "Socks request is too large", ""},
      {"\4\2\0\1\1\1\1\1\0"s, "Unsupported Socks command type", ""},
      {"\6\1", "Unknown Socks version", ""},
      {"\5\1\1", "Unsupported Socks auth type", ""},
      {greeting + "\4\1\0\1"s, "Unknown Socks version", welcome},
      {greeting + "\5\3\0\1"s, "Unsupported Socks command type", welcome},
      {greeting + "\5\1\0\2"s, "Unknown Socks address type", welcome},
      {greeting + "\5\1\0\3\6db"s, "The connection was closed during the proxy negotiation", welcome},
  };
  for (const auto& c : cases) {
    const auto [client, server] = TTcpPair();
    Put(*client, c.request);
    client->Shutdown();
    std::string result;
    result += MessageOf([&, &server = server] {
      const auto [host, port] = server->ReadSocksRequest();
      server->WriteSocksResponse("127.0.0.1", 3306);
      result = host + ":" + std::to_string(port) + " " + Take(*server, 100);
    });
    server->Shutdown();
    EXPECT_EQ(result, c.result);
    EXPECT_EQ(Take(*client, 100), c.answer) << c.result;
  }
  EXPECT_EQ(MessageOf([] { TTcpPair().Server->WriteSocksResponse("127.0.0.1", 1); }), "Unknown Socks version");
}
