// SSH against a real server: who is let in, which server is believed, and the transport that comes of it.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "Base/Files.h"
#include "Base/Text.h"
#include "Secure/FileStorage.h"
#include "Support/Client.h"
#include "Support/Folder.h"
#include "Support/ScriptedServer.h"
#include "Support/TcpPair.h"
#include "Support/TestServer.h"
#include "Support/Waiting.h"
#include "Transport/SSHIOHandler.h"
#include "Transport/VioSsh.h"

using namespace rynx;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

// What Connect answers on success. It comes back from the database as a row, so a login at the SSH
// server alone does not count.
constexpr const char* kIn = "connected";

std::string KeyFile(const std::string& name) {
  return TestPeers().Keys + "/" + name;
}

std::string ContentOf(const std::string& file) {
  return std::string(kelvorn::AsText(kelvorn::ReadFile(file)));
}

// Connect goes through the driver to the real database, while Route leads through the same SSH
// server to Listener, where the test itself plays the far end. The folder is new for each test, so
// no test knows a host key that another has learnt.
struct Ssh : testing::Test {
  std::string Keywords() const {
    // The storage path is given a second time here, and the later one wins. Connect relies on the
    // same rule: what a test appends replaces the value set here.
    return TestPeers().SshKeywords() + "SSH Password=" + TestPeers().Password + ";SSH Storage Path=" + Folder +
           "/keys;";
  }

  // Through the driver: "connected", or the state and the message.
  std::string Connect(const std::string& keywords = {}) const {
    try {
      const TClient client(Keywords() + keywords);
      return client.Ask("SELECT 'connected'")[0][0];
    } catch (const TOdbcFailure& failure) {
      return failure.State + " " + failure.what();
    }
  }

  // Without it, to a listener of the test's own.
  TZnRoute Route() {
    // Listening has to come before the connection through SSH: the tests connect and accept in the
    // same thread, and the connection waits in the backlog meanwhile.
    Listener.SetBindAddress("127.0.0.1");
    Listener.Bind();
    Listener.Listen(1);
    return {
        .Server = "db.invalid",
        .Port = Listener.GetLocalPort(),
        .SSH = {true, "127.0.0.1", TestPeers().SshPort, TestPeers().User, "", KeyFile("id-ed25519"), "", "", Folder}};
  }

  // The order of these three counts, as each is made from the one before it.
  const TFolder Own;
  const std::string Folder = Own.Path();
  const std::string Stored = Folder + "/keys/127.0.0.1861690563F1B";
  TZnVioTcp Listener;
};

// A predicate rather than EXPECT_TRUE, so that a failure prints both the whole text and the part
// that was sought.
#define EXPECT_HAS(text, part)                                                                                       \
  EXPECT_PRED2([](const std::string& whole, const std::string& wanted) { return whole.find(wanted) != whole.npos; }, \
               text, part)

}  // namespace

TEST_F(Ssh, LogsInWithEveryKindOfKey) {
  for (const std::string kind : {"ed25519", "ecdsa", "ecdsa384", "ecdsa521-pem", "rsa", "rsa-pem", "rsa-pkcs8"}) {
    // The wrong password leaves the key as the only way in.
    const std::string key = "SSH Password=wrong;SSH Client Key=" + KeyFile("id-" + kind);
    EXPECT_EQ(Connect(key), kIn) << kind;
    // The string ends with the file name, so the suffix still belongs to it: "id-rsa" becomes
    // "id-rsa-locked", the same kind of key under a password.
    EXPECT_EQ(Connect(key + "-locked;SSH Client Key Password=open sesame"), kIn) << kind;
    EXPECT_HAS(Connect(key + "-locked"), kind + "-locked\" needs a password");
    EXPECT_HAS(Connect(key + "-locked;SSH Client Key Password=wrong"), "has another password");
  }
  EXPECT_EQ(std::distance(fs::directory_iterator(Folder + "/keys"), {}), 1) << "the server's key, and none of ours";
}

