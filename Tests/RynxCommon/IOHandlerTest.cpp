// The options of a way to the server, and what handlers and layers do before any protocol is put in between.
#include "Transport/IOHandler.h"

#include <gtest/gtest.h>

#include "Support/ScriptedServer.h"
#include "Support/TcpPair.h"
#include "Transport/Addresses.h"

using namespace rynx;

namespace {

// Hands back what CreateLink makes with no layer on top, so the tests below see the behaviour of
// the base classes alone.
struct TPlainHandler : TZnIOHandler {
  std::unique_ptr<TZnVio> CreateHandle(const TZnRoute& route) override { return CreateLink(route); }
};

TEST(TransportOptions, AreEqualWhereOneConnectionServesBoth) {
  TProxyOptions proxy;
  // ResolveDNS alone does not tell two option sets apart, but a password does, even with nothing
  // else filled in.
  proxy.ResolveDNS = false;
  EXPECT_TRUE(proxy.Equals({}));
  proxy.Password = "word";
  EXPECT_FALSE(proxy.Equals({}));

  THttpOptions http;
  http.Enabled = true;
  EXPECT_TRUE(http.Equals({}));
  http.TrustServerCertificate = true;
  EXPECT_FALSE(http.Equals({}));

  TSSLOptions ssl;
  EXPECT_TRUE(ssl.Equals({}));
  ssl.IdentityDNSName = "db";
  EXPECT_FALSE(ssl.Equals({}));
}

TEST(TransportOptions, AnIPv6AddressNeedsNoVersion) {
  // The address itself decides the family: AF_INET6 comes back although ivIPv4 is asked for.
  EXPECT_EQ(ResolveHost("::1", 3306, ivIPv4).at(0).Storage.ss_family, AF_INET6);
}

TEST(IOHandler, KnowsNoTlsOfItself) {
  const TScriptedServer server({[](TScriptedClient& client) { client.SendBytes("hello"); }});
  const auto handle = TPlainHandler().Connect({.Server = "127.0.0.1", .Port = server.Port()});
  handle->SetIsSecure(true);
  EXPECT_FALSE(handle->IsSecure());
  EXPECT_EQ(MessageOf([&] { handle->Renegotiate(); }), "Not overriden in an inherited class");
  EXPECT_EQ(Take(*handle, 5), "hello");
}

TEST(IOHandler, NeverGoesRoundATunnel) {
  const TZnRoute route{.Server = "127.0.0.1", .Port = 3306, .Http = {true, "http://127.0.0.1/", "", ""}};
  EXPECT_EQ(MessageOf([&] { TPlainHandler().CreateHandle(route); }), "The HTTP tunnel needs its handler");
}

TEST(VioHandler, HandsItsDeadlineAndAbortDown) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.SendBytes(client.ReceiveBytes(4));
    client.StaySilent();
  }});
  TPlainHandler handler;
  TZnVioHandler vio(handler, {.Server = "127.0.0.1", .Port = server.Port()});
  vio.SetTimeout(0);
  vio.Connect();
  {
    // The inner scope of an hour must not stretch the shorter outer one. The server answers only
    // after four bytes, so the first Take can end just by the deadline. Had "late" gone out, the
    // echo read below would be "late" and not "ping".
    const TDeadlineScope soon(vio, TDeadline(20));
    const TDeadlineScope later(vio, TDeadline::OfSeconds(3600));
    EXPECT_EQ(Take(vio, 1), "");
    EXPECT_TRUE(vio.TimedOut());
    EXPECT_FALSE(Put(vio, "late"));
  }
  EXPECT_TRUE(Put(vio, "ping"));
  EXPECT_EQ(Take(vio, 4), "ping");

  // Abort may come before or during the Take, and both must end with ECONNABORTED. The thread is
  // declared after vio, so it is joined before vio is destroyed.
  std::jthread other([&] { vio.Abort(); });
  EXPECT_EQ(Take(vio, 1), "");
  EXPECT_EQ(vio.LastErrorCode(), ECONNABORTED);
}

}  // namespace
