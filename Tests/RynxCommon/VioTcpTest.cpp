/*
 * Runs the TCP and local socket transports against real sockets on this machine. A TScriptedServer
 * plays the other side, with one script for each connection it accepts, while the test connects,
 * writes and reads through the transport. Errors in reading and writing are kept in the object, to
 * be asked for by LastError, LastErrorCode and TimedOut; a failed Connect throws. Several tests
 * depend on real time, so their limits are generous upwards and only slightly short of the timeout
 * downwards.
 */
#include "Transport/VioTcp.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/time.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <future>

#include "Support/Folder.h"
#include "Support/ScriptedServer.h"
#include "Support/TcpPair.h"
#include "Transport/VioPipe.h"

using namespace rynx;
using namespace std::chrono_literals;
using TClock = std::chrono::steady_clock;

namespace {

// Returns the message of a failed Connect, or "connected". Only a SocketException is caught;
// another exception ends the test.
std::string ConnectError(TZnVio& vio) {
  try {
    vio.Connect();
  } catch (const SocketException& error) {
    EXPECT_FALSE(vio.Connected());
    return error.Message();
  }
  return "connected";
}

// Listens, but has no room for another connection: the next one waits for ever.
class TFullListener {
 public:
  // Port 0 lets the system choose a free one, which getsockname then reads back for the connect
  // below. With a backlog of 0, waiting_ takes the only place in the queue, as nothing here calls
  // accept. Linux then leaves further attempts unanswered instead of refusing them.
  TFullListener() {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t length = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    EXPECT_EQ(bind(listener_, generic, length), 0);
    EXPECT_EQ(listen(listener_, 0), 0);
    getsockname(listener_, generic, &length);
    Port = ntohs(address.sin_port);
    EXPECT_EQ(connect(waiting_, generic, length), 0);
  }
  ~TFullListener() {
    close(waiting_);
    close(listener_);
  }

  int Port;

 private:
  int listener_ = socket(AF_INET, SOCK_STREAM, 0);
  int waiting_ = socket(AF_INET, SOCK_STREAM, 0);
};

}  // namespace

TEST(VioTcp, WritesAllPartsInOrder) {
  // Far more than a socket buffer usually holds, so the write has to go on from the middle of a
  // part. The empty part and the forty short ones check that the position moves on correctly from
  // part to part.
  const std::string large(5'000'000, 'L');
  std::vector<std::string> texts = {"head", "", large};
  for (int i = 0; i < 40; ++i) texts.push_back(std::to_string(i));
  std::string whole;
  for (const auto& text : texts) whole += text;

  TScriptedServer server({[&](TScriptedClient& client) {
    EXPECT_TRUE(client.ReceiveBytes(whole.size()) == whole);
    client.SendBytes("done");
  }});
  TZnVioTcp vio("", server.Port());
  vio.Connect();
  // The views point into texts, which must neither change nor go away before Write returns.
  const std::vector<TByteView> parts = [&] {
    std::vector<TByteView> views;
    for (const auto& text : texts) views.push_back(kelvorn::AsBytes(text));
    return views;
  }();
  EXPECT_EQ(vio.Write(parts), whole.size());
  // Ten bytes are asked for but four come, because the server then closes the connection. That
  // counts as an end and not as an error.
  EXPECT_EQ(Take(vio, 10), "done");
  EXPECT_EQ(vio.LastError(), "") << "the server has closed: no failure";
}

TEST(VioTcp, ReadGoesOnAfterATimeout) {
  std::promise<void> timedOut;
  TScriptedServer server({[&](TScriptedClient& client) {
    client.SendBytes("ab");
    // Holds back "cd" until the client has seen its timeout; otherwise one read could get all four
    // bytes.
    timedOut.get_future().wait();
    client.SendBytes("cd");
  }});
  TZnVioTcp vio("127.0.0.1", server.Port());
  vio.SetReceiveTimeout(1);
  vio.Connect();
  EXPECT_TRUE(vio.WaitForData(-1));
  // The two bytes that came before the timeout are still delivered, and the connection stays
  // usable.
  EXPECT_EQ(Take(vio, 4), "ab");
  EXPECT_TRUE(vio.TimedOut());
  EXPECT_EQ(vio.LastErrorCode(), ETIMEDOUT);
  EXPECT_FALSE(vio.WaitForData(0));
  timedOut.set_value();
  EXPECT_TRUE(vio.WaitForData(-1));
  EXPECT_EQ(Take(vio, 2), "cd");
}