TEST_F(Ssh, LogsInByPasswordOrSaysWhatIsWrong) {
  // One sends no byte, so that only the timeout can end the attempt; the other answers at once,
  // but not in SSH. Each has a single script and so serves a single connection: a further case
  // needs a further script.
  const TScriptedServer silent({[](TScriptedClient& client) { client.StaySilent(); }});
  const TScriptedServer other({[](TScriptedClient& client) { client.SendBytes("220 mail ready\r\n"); }});
  // Each case is appended to keywords that work, and changes just what it names.
  const std::pair<std::string, std::string> cases[] = {
      {"", kIn},
      {"SSH User Name=asked", kIn},
      {"SSH Password=wrong", "Authentication failed"},
      {"SSH User Name=asked;SSH Password=wrong", "Authentication failed"},
      {"SSH Client Key=" + KeyFile("stranger"), "Authentication failed"},  // though the password is right
      {"SSH Client Key=" + KeyFile("id-rsa.pub"), "holds no private key"},
      {"SSH Client Key=/no/such/key", "Cannot open file \"/no/such/key\""},
      {"SSH Host name=../elsewhere", "Wrong host name"},
      {"Port=1", "does not lead to db.invalid:1"},
      {"SSH Port=1", "08001"},
      {"SSH Port=" + std::to_string(other.Port()), "onnection"},
      {"Connection Timeout=1;SSH Port=" + std::to_string(silent.Port()), "Connection timeout expired"},
  };
  for (const auto& [keywords, result] : cases) EXPECT_HAS(Connect(keywords), result) << keywords;
}

TEST_F(Ssh, LearnsTheServersKeyAndHoldsItToIt) {
  EXPECT_EQ(Connect(), kIn);
  EXPECT_EQ(kelvorn::Trim(ContentOf(Stored)), kelvorn::Trim(ContentOf(KeyFile("host-ed25519.pub"))));

  // Each file takes the place of the stored key before a connection. It must be unchanged
  // afterwards, whether the server was believed or not: only a missing file is filled in.
  const std::pair<std::string, std::string> cases[] = {
      {"host-ed25519.pub", kIn},
      {"host-rsa.pub", kIn},  // a server with several keys has not changed
      {"host-ecdsa.pub", kIn},
      {"stranger.pub", "which \"" + Stored + "\" holds"},
      {"id-ecdsa384.pub", "Host key not verified"},
      {"../passwd", "\"" + Stored + "\" holds no public SSH key"},
  };
  for (const auto& [file, result] : cases) {
    fs::copy_file(KeyFile(file), Stored, fs::copy_options::overwrite_existing);
    EXPECT_HAS(Connect(), result) << file;
    EXPECT_EQ(ContentOf(Stored), ContentOf(KeyFile(file)));
  }
  // Not even root can create a folder in /proc. A key that cannot be stored where the user asked
  // ends the attempt.
  EXPECT_HAS(Connect("SSH Storage Path=/proc/keys-of-ours"), "Cannot create file \"/proc/keys-of-ours/127.0.0.1");
}

TEST_F(Ssh, BelievesOnlyTheKeyThatItIsGiven) {
  const std::string file = Folder + "/pinned";
  for (const auto& [key, form] :
       {std::pair("ed25519", "RFC4716"), {"rsa", "RFC4716"}, {"rsa", "PEM"}, {"rsa", "PKCS8"}, {"ecdsa", "PKCS8"}}) {
    // Writes the host's public key in another of the forms that ssh-keygen can export.
    const std::string command =
        kelvorn::Format("ssh-keygen -e -m %s -f '%s' >'%s'", form, KeyFile("host-") + key, file);
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(Connect("SSH Server Key=" + file), kIn) << key << " " << form;
    // The given key goes before the stored one and replaces it: after the first round the file
    // holds the ed25519 key, and the second must leave the rsa key there.
    EXPECT_EQ(kelvorn::Trim(ContentOf(Stored)), kelvorn::Trim(ContentOf(KeyFile("host-") + key + ".pub")));
  }

  const std::string real = "gate " + ContentOf(KeyFile("host-ed25519.pub")) + "\n";
  const std::string strange = "other " + ContentOf(KeyFile("stranger.pub")) + "\n";
  // Lists with a host name before each key. Several keys of one host will do if one of them fits,
  // and a line behind "#" does not count, but a second host name spoils the list.
  const std::pair<std::string, const char*> lists[] = {
      {"# " + strange + "\n  " + real, kIn},
      {"gate " + ContentOf(KeyFile("host-rsa.pub")) + "\n" + real, kIn},
      {"gate " + ContentOf(KeyFile("id-rsa.pub")) + "\n" + real, kIn},  // the host's old key
      {"@revoked " + real, "@revoked"},
      {real + strange, "holds the keys of several hosts"},
  };
  for (const auto& [list, result] : lists)
    EXPECT_HAS(Connect("SSH Server Key=" + Own.Write("pinned", list)), result) << list;

  const std::string stranger = KeyFile("stranger.pub");
  // The password is wrong too, yet the complaint is about the key: the server is judged before the
  // login.
  EXPECT_HAS(Connect("SSH Password=wrong;SSH Server Key=" + stranger), "not the one in \"" + stranger + "\"");
  EXPECT_EQ(Connect(), kIn) << "a wrong file has not changed what is known of the host";
}

