// The listening side of TCP, the settings of a socket, and the two classes on top of them.
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include <future>
#include <thread>

#include "Support/TcpPair.h"
#include "Transport/TCPConnection.h"
#include "Transport/TCPServerThread.h"

using namespace rynx;
using namespace std::chrono_literals;

namespace {

// Polls with no limit, so a server that never finishes hangs the test instead of failing it.
void AwaitEnd(const TKvTCPServerThread& server) {
  while (!server.Finished()) std::this_thread::sleep_for(1ms);
}

// Take gives back less than 10 bytes when the server closes. An empty answer therefore means
// accepted and closed, and "refused" that no connection came about.
std::string Greeting(int32_t port) {
  TZnVioTcp client("127.0.0.1", port);
  return client.TryConnect() ? Take(client, 10) : "refused";
}

}  // namespace

TEST(Listen, BothEndsKnowEachOther) {
  const struct {
    TIPVersion version;
    const char *listen, *leaveFrom, *server, *client;
  } cases[] = {
      {ivIPv4, "127.0.0.1", "", "127.0.0.1", "127.0.0.1"},
      {ivIPv4, "127.0.0.1", "127.0.0.200", "127.0.0.1", "127.0.0.200"},
      {ivIPv6, "::1", "", "0000:0000:0000:0000:0000:0000:0000:0001", "0000:0000:0000:0000:0000:0000:0000:0001"},
  };
  for (const auto& c : cases) {
    // Port 0 lets the system choose a free port, which GetLocalPort tells after the bind.
    TZnVioTcp listener({}, 0, c.version);
    listener.SetBindAddress(c.listen);
    if (!listener.TryBind() && c.version == ivIPv6) continue;  // not every machine has it
    // Set on the listening socket before any client comes, because an accepted socket inherits it.
    // Nobody here sets TCP_NODELAY, so the 1 checked below comes from the transport itself.
    listener.SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, 1);
    listener.Listen(1);
    EXPECT_FALSE(listener.WaitForData(0));

    TZnVioTcp client(c.listen, listener.GetLocalPort(), c.version);
    client.SetBindAddress(c.leaveFrom);
    // The system completes the connection from the backlog of Listen(1), so Connect returns before
    // Accept is called and one thread can play both ends.
    client.Connect();
    const auto server = listener.CreateNew(listener.Accept());
    EXPECT_EQ(client.GetRemoteIP(), c.server);
    EXPECT_EQ(server->GetRemoteIP(), c.client);
    EXPECT_EQ(client.GetLocalIP(), c.client);
    EXPECT_EQ(server->GetRemotePort(), client.GetLocalPort());
    EXPECT_EQ(client.GetRemotePort(), listener.GetLocalPort());
    EXPECT_EQ(server->GetSocketOption(SOL_SOCKET, SO_KEEPALIVE), 1);
    EXPECT_EQ(server->GetSocketOption(IPPROTO_TCP, TCP_NODELAY), 1);

    Put(client, "question");
    // Closes only the sending direction. It lets Take(*server, 100) end after the seven bytes that
    // are there instead of waiting for more, while the answer still comes back the other way.
    client.ShutDown(SHUT_WR);
    EXPECT_EQ(Take(*server, 1), "q");
    EXPECT_EQ(server->Available(), 7u);
    EXPECT_EQ(Take(*server, 100), "uestion");
    Put(*server, "answer");
    EXPECT_EQ(Take(client, 6), "answer");
  }
  // The text is in two literals because \xAB would otherwise swallow the digits that follow as
  // part of its hex number. The characters 0 and 1 are the bytes 30 and 31, hence the group 3031.
  EXPECT_EQ(IPText("\xFE\x80\x01\xAB"
                   "0123456789\xFF\xFF"),
            "FE80:01AB:3031:3233:3435:3637:3839:FFFF");
}

