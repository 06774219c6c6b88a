// The connections under the requests, and their pool.
#include <openssl/ssl.h>

#include <future>

#include "Http/ConnectionPool.h"
#include "Transport/SSLIOHandler.h"
#include "WebPeer.h"

using namespace rynx;
using namespace std::chrono_literals;

namespace {

using TParameters = TKvSecureConnectionParameters;

// Sets an IOHandler for plain connections as well. Tests that need a secure connection to be
// refused take it away again.
TParameters To(const TWebPeer& peer, bool isSecure = false) {
  TParameters parameters;
  parameters.Hostname = "127.0.0.1";
  parameters.Port = peer.Port();
  parameters.IsSecure = isSecure;
  parameters.SSLOptions.CA = TestAuthority();
  parameters.IOHandler = std::make_shared<TODBCSSLIOHandler>();
  return parameters;
}

// The extra line break leaves an empty line after the request, which ends its head. Talk answers
// with a single line and no HTTP, so the answer is read with ReadLine.
void Ask(TKvSecureConnection& connection, const std::string& path = "/") {
  connection.WriteLine("GET " + path + "\r\n");
}

// Answers with a line that says how the session began; /leave is answered by closing.
void Talk(const std::string& request, TScriptedClient& client) {
  if (Has(request, "/leave")) return client.Close();
  // A plain client has no TLS object, so that is asked before the session is looked at.
  client.SendBytes(!client.Tls() ? "plain\r\n" : SSL_session_reused(client.Tls()) ? "resumed\r\n" : "new\r\n");
}

}  // namespace

// Takes one connection through its whole life, first plain and then secure. The steps are the
// same, and only IsSecure and the greeting may differ.
TEST(SecureConnection, IsMadeOnceAndKnowsItsSocket) {
  for (const bool isSecure : {false, true}) {
    const TWebPeer peer(Talk, isSecure);
    TParameters parameters = To(peer, isSecure);
    // Another loopback address than the server's, so that GetLocalIP and GetRemoteIP cannot be
    // mixed up unnoticed.
    parameters.BindAddress = "127.0.0.2";
    TKvSecureConnection connection;
    EXPECT_EQ(MessageOf([&] { connection.InitVio(parameters, nullptr); }), "Invalid input arguments");
    connection.CreateVio(parameters);
    EXPECT_EQ(MessageOf([&] { connection.CreateVio(parameters); }), "Secure connection is already created");
    connection.Connect();
    // Called after Connect. On a plain connection it must change nothing, which the next line
    // checks.
    connection.SetIsSecure(true);
    EXPECT_EQ(connection.IsSecure(), isSecure);
    EXPECT_EQ(connection.GetLocalIP() + " " + connection.GetRemoteIP(), "127.0.0.2 127.0.0.1");
    EXPECT_EQ(connection.GetRemotePort(), peer.Port());
    EXPECT_NE(connection.GetLocalPort(), 0);
    EXPECT_THROW(connection.SetSocketOption(-1, -1, 0), SocketException);

    connection.Renegotiate();
    Ask(connection);
    // The handler may run on another thread, so the line is handed over through a promise and the
    // test waits for it.
    std::promise<std::string> line;
    connection.SetOnAsyncReceive([&] { line.set_value(connection.ReadLine()); });
    EXPECT_EQ(line.get_future().get(), isSecure ? "new" : "plain");
    // The handler refers to the promise, which can be set only once and ends with this turn of the
    // loop, so it is taken off before anything else arrives.
    connection.SetOnAsyncReceive({});

    int disconnects = 0;
    connection.SetAfterDisconnect([&] { ++disconnects; });
    connection.Disconnect();
    connection.Disconnect();
    // The second Disconnect finds nothing to end and must not call the handler again.
    EXPECT_EQ(disconnects, 1);
    EXPECT_FALSE(connection.CheckIsConnected());
  }
}