TEST_F(Ssh, DoesWithoutAFolderThatItWasNotGiven) {
  const fs::path before = fs::current_path();
  // The start folder is now one in which nothing can be created, so a key has no place to be
  // stored by default either.
  fs::current_path("/proc");
  ASSERT_EQ(kelvorn::StartFolder(), "/proc/./");
  // With its keyword renamed, the folder is lost to SSH and remains in the string as a mere
  // description.
  const std::string keywords = kelvorn::Replace(TestPeers().SshKeywords(), "SSH Storage Path", "Description") +
                               "SSH Client Key=" + KeyFile("id-ed25519");
  // The connection succeeds, but with a warning, as nothing will remember the key. A key given by
  // the user makes the warning needless.
  EXPECT_EQ(TClient(keywords).ConnectWarning(), "01000");
  EXPECT_EQ(TClient(keywords + ";SSH Server Key=" + KeyFile("host-ed25519.pub")).ConnectWarning(), "");
  // The current folder belongs to the whole process, and so to the tests that follow.
  fs::current_path(before);
  TZnRoute route = Route();
  route.SSH.Path.clear();
  // Both strings are shared with the handler. Without a folder, the first connection leaves the
  // accepted key here, and later ones on this route are held to it.
  route.SSH.AcceptedKey = std::make_shared<std::string>();
  route.SSH.Warning = std::make_shared<std::string>();
  EXPECT_TRUE(TODBCSSHIOHandler().Connect(route)->Connected());
  EXPECT_EQ(kelvorn::Trim(*route.SSH.AcceptedKey), kelvorn::Trim(ContentOf(KeyFile("host-ed25519.pub"))));
  EXPECT_HAS(*route.SSH.Warning, "\"SSH Server Key\"");

  *route.SSH.AcceptedKey = ContentOf(KeyFile("stranger.pub"));  // as if another server had answered the first time
  EXPECT_HAS(MessageOf([&] { TODBCSSHIOHandler().Connect(route); }), "when the connection was opened");
}

TEST_F(Ssh, ACancelGoesByTheKeyOfItsConnectionAndLearnsNone) {
  const TClient client(Keywords());
  // With the file gone, whatever connects to stop the query can go only by the key that the open
  // connection remembers. It must neither fail for want of the file nor write it again.
  ASSERT_TRUE(fs::remove(Stored));
  const TStatement statement(client);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(1), 0);
  EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT 7, SLEEP(100)"); }), "HYT00");
  EXPECT_EQ(client.Ask("SELECT 1"), TTextRows{{"1"}});
  EXPECT_FALSE(fs::exists(Stored));
}