TEST(Listen, ATransportMayConnectAfterwards) {
  for (const TIPVersion version : {ivIPv4, ivIPv6}) {
    TZnVioTcp listener({}, 0, ivIPv4), vio("127.0.0.1", 0, version);
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    if (!vio.TryBind()) continue;  // not every machine has IPv6
    // A port cannot be changed on an active connection, so the bound socket has to go first. Even
    // with ivIPv6 asked for, the IPv4 address must then be reached: the earlier bind may not tie
    // the transport to its family.
    vio.Close();
    vio.SetPort(listener.GetLocalPort());
    EXPECT_TRUE(vio.TryConnect()) << vio.LastError();
  }
}

TEST(Listen, TellsWhatCannotBeDone) {
  TZnVioTcp none, bound, second;
  bound.SetBindAddress("127.0.0.1");
  bound.Bind();
  EXPECT_TRUE(
      MessageOf([&] { bound.Accept(); }).starts_with("Error on accepting of incoming connection attempt:\r\n"));
  bound.Listen(1);
  second.SetBindAddress("127.0.0.1");
  // The port is already held by bound, so the bind of second has to fail.
  second.SetPort(bound.GetLocalPort());
  TTcpPair pair;

  // The error numbers are those of Linux, in decimal and in hex, such as 98 and $62.
  const std::pair<std::function<void()>, std::string> cases[] = {
      {[&] { none.Listen(1); }, "Socket not connected"},
      {[&] { none.Accept(); }, "Socket not connected"},
      {[&] { none.Available(); }, "Socket not connected"},
      {[&] { none.WaitForData(0); }, "Socket not connected"},
      {[&] { none.GetRemoteIP(); }, "Socket not connected"},
      {[&] { none.GetSocketOption(SOL_SOCKET, SO_KEEPALIVE); }, "Socket not connected"},
      {[&] { bound.TryBind(); }, "Socket error"},
      {[&] { second.Bind(); },
       "Cannot bind to address '127.0.0.1':\r\nAddress already in use.\r\nSocket Error Code: 98($62)"},
      {[&] { bound.SetSocketOption(SOL_SOCKET, -1, 1); },
       "Error on setting socket options:\r\nProtocol not available.\r\nSocket Error Code: 92($5C)"},
      {[&] { pair.Client->Listen(1); },
       "Error on listening for incoming connection:\r\nInvalid argument.\r\nSocket Error Code: 22($16)"},
      {[&] { bound.SetHost("other"); }, "Cannot change host for the active connection"},
      {[&] { bound.SetBindAddress("other"); }, "Cannot change host for the active connection"},
      {[&] { bound.SetPort(1); }, "Cannot change port for the active connection"},
      {[&] { bound.SetIPVersion(ivIPv6); }, "Cannot change TCP/IP version for the active connection"},
  };
  for (const auto& [action, message] : cases) EXPECT_EQ(MessageOf(action), message);
  EXPECT_EQ(bound.BindAddress(), "127.0.0.1");
  // Refused calls leave the listening socket open, but the failed Listen on a connected client has
  // closed that client.
  EXPECT_TRUE(bound.Connected());
  EXPECT_FALSE(second.Connected());
  EXPECT_FALSE(pair.Client->Connected());

  // Reading and writing do not throw like the calls above; the reason is left in LastError.
  EXPECT_EQ(Take(none, 1), "");
  EXPECT_EQ(none.LastError(), "Socket not connected");
  EXPECT_FALSE(Put(none, "x"));
  EXPECT_EQ(none.LastError(), "Error on data writing to the connection: Invalid socket");
}

TEST(Listen, BufferSizesReachTheSocket) {
  TTcpPair pair;
  TZnVioTcp& vio = *pair.Client;
  // The system doubles what it is given.
  EXPECT_GT(vio.GetSocketOption(SOL_SOCKET, SO_RCVBUF), 2 * 8192) << "the default must not slow a connection down";
  // An open socket takes the size at once: 5000 becomes 10000.
  vio.SetSendBuffer(5000);
  EXPECT_EQ(vio.GetSocketOption(SOL_SOCKET, SO_SNDBUF), 10000);
  vio.Close();
  // Without a socket the size is only remembered. Bind creates a new one and must apply both this
  // 6000 and the 5000 from before the Close.
  vio.SetReceiveBuffer(6000);
  vio.SetBindAddress("127.0.0.1");
  vio.SetPort(0);
  vio.Bind();
  EXPECT_EQ(vio.GetSocketOption(SOL_SOCKET, SO_SNDBUF), 10000);
  EXPECT_EQ(vio.GetSocketOption(SOL_SOCKET, SO_RCVBUF), 12000);
}