TEST(SecureConnection, ResumesTheSessionOfAnother) {
  const TWebPeer peer(Talk, true);
  TParameters parameters = To(peer, true);
  // Connects, turns on TLS and returns the greeting, which tells whether the server saw a new or a
  // resumed session. Reading the answer matters too: in TLS 1.3 the session ticket comes after the
  // handshake.
  const auto talk = [](TKvSecureConnection& connection) {
    connection.Connect();
    connection.SetIsSecure(true);
    Ask(connection);
    return connection.ReadLine();
  };
  TKvSecureConnection first, second, plain;
  first.CreateVio(parameters);
  EXPECT_EQ(talk(first), "new");
  // InitVio accepts a transport that the caller has made, where CreateVio makes its own.
  second.InitVio(parameters, std::make_unique<TZnVioTcp>("127.0.0.1", peer.Port()));
  // The session must be assigned before talk connects, as it is offered in the handshake.
  second.AssignSession(first);
  EXPECT_EQ(talk(second), "resumed");

  // Without a handler CreateVio refuses secure parameters, so plain never becomes secure and can
  // stand on the wrong side of AssignSession in both checks below.
  parameters.IOHandler = nullptr;
  EXPECT_EQ(MessageOf([&] { plain.CreateVio(parameters); }), "Secure connection is not available");
  EXPECT_EQ(MessageOf([&] { plain.AssignSession(first); }), "Connection is not secure");
  EXPECT_EQ(MessageOf([&] { first.AssignSession(plain); }), "Source connection is not secure");
}

TEST(SecureConnection, ARequestResumesTheSessionOfAnother) {
  const auto tell = [](const std::string&, TScriptedClient& client) {
    client.SendBytes(Answer("200 OK", SSL_session_reused(client.Tls()) ? "resumed" : "new"));
  };
  const TWebPeer peer(tell, true);
  TKvHttpWebRequest first(peer.Url()), second(peer.Url());
  first.Change().SSLOptions.CA = second.Change().SSLOptions.CA = TestAuthority();
  // The first request has not connected yet and so has no session to give. After its response the
  // same call succeeds.
  EXPECT_THROW(second.AssignSecureSession(first), HttpException);
  EXPECT_EQ(first.GetResponse()->ReadAsString(), "new");
  second.AssignSecureSession(first);
  EXPECT_EQ(second.GetResponse()->ReadAsString(), "resumed");
  EXPECT_TRUE(second.IsSecure());
}

namespace {

// Sends one request and returns the status text. The connections are grouped under the name of the
// running test, so no test finds those of another. The request ends on return and lets go of its
// connection, which is when the pool may take it back.
std::string Get(const std::string& url, const std::function<void(TRequestProperties&)>& change = {}) {
  TKvHttpWebRequest request(url);
  request.Change().ConnectionGroupName = testing::UnitTest::GetInstance()->current_test_info()->name();
  if (change) change(request.Change());
  return request.GetResponse()->StatusDescription();  // the body is left unread
}

}  // namespace