TEST_F(Ssh, WaitsForAKeyFileThatCannotBeOpenedYet) {
  TZnRoute route = Route();
  route.SSH.ClientKey = Folder + "/key";
  ASSERT_EQ(mknod(route.SSH.ClientKey.c_str(), S_IFSOCK | 0600, 0), 0);  // not even root can open that
  // The key is copied beforehand and then renamed over the socket file, so that it appears whole
  // in one step and is never seen half written.
  fs::copy_file(KeyFile("id-ed25519"), Folder + "/released");
  const std::jthread release([&] {
    std::this_thread::sleep_for(100ms);
    fs::rename(Folder + "/released", Folder + "/key");
  });
  EXPECT_TRUE(TODBCSSHIOHandler().Connect(route)->Connected());
}

TEST_F(Ssh, WaitsForAKeyFileNoLongerThanForTheConnection) {
  ASSERT_EQ(mknod((Folder + "/key").c_str(), S_IFSOCK | 0600, 0), 0);
  // Nothing replaces the socket file here, so the wait can end only by the connection timeout of 1
  // second. The limit of 3 leaves room for the rest of the attempt.
  EXPECT_TRUE(CanEndWithin(3, [&] {
    return SecondsOf([&] { EXPECT_HAS(Connect("Connection Timeout=1;SSH Client Key=" + Folder + "/key"), "/key"); });
  }));
}

TEST_F(Ssh, TheFirstToStoreAKeyKeepsIt) {
  kelvorn::TKvFileStorage first, second;
  // The space in front must be ignored: both storages work in the same folder.
  first.SetPath(" " + Folder);
  second.SetPath(Folder);
  std::ofstream(Folder + "/other") << "not a key";
  // Makes the second storage look at the folder before the first adds its key. Its own Add must
  // then be refused because of the file, not because of what it remembers.
  EXPECT_EQ(second.Keys().GetCount(), 0u);
  first.Keys().Add({"host", kelvorn::ToBytes(kelvorn::AsBytes("ssh-rsa first"))});
  EXPECT_EQ(MessageOf([&] { second.Keys().Add({"host", {1}}); }), "Object name is duplicated");
  EXPECT_EQ(ContentOf(Folder + "/host"), "ssh-rsa first");
  EXPECT_THROW(first.Keys().Add({"../host", {1}}), kelvorn::EKvError);

  // Without this it would clear by its old view, in which there is no key. The file "other" was
  // not counted as a key above and must survive here.
  second.Invalidate();
  second.Keys().Clear();
  EXPECT_FALSE(fs::exists(Folder + "/host"));
  EXPECT_EQ(std::distance(fs::directory_iterator(Folder), {}), 1);
}

TEST_F(Ssh, KeepsThePromisesOfATransport) {
  const auto vio = TODBCSSHIOHandler().Connect(Route());
  const auto peer = Listener.CreateNew(Listener.Accept());
  Put(*peer, "ab");
  EXPECT_TRUE(vio->WaitForData(-1));
  vio->SetReceiveTimeout(1);
  // Four bytes are wanted and two have come: these are handed over, and the expired limit shows
  // only in TimedOut.
  EXPECT_EQ(Take(*vio, 4), "ab");
  EXPECT_TRUE(vio->TimedOut());
  EXPECT_FALSE(vio->WaitForData(10));
  // A timeout is not the end of the stream: once the limit is lifted, reading goes on where it
  // stopped.
  vio->SetReceiveTimeout(0);
  Put(*peer, "cd");
  EXPECT_EQ(Take(*vio, 2), "cd");

  Put(*vio, "question");
  // Ends only our direction. The peer reads "question" and then the end of the stream, and its
  // answer still gets through.
  vio->Shutdown();
  EXPECT_EQ(Take(*peer, 100), "question");
  Put(*peer, "answer");
  peer->Close();
  EXPECT_EQ(Take(*vio, 100), "answer");
  EXPECT_EQ(vio->LastError(), "");

  // Closing twice does no harm, and the same object can connect again afterwards.
  vio->Close();
  vio->Close();
  EXPECT_FALSE(vio->Connected());
  vio->Connect();
  const auto deaf = Listener.CreateNew(Listener.Accept());
  vio->SetSendTimeout(1);
  // 50 MB are far more than the buffers on the way hold. As nobody reads at the other end, the
  // write must run into its limit.
  EXPECT_FALSE(Put(*vio, std::string(50'000'000, 'x')));
  EXPECT_TRUE(vio->TimedOut());

  auto read = std::async(std::launch::async, [&] {
    Take(*vio, 1);
    return vio->LastError();
  });
  // Still waiting after 50 ms, so the abort has a blocked read to wake from another thread.
  EXPECT_EQ(read.wait_for(50ms), std::future_status::timeout);
  vio->Abort();
  EXPECT_EQ(read.get(), "Socket was aborted");
}