TEST(TCPServerThread, ServesUpToItsMaximumAndOutlivesErrors) {
  std::string log;
  const auto note = [&](const char* text) { return [&log, text](auto&) { log += text; }; };
  int clients = 0;
  TKvTCPServerThread server({.BeforeBind = note("bind "),
                             .BeforeExecute = note("begin "),
                             .AfterExecute = note("end"),
                             .AfterAccept =
                                 [&](auto&, auto vio) {
                                   // The first client meets an exception and gets an empty answer,
                                   // yet it counts towards the maximum of 2. The second is served,
                                   // and then the thread ends by itself.
                                   if (++clients == 1) throw kelvorn::Exception("oops ");
                                   Put(*vio, "hello");
                                 },
                             .OnError = [&](auto&, auto& error) { log += error.what(); }},
                            {.ListenAddress = "127.0.0.1", .MaxAcceptedConnections = 2});
  const int32_t port = server.ListenSocket().GetLocalPort();
  // Binding happens in the constructor, so the port is known and a failure would show before the
  // thread starts.
  EXPECT_EQ(log, "bind ");
  server.StartListen();
  EXPECT_EQ(Greeting(port), "");
  EXPECT_EQ(Greeting(port), "hello");
  // The thread writes to the log, so its end must be awaited before the log is read.
  AwaitEnd(server);
  EXPECT_EQ(log, "bind begin oops end");
  EXPECT_FALSE(server.ListenSocket().Connected());
}

TEST(TCPServerThread, StopsWhenAskedOrDestroyed) {
  const TKvTCPServerThread::TOptions options{.ListenAddress = "127.0.0.1"};
  // The check ends the listening with no client ever connecting.
  TKvTCPServerThread stopping({.OnCheckIfStopListen = [](auto&) { return true; }}, options);
  stopping.StartListen();
  AwaitEnd(stopping);

  // The destructor must end a waiting thread, and AfterExecute must run even for a server that was
  // never started. The flag is declared outside the block because the handler writes to it during
  // destruction.
  for (const bool started : {false, true}) {
    bool ended = false;
    {
      TKvTCPServerThread server({.AfterExecute = [&](auto&) { ended = true; },
                                 .OnError = [](auto&, auto& error) { ADD_FAILURE() << error.what(); }},
                                options);
      const int32_t port = server.ListenSocket().GetLocalPort();
      if (started) {
        server.StartListen();
        EXPECT_EQ(Greeting(port), "") << "without a handler the connection is closed";
      }
    }
    EXPECT_TRUE(ended);
  }
}

TEST(TCPConnection, TellsOfItsEndOnceAndInOrder) {
  TTcpPair pair;
  std::string log;
  pair.Client->SetOnClose([&](TZnVio&) { log += "earlier"; });
  { TKvTCPConnection gone(pair.Client.get(), false); }
  TKvTCPConnection connection(pair.Client.get(), false);
  connection.OnInternalClose = [&](auto&) {
    log += "internal ";
    // An exception from this handler must not stop the chain: OnClose and the handler set earlier
    // on the transport still run.
    throw kelvorn::Exception("dropped");
  };
  connection.OnClose = [&](TKvTCPConnection& sender) { log += sender.IsClosed() ? "closed " : "open "; };

  Put(*pair.Server, "abc");
  char bytes[10];
  EXPECT_EQ(connection.Read(bytes, sizeof bytes), 3u);
  pair.Client->Close();
  // The transport is closed already, so this second close must not report again.
  connection.Close();
  EXPECT_EQ(log, "internal closed earlier");

  // The temporary dies at the end of this statement, and its destructor closes the transport and
  // calls the handler.
  TKvTCPConnection().OnClose = [&](auto&) { log = "with its own transport"; };
  EXPECT_EQ(log, "with its own transport");
  EXPECT_THROW(TKvTCPConnection(nullptr, true), kelvorn::EKvError);
}