TEST(VioTcp, SignalsDoNotProlongATimeout) {
  TScriptedServer server({[](TScriptedClient& client) { client.StaySilent(); }});
  TZnVioTcp vio("127.0.0.1", server.Port());
  vio.SetReceiveTimeout(1);
  vio.Connect();

  struct sigaction ignore {
  }, before;
  // A handler that does nothing, instead of SIG_IGN: an ignored signal would not interrupt a
  // system call. No SA_RESTART is set, so waiting calls return with EINTR.
  ignore.sa_handler = [](int) {};
  sigaction(SIGALRM, &ignore, &before);
  const itimerval regular{{0, 100'000}, {0, 100'000}}, off{};
  setitimer(ITIMER_REAL, &regular, nullptr);
  const auto start = TClock::now();
  EXPECT_EQ(Take(vio, 1), "");
  EXPECT_TRUE(vio.TimedOut());
  EXPECT_GE(TClock::now() - start, 990ms);
  // A signal comes every 100 ms. If each one started the full second anew, the read would never
  // time out.
  EXPECT_LT(TClock::now() - start, 5s);
  // The timer has to stop before the old handler returns, since the default action of SIGALRM ends
  // the process.
  setitimer(ITIMER_REAL, &off, nullptr);
  sigaction(SIGALRM, &before, nullptr);
}

TEST(VioTcp, TellsWhyItCannotConnect) {
  int closedPort = 0;
  { closedPort = TScriptedServer({}).Port(); }
  TZnVioTcp refused("127.0.0.1", closedPort);
  // The code is given in decimal and in hexadecimal: 111 is $6F, which is ECONNREFUSED on Linux.
  EXPECT_EQ(ConnectError(refused),
            "Cannot connect to server on host '127.0.0.1':\r\nConnection refused.\r\nSocket Error Code: 111($6F)");

  TZnVioTcp unknown("no.such.host.invalid", 3306);
  // Only the beginning is compared, as the code depends on how the name lookup fails. Names under
  // .invalid are reserved and never exist.
  EXPECT_TRUE(ConnectError(unknown).starts_with("Unknown host 'no.such.host.invalid'.\r\nSocket Error Code: "));

  TFullListener full;
  TZnVioTcp silent("127.0.0.1", full.Port);
  silent.SetConnectionTimeout(1);
  const auto start = TClock::now();
  EXPECT_EQ(ConnectError(silent), "Cannot connect to server on host '127.0.0.1': Connection timed out");
  EXPECT_GE(TClock::now() - start, 990ms);
  EXPECT_LT(TClock::now() - start, 5s);
}

TEST(VioTcp, TriesEveryAddressOfAHost) {
  // The server listens on IPv4 only, whatever "localhost" means here.
  for (const TIPVersion version : {ivIPv4, ivIPv6, ivIPBoth}) {
    TScriptedServer server({[](TScriptedClient& client) { client.SendBytes("x"); }});
    // "localhost" may lead to an IPv6 address first, where nobody listens. The refusal there must
    // not end the search.
    TZnVioTcp vio("localhost", server.Port(), version);
    vio.Connect();
    EXPECT_EQ(Take(vio, 1), "x");
  }
}

TEST(VioTcp, SurvivesAPeerThatVanishes) {
  const std::string large(10'000'000, 'x');
  TScriptedServer server({[](TScriptedClient& client) {
                            client.ReceiveBytes(1);
                            client.Reset();
                          },
                          [](TScriptedClient& client) { client.SendBytes("again"); }});
  TZnVioTcp vio("127.0.0.1", server.Port());
  vio.Connect();
  // The server waits for this byte before it resets the connection, so the reset cannot come
  // before the client is connected.
  vio.Write(kelvorn::AsBytes("x"));
  EXPECT_EQ(Take(vio, 1), "");
  EXPECT_EQ(vio.LastErrorCode(), ECONNRESET);
  EXPECT_FALSE(vio.TimedOut());
  EXPECT_LT(vio.Write(kelvorn::AsBytes(large)), large.size()) << "and no SIGPIPE has ended this program";
  EXPECT_EQ(vio.LastErrorCode(), EPIPE);

  // The same object can be used again after Close; the second script answers the new connection.
  vio.Close();
  vio.Connect();
  EXPECT_EQ(Take(vio, 5), "again");
}