TEST_F(Ssh, AnUploadEndsWhenTheServerHangsUp) {
  const auto vio = TODBCSSHIOHandler().Connect(Route());
  auto deaf = Listener.CreateNew(Listener.Accept());
  // Long enough that the hang-up ends the write first; TimedOut tells the two apart.
  vio->SetSendTimeout(60);
  // Comes back once the writing thread sleeps, so the peer goes away in the middle of the upload
  // and not before it.
  auto upload = StartWaiting([&] { return Put(*vio, std::string(50'000'000, 'x')); });
  deaf.reset();
  EXPECT_FALSE(upload.get());
  EXPECT_FALSE(vio->TimedOut());
}

TEST_F(Ssh, GivesSignsOfLifeWhileTheApplicationIsIdle) {
  // Sits between SSH and TCP, counts what SSH writes to the network, and wakes whoever waits for
  // the count to change.
  struct TCounting : TZnVioLayer {
    using TZnVioLayer::TZnVioLayer;
    size_t Write(std::span<const TByteView> parts) override {
      ++Writes;
      Writes.notify_one();
      return TZnVioLayer::Write(parts);
    }
    std::atomic<int> Writes = 0;
  };
  auto link = std::make_unique<TCounting>(std::make_unique<TZnVioTcp>("127.0.0.1", TestPeers().SshPort));
  // Taken before the link is moved away. The object stays where it is, as only its ownership
  // moves.
  std::atomic<int>& writes = link->Writes;
  kelvorn::TKvSSHClientOptions options;
  options.Password = TestPeers().Password;
  // The options are asked for through a reference at each Connect, so the test can fill them in
  // step by step and try again with the same object.
  TZnVioSsh vio(
      std::move(link), [&] { return options; }, "db.invalid", Route().Port);
  EXPECT_EQ(MessageOf([&] { vio.Connect(); }), "User name is not set");
  options.User = TestPeers().User;
  EXPECT_EQ(MessageOf([&] { vio.Connect(); }), "Host key not verified") << "nobody has vouched for it";
  options.OnServerKeyValidate = [](auto&) { return true; };
  vio.SetKeepAliveInterval(1);
  vio.Connect();

  const auto peer = Listener.CreateNew(Listener.Accept());
  for (int round = 0; round < 50; ++round) {
    // The test sends nothing while it waits, so a changed count is a sign of life sent from
    // another thread. The data follows at once, when the two are likeliest to get in each other's
    // way.
    writes.wait(writes);
    Put(vio, "ping");
    ASSERT_EQ(Take(*peer, 4), "ping");
    Put(*peer, "pong");
    ASSERT_EQ(Take(vio, 4), "pong");
  }
}

TEST_F(Ssh, GoesThroughRealProxies) {
  TZnRoute route = Route();
  for (const auto& [version, port, refusal] : {std::tuple(svSocks5, TestPeers().Socks5Port, "Socks access denided"),
                                               {svNoSocks, TestPeers().HttpProxyPort, "HTTP error: 40"}}) {
    route.Proxy = {"127.0.0.1", port, TestPeers().User, TestPeers().Password, version};
    const auto vio = TODBCSSHIOHandler().Connect(route);
    // This end is a temporary that closes with the statement, so the read below, which asks for
    // 100 bytes, ends after the 5 of "hello".
    Put(*Listener.CreateNew(Listener.Accept()), "hello");
    EXPECT_EQ(Take(*vio, 100), "hello");
    route.Proxy.Password = "wrong";
    EXPECT_HAS(MessageOf([&] { TODBCSSHIOHandler().Connect(route); }), refusal);
  }
}