TEST(ConnectionPool, KeepsAConnectionOnlyAfterAnAnswerThatHasAnEnd) {
  // The number is how many connections two requests in a row need: 1 if the first was kept, 2 if
  // it was not. An answer with neither length nor chunks ends only when the connection does, and
  // bytes after the end of an answer make the connection unfit for another request.
  const std::pair<std::string, int> cases[] = {
      {Answer("200 OK", "body"), 1},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nbody\r\n0\r\n\r\n", 1},
      {"HTTP/1.1 200 OK\r\n\r\nbody", 2},
      {Answer("200 OK", "body", "Connection: close\r\n"), 2},
      {Answer("200 OK", "body") + Answer("200 Surplus"), 2},
      {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n", 2},
  };
  for (const auto& [answer, connections] : cases) {
    const TWebPeer peer({answer});
    EXPECT_EQ(Get(peer.Url()) + Get(peer.Url()), "OKOK");
    EXPECT_EQ(peer.Connections(), connections) << answer;
    // Empties the pool, so that no idle connection is left for the next case.
    TKvConnectionPoolManager::Clear();
  }
}

TEST(ConnectionPool, TakesItBackOnlyFromItsLastHolder) {
  const TWebPeer peer({Answer("200 OK")});
  TKvHttpWebRequest holder(peer.Url());
  // The same group name that Get uses, so both draw from the same pool.
  holder.Change().ConnectionGroupName = "TakesItBackOnlyFromItsLastHolder";
  holder.GetResponse();
  // The response of holder is already gone, but the request still has the connection, so this one
  // needs a second.
  Get(peer.Url());
  EXPECT_EQ(peer.Connections(), 2);
  holder.Disconnect();
  Get(peer.Url());
  // The third request finds a connection to use, so the server does not see a new one.
  EXPECT_EQ(peer.Connections(), 2);
}

// The sites need not exist, since every request goes to the proxy, whose count of connections
// tells whether one was shared.
TEST(ConnectionPool, SharesNothingBetweenSitesLoginsOrTrusts) {
  const TWebPeer proxy({Answer("200 OK")});
  const auto get = [&](const char* url, const char* password, bool trusts) {
    Get(url, [&](TRequestProperties& p) {
      p.Proxy = {"127.0.0.1", proxy.Port(), {"name", password}};
      p.SSLOptions.TrustServerCertificate = trusts;
      // Differs whenever the count has grown: 100 for the first call, 101 for the second. That the
      // second still shares the connection shows that timeouts do not keep requests apart.
      p.ReadWriteTimeout = 100 + proxy.Connections();
    });
    return proxy.Connections();
  };
  EXPECT_EQ(get("site/a", "word", false), 1);
  // The case of a host name and the path make no difference. A different host, port, password or
  // trust setting does, and each adds one connection below.
  EXPECT_EQ(get("SITE/b", "word", false), 1);
  EXPECT_EQ(get("other/a", "word", false), 2);
  EXPECT_EQ(get("site:81/a", "word", false), 3);
  EXPECT_EQ(get("site/a", "WORD", false), 4);
  EXPECT_EQ(get("site/a", "word", true), 5);
}

// The server closes after each answer, so the second request may be given a connection that is
// already dead and has to make a new one by itself.
TEST(ConnectionPool, ARequestOutlivesAConnectionThatTheServerHasClosed) {
  const TWebPeer peer([](const std::string&, TScriptedClient& client) {
    client.SendBytes(Answer("200 OK"));
    client.Close();
  });
  EXPECT_EQ(Get(peer.Url()) + Get(peer.Url()), "OKOK");
  // With no reconnections allowed, the failure on the pooled connection reaches the caller.
  const std::string failure =
      MessageOf([&] { Get(peer.Url(), [](auto& p) { p.MaximumAutomaticReconnections = 0; }); });
  EXPECT_TRUE(failure.starts_with("Error on data")) << failure;
}

namespace {

using TConnections = std::vector<std::shared_ptr<TKvSecureConnection>>;

// They go back to the pool when they are let go.
TConnections TakeConnected(TKvConnectionPool& pool, int count) {
  TConnections connections;
  for (int i = 0; i < count; ++i) {
    // Refers to the connection itself, not to its place in the vector, so it stays valid when the
    // vector grows.
    TKvSecureConnection& connection = *connections.emplace_back(pool.GetConnection());
    if (!connection.IsConnected()) connection.Connect();
    connection.TryReturnToPool();
  }
  return connections;
}

// Waits until the close has arrived. Otherwise the pool could look at the connection too early and
// still find it alive.
void LetTheServerLeave(TKvSecureConnection& connection) {
  Ask(connection, "/leave");
  connection.WaitForData(-1);
}

}  // namespace

TEST(ConnectionPool, HandsOutNoMoreThanItsSize) {
  const TWebPeer peer(Talk);
  TParameters parameters = To(peer);
  parameters.MaxPoolSize = 1;
  // Waits only a millisecond for a free place, so that the refusal comes quickly.
  const auto impatient = std::make_shared<TKvConnectionPool>(parameters, TKvPoolTiming{.WaitForPlace = 1ms});
  auto taken = TakeConnected(*impatient, 1);
  EXPECT_EQ(MessageOf([&] { impatient->GetConnection(); }), "Maximum connections reached in pool");
  // Disconnecting frees the place although the connection is still held, so the pool can hand out
  // a new one, which is not connected yet.
  taken[0]->Disconnect();
  EXPECT_FALSE(impatient->GetConnection()->IsConnected());

  const auto patient = std::make_shared<TKvConnectionPool>(parameters);
  taken = TakeConnected(*patient, 1);
  // The only place is taken, so this call waits on its own thread until clear() gives the
  // connection back. It must then get that same connected one, and the result is right even if the
  // thread starts late.
  auto waiting = std::async(std::launch::async, [&] { return patient->GetConnection(); });
  taken.clear();
  EXPECT_TRUE(waiting.get()->IsConnected());

  parameters.IsSecure = true;
  parameters.IOHandler = nullptr;
  const auto broken = std::make_shared<TKvConnectionPool>(parameters);
  EXPECT_THROW(broken->GetConnection(), kelvorn::Exception);
  // A connection that could not be made must not go on taking up a place.
  EXPECT_EQ(broken->TotalConnectionsCount(), 0);
}

TEST(ConnectionPool, ExaminesTheOthersAfterOneWasDisconnected) {
  const TWebPeer peer(Talk);
  const auto pool = std::make_shared<TKvConnectionPool>(To(peer));
  auto taken = TakeConnected(*pool, 2);
  // The dead connection is put back while the other is still held. After that one is disconnected,
  // the pool must notice that its idle connection is dead and give out one that is not connected.
  LetTheServerLeave(*taken[1]);
  taken.pop_back();
  taken[0]->Disconnect();
  EXPECT_EQ(pool->PooledConnectionsCount(), 1);
  EXPECT_FALSE(pool->GetConnection()->IsConnected());
}

TEST(ConnectionPool, ValidationDropsTheDeadTheSurplusAndTheUnused) {
  const TWebPeer peer(Talk);
  TParameters parameters = To(peer);
  parameters.MinPoolSize = 1;
  parameters.MaxPoolSize = 5;
  const auto pool = std::make_shared<TKvConnectionPool>(parameters);
  // The vector lasts until the end of the statement, so the server leaves the last connection
  // first and then all five go back together.
  LetTheServerLeave(*TakeConnected(*pool, 5)[4]);
  std::string counts;
  for (int pass = 0; pass < 9; ++pass) {
    pool->Validate();
    counts += std::to_string(pool->PooledConnectionsCount());
  }
  // One digit for each pass: the count starts at 5, falls by one to 2, stays there for five passes
  // and then drops to 0, below MinPoolSize.
  EXPECT_EQ(counts, "543222220");
}

TEST(ConnectionPool, KeepsNoneBeyondItsLifeTime) {
  const TWebPeer peer(Talk);
  TParameters parameters = To(peer);
  parameters.ConnectionLifeTime = 1h;
  parameters.MaxPoolSize = 2;
  auto now = std::chrono::steady_clock::now();
  // The pool asks this function for the time, so the test can move the clock without waiting. The
  // variable must outlive the pool.
  const auto pool = std::make_shared<TKvConnectionPool>(parameters, TKvPoolTiming{.Now = [&] { return now; }});
  // The result is not kept, so both connections are back in the pool when the statement ends.
  TakeConnected(*pool, 2);
  now += 2h;
  pool->Validate();
  EXPECT_EQ(pool->TotalConnectionsCount(), 0) << "also when the pool is full";
  TakeConnected(*pool, 1);
  // The clock is still two hours ahead, and a connection that is let go now is dropped at once
  // instead of being kept.
  EXPECT_EQ(pool->TotalConnectionsCount(), 0);
}

TEST(ConnectionPool, TheManagersThreadEmptiesAndDropsAPool) {
  const TWebPeer peer(Talk);
  TKvConnectionPoolManager manager({.ValidateInterval = 1ms});
  auto pool = manager.GetPool(To(peer));
  // Equal parameters lead to the same pool, although they are built anew and have an IOHandler of
  // their own.
  EXPECT_EQ(manager.GetPool(To(peer)), pool);
  TakeConnected(*pool, 2);
  // Gives up the test's own reference and only watches the pool, so it ends when the manager lets
  // go too. If that never happens, the loop below does not end.
  const std::weak_ptr<TKvConnectionPool> watched = std::exchange(pool, nullptr);
  while (!watched.expired()) std::this_thread::sleep_for(1ms);
}