TEST(VioTcp, AbortWakesTheOwner) {
  const std::string large(50'000'000, 'x');
  std::promise<void> over;
  // Both scripts wait for the same event, and a script must be copyable, which a plain future is
  // not. Two are enough: the read and the write connect to this server, the third case to the full
  // listener.
  const auto silence = [over = over.get_future().share()](TScriptedClient&) { over.wait(); };
  TScriptedServer server({silence, silence});
  TFullListener full;
  const struct {
    const char* name;
    int port;
    std::function<std::string(TZnVio&)> wait;
  } cases[] = {
      {"read", server.Port(),
       [](TZnVio& vio) {
         vio.Connect();
         Take(vio, 1);
         return vio.LastError();
       }},
      {"write", server.Port(),
       [&](TZnVio& vio) {
         vio.Connect();
         // The server never reads, so the buffers fill up and the write blocks.
         vio.Write(kelvorn::AsBytes(large));
         return vio.LastError();
       }},
      {"connect", full.Port, [](TZnVio& vio) { return ConnectError(vio); }},
  };
  for (const auto& c : cases) {
    TZnVioTcp vio("127.0.0.1", c.port);
    // Without a receive timeout, only Abort can end the wait.
    vio.SetReceiveTimeout(0);
    auto result = std::async(std::launch::async, c.wait, std::ref(vio));
    // Still no result after 200 ms: the call is blocked when Abort comes from this thread.
    EXPECT_EQ(result.wait_for(200ms), std::future_status::timeout) << c.name;
    vio.Abort();
    EXPECT_EQ(result.get(), "Socket was aborted") << c.name;
    // An abort outlasts the call it interrupts: a later Connect fails at once with the same
    // message.
    EXPECT_EQ(ConnectError(vio), "Socket was aborted") << c.name << ": until it is closed";
  }
  // Releases the scripts, which would otherwise wait for ever.
  over.set_value();
}

TEST(VioPipe, FindsTheLocalSocket) {
  const TFolder folder;
  const std::string path = folder / "socket";
  const auto hello = [](TScriptedClient& client) { client.SendBytes("hello"); };
  TScriptedServer server({hello, hello, hello}, path);
  // "LocalHost", in whatever case, and "." lead to the path in this variable; a path given as the
  // name is used as it is.
  setenv("MYSQL_UNIX_PORT", path.c_str(), 1);
  for (const std::string& name : {path, std::string("LocalHost"), std::string(".")}) {
    TMySqlVioPipe vio(name);
    vio.Connect();
    EXPECT_EQ(Take(vio, 5), "hello");
  }
  // With the socket file gone, connecting fails with ENOENT, which is 2. The message shows the
  // path that was tried.
  unlink(path.c_str());

  TMySqlVioPipe gone("");
  EXPECT_EQ(ConnectError(gone), "Cannot connect to server on host '" + path +
                                    "':\r\nNo such file or directory.\r\nSocket Error Code: 2($2)");
  TMySqlVioPipe remote("db.example.com");
  EXPECT_EQ(ConnectError(remote), "Cannot connect to server on host 'db.example.com': not a local socket");
  // The environment belongs to the whole process, so later tests would see the variable too.
  unsetenv("MYSQL_UNIX_PORT");
}

TEST(VioPipe, BelievesNoSocketWhereEverybodyMayPutOne) {
  const char* const path = "/tmp/mysql.sock";
  // O_EXCL makes the call fail if the file exists, so planted tells whether this test created it.
  const int planted = open(path, O_CREAT | O_EXCL, 0600);  // one that is there already will do
  TMySqlVioPipe vio("");
  // The error names the paths that were tried, so a message without this one shows that it was
  // passed over. Every user can create files in /tmp, and a socket there may belong to anyone.
  EXPECT_EQ(ConnectError(vio).find(path), std::string::npos);
  // A file that was there before belongs to someone else and is left in place.
  if (planted < 0) return;
  close(planted);
  unlink(path);
}
