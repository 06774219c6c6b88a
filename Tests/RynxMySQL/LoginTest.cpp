// Logins as the various servers want them.
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include "Connect.h"
#include "Crypto/Hash.h"
#include "Support/Folder.h"

using namespace rynx;
using kelvorn::AsBytes;

namespace {

// Checks both sides of a login: a scripted server sends chosen packets and compares what the
// client answers, and a real server shows that accounts of several kinds can log in. ConnectTo is
// for scripts that end in a working connection, MessageOf for those that end in an error. The
// helpers before them work out independently what the client has to send. Scripts follow the order
// of the protocol, greeting, login, then further questions, and a step out of order fails the
// test.
const std::string kZero(1, '\0');
const std::string kPassword = "secret";
const std::string kSwitch = "\xFE";
const std::string kMoreData = "\x01";

std::string Sha256(const std::string& text) {
  const auto digest = kelvorn::Digest<kelvorn::THash_SHA2_256>(AsBytes(text));
  return {digest.begin(), digest.end()};
}

// The key is repeated over the text and must not be empty. Applied twice with the same key, it
// gives the text back.
std::string Xor(std::string text, const std::string& key) {
  for (size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(text[i] ^ key[i % key.size()]);
  return text;
}

// What a server that knows the password expects in answer to this challenge.
std::string CachingAnswer(const std::string& challenge) {
  // The server need only keep the double hash. With it and the challenge it makes the same mask,
  // takes it off, and hashes the rest once more to compare.
  return Xor(Sha256(kPassword), Sha256(Sha256(Sha256(kPassword)) + challenge));
}

// The answer in a login packet: it follows the flags, and the name with its zero.
std::string AnswerIn(const std::string& login) {
  // The first 32 bytes are fixed. With the name user in bytes 32 to 35 and its zero in 36, the
  // length of the answer is byte 37 and the answer starts at 38.
  const size_t at = login.find('\0', 32) + 1;
  return login.substr(at + 1, static_cast<uint8_t>(login.at(at)));
}

// The server's key pair, with which it reads the password.
class TServerKey {
 public:
  std::string Pem() const {
    BIO* const out = BIO_new(BIO_s_mem());
    PEM_write_bio_PUBKEY(out, key_);
    char* text;
    const long size = BIO_get_mem_data(out, &text);
    // The text belongs to the BIO and has no closing zero, so it is copied by its size before the
    // BIO is freed.
    std::string pem(text, size);
    BIO_free(out);
    return pem;
  }

  std::string Decrypt(const std::string& encrypted, int padding) const {
    EVP_PKEY_CTX* const context = EVP_PKEY_CTX_new(key_, nullptr);
    EVP_PKEY_decrypt_init(context);
    EVP_PKEY_CTX_set_rsa_padding(context, padding);
    // Goes in as the room in the buffer, 256 bytes for a key of 2048 bits, and comes out as the
    // length of the text.
    size_t size = 256;
    std::string text(size, '\0');
    const int result = EVP_PKEY_decrypt(context, reinterpret_cast<uint8_t*>(text.data()), &size,
                                        AsBytes(encrypted).data(), encrypted.size());
    EVP_PKEY_CTX_free(context);
    return result > 0 ? text.substr(0, size) : "not decrypted";
  }

  ~TServerKey() { EVP_PKEY_free(key_); }

 private:
  // Made anew for each object and freed by its destructor, so the object must not be copied.
  EVP_PKEY* key_ = EVP_RSA_gen(2048);
};

// Connects to a server that does this, and says goodbye.
void ConnectTo(TScriptedServer::TScript script, const std::function<void(TMySqlOptions&)>& change = {}) {
  const TScriptedServer server({[script](TScriptedClient& client) {
    script(client);
    client.ServeUntilQuit();
  }});
  TMySqlOptions options = OptionsFor(server);
  if (change) change(options);
  // Declared after the server and so destroyed before it, which lets the goodbye arrive while the
  // script still waits for it.
  TConnection connection(options);
  connection.Ping();
}

// Here the constructor itself has to fail, as no Ping follows. A login that succeeds shows up as
// the text connected.
std::string MessageOf(const TScriptedServer::TScript& script,
                      const std::function<void(TMySqlOptions&)>& change = {}) {
  const TScriptedServer server({script});
  TMySqlOptions options = OptionsFor(server);
  if (change) change(options);
  try {
    TConnection connection(options);
    return "connected";
  } catch (const kelvorn::Exception& error) {
    return error.Message();
  }
}

void WithoutPassword(TMySqlOptions& options) {
  options.Password.clear();
}

constexpr uint32_t kWithTls = 0x000FAA8F;

void WithTls(TMySqlOptions& options) {
  options.SSL.Enabled = true;
  options.SSL.CA = TestServer().Certificates + "/ca.pem";
}

// Greets, switches to TLS, and returns the login.
std::string LoginOverTls(TScriptedClient& client, const std::string& plugin) {
  client.Send(TGreeting{.Capabilities = kWithTls, .Plugin = plugin}.Packet());
  const std::string head = client.Receive();
  // Before TLS the client sends just the fixed start of the login, without the name. The whole
  // login follows encrypted and must begin with the same bytes.
  EXPECT_EQ(head.size(), 32u);
  EXPECT_TRUE(client.StartTls(TestServer().Certificates + "/server.pem", TestServer().Certificates + "/server.key"));
  const std::string login = client.Receive();
  EXPECT_TRUE(login.starts_with(head));
  // Greeting, short login and full login are packets 0, 1 and 2. The TLS handshake between them
  // takes no number.
  EXPECT_EQ(client.NextNumber, 3);
  return login;
}

}  // namespace

TEST(Login, RealServer) {
  TConnection connection;
  EXPECT_EQ(RowsOf(connection, "SELECT CONNECTION_ID(), DATABASE()"),
            std::to_string(connection.ThreadId()) + "|test");
  EXPECT_TRUE(ParseMySQLVersion(connection.ServerVersion()).IsMariaDB);

  RowsOf(connection, "CREATE OR REPLACE USER nobody, somebody IDENTIFIED BY 'abc'");
  // The server turns away accounts with passwords in the old format while secure_auth is on.
  // old_passwords then makes this session create such accounts, so both must be set before the
  // next statement.
  RowsOf(connection, "SET GLOBAL secure_auth = 0");
  RowsOf(connection, "SET old_passwords = 1");
  RowsOf(connection, "CREATE OR REPLACE USER old_nobody, old_somebody IDENTIFIED BY 'abc'");
  const struct {
    const char *User, *Password;
    int Error;
  } cases[] = {
      {"nobody", "", 0},     {"nobody", "abc", 1045},     {"somebody", "abc", 0},     {"somebody", "", 1045},
      {"old_nobody", "", 0}, {"old_nobody", "abc", 1045}, {"old_somebody", "abc", 0}, {"old_somebody", "", 1045},
  };
  auto options = ServerOptions();
  // The new accounts have been granted nothing, so they ask for no database.
  options.Database.clear();
  for (const auto& c : cases) {
    options.User = c.User;
    options.Password = c.Password;
    EXPECT_EQ(ErrorOf([&] { TConnection(options).Ping(); }), c.Error) << c.User << " " << c.Password;
  }
}

TEST(Login, LocalSocket) {
  auto options = ServerOptions();
  options.Host = TestServer().Socket;
  EXPECT_EQ(TConnection(options).HostInfo(), options.Host + " via pipes");
  options.Host = "/no/such/socket";
  EXPECT_EQ(ErrorOf([&] { TConnection(options).Ping(); }), 2003);
}

TEST(Login, CachingSha2Remembered) {
  const TGreeting greeting{.Plugin = "caching_sha2_password"};
  ConnectTo([&](TScriptedClient& client) {
    client.Send(greeting.Packet());
    EXPECT_EQ(AnswerIn(client.Receive()), CachingAnswer(greeting.Challenge));
    // Tells the client that the hash was enough. The login is complete only with the OK packet
    // after it.
    client.Send("\x01\x03");
    client.Send(OkPacket());
  });
}

TEST(Login, CachingSha2AfterASwitch) {
  const std::string challenge = "ABCDEFGHIJKLMNOPQRST";
  const std::string request = kSwitch + "caching_sha2_password" + kZero + challenge + kZero;
  ConnectTo([&](TScriptedClient& client) {
    client.Send(TGreeting().Packet());
    client.Receive();
    client.Send(request);
    // The answer must be made from the challenge of the switch, not from that of the greeting. It
    // fills the packet alone, without the length byte it has in a login.
    client.Expect(CachingAnswer(challenge));
    client.Send("\x01\x03");
    client.Send(OkPacket());
  });
  ConnectTo(
      [&](TScriptedClient& client) {
        client.Send(TGreeting().Packet());
        EXPECT_EQ(AnswerIn(client.Receive()), "");
        client.Send(request);
        // An empty password is a single zero here, where the login had an answer of no length.
        client.Expect(kZero);
        client.Send(OkPacket());
      },
      WithoutPassword);
}

TEST(Login, SendsThePasswordUnderTheServersKey) {
  const TServerKey key;
  // The padding depends on the plugin and the version together: the caching plugin changes to OAEP
  // with 8.0.5, while sha256_password uses it in 5.7.40 already.
  const struct {
    std::string Version, Plugin;
    int Padding;
  } cases[] = {
      {"8.0.4", "caching_sha2_password", RSA_PKCS1_PADDING},
      {"8.0.5", "caching_sha2_password", RSA_PKCS1_OAEP_PADDING},
      {"9.1.0", "caching_sha2_password", RSA_PKCS1_OAEP_PADDING},
      {"5.7.40", "sha256_password", RSA_PKCS1_OAEP_PADDING},
  };
  for (const auto& c : cases) {
    const TGreeting greeting{.Version = c.Version, .Plugin = c.Plugin};
    ConnectTo([&](TScriptedClient& client) {
      client.Send(greeting.Packet());
      const std::string answer = AnswerIn(client.Receive());
      if (c.Plugin == "sha256_password") {
        // This plugin asks for the key in the login itself. The other first sends its hash, and
        // asks with a packet of its own once the server wants more.
        EXPECT_EQ(answer, "\x01");
      } else {
        client.Send("\x01\x04");
        client.Expect("\x02");
      }
      client.Send(kMoreData + key.Pem());
      // The password and its zero are masked with the challenge before they are encrypted, so the
      // mask comes off after decrypting.
      EXPECT_EQ(Xor(key.Decrypt(client.Receive(), c.Padding), greeting.Challenge), kPassword + kZero) << c.Version;
      client.Send(OkPacket());
    });
  }
}

TEST(Login, AnswersQuestions) {
  const auto script = [](const std::string& first, const std::string& second) {
    // Captured by value, since the script runs after the strings passed in may be gone.
    return [=](TScriptedClient& client) {
      client.Send(TGreeting().Packet());
      client.Receive();
      // The byte before the question gives its type. Neither that byte nor the closing zero
      // reaches the handler, which gets the bare text. Without a handler, the password answers
      // every question.
      client.Send(kSwitch + "dialog" + kZero + "\x04Password: " + kZero);
      client.Expect(first + kZero);
      client.Send("\x05PIN: ");
      client.Expect(second + kZero);
      client.Send(OkPacket());
    };
  };
  ConnectTo(script(kPassword, kPassword));
  ConnectTo(script("<Password: >", "<PIN: >"), [](TMySqlOptions& options) {
    options.OnDialogAuthPlugin = [](const std::string& question) { return "<" + question + ">"; };
  });
}

TEST(Login, ClearPassword) {
  ConnectTo([&](TScriptedClient& client) {
    client.Send(TGreeting().Packet());
    client.Receive();
    client.Send(kSwitch + "mysql_clear_password" + kZero);
    client.Expect(kPassword + kZero);
    client.Send(OkPacket());
  });
}

TEST(Login, Refusals) {
  const auto greetWith = [](const std::string& packet) {
    return [=](TScriptedClient& client) { client.Send(packet); };
  };
  const auto switchTo = [](const std::string& request) {
    return [=](TScriptedClient& client) {
      client.Send(TGreeting().Packet());
      client.Receive();
      client.Send(request);
      // The server adds no error of its own, so the message has to come from the client.
      client.StaySilent();
    };
  };
  // In the first packet the bytes 10 04 are the error number, low byte first: 0x0410 is 1040. The
  // third greeting ends in the middle of the version, before its closing zero. The switches ask
  // for an unsupported plugin or question.
  const struct {
    TScriptedServer::TScript Script;
    std::string Message;
  } cases[] = {
      {greetWith("\xFF" + std::string("\x10\x04") + "Too many connections"), "Too many connections"},
      {greetWith(TGreeting{.Protocol = 9}.Packet()), "Protocol mismatch. Server Version = 9 Client Version = 10"},
      {greetWith("\x0A"
                 "8.0"),
       "Malformed packet"},
      {switchTo(kSwitch + "client_ed25519" + kZero + "12345678901234567890" + kZero),
       "Unsupported auth method: client_ed25519"},
      {switchTo(kSwitch + "dialog" + kZero + "\x02Name?"),
       "Authentication plugin dialog reported error: Unsupported dialog plugin question: 2"},
      {switchTo("\x07"), "Unknown paket type: 7"},
      {switchTo("\x01-----BEGIN PUBLIC KEY-----"), "Unknown paket type: 1"},  // the plugin in force needs no key
  };
  for (const auto& c : cases) EXPECT_EQ(MessageOf(c.Script), c.Message);
}

TEST(Login, PamBeginsWithoutAQuestion) {
  ConnectTo([&](TScriptedClient& client) {
    client.Send(TGreeting().Packet());
    client.Receive();
    client.Send(kSwitch + "dialog" + kZero);
    // With no question in the request, the client still speaks first and offers the password.
    client.Expect(kPassword + kZero);
    client.Send(OkPacket());
  });
}

TEST(Login, SendsThePasswordItselfWhereNobodyCanReadIt) {
  const auto wantsPassword = [](TScriptedClient& client) {
    client.Send("\x01\x04");
    client.Expect(kPassword + kZero);
    client.Send(OkPacket());
  };
  ConnectTo(
      [&](TScriptedClient& client) {
        // Even over TLS this plugin starts with the hash, and the password itself follows only
        // when asked for.
        EXPECT_EQ(AnswerIn(LoginOverTls(client, "caching_sha2_password")), CachingAnswer(TGreeting().Challenge));
        wantsPassword(client);
      },
      WithTls);
  ConnectTo(
      [&](TScriptedClient& client) {
        // The other plugin puts the password straight into the login, and sends it again when a
        // switch repeats the request.
        EXPECT_EQ(AnswerIn(LoginOverTls(client, "sha256_password")), kPassword + kZero);
        client.Send(kSwitch + "sha256_password" + kZero + TGreeting().Challenge + kZero);
        client.Expect(kPassword + kZero);
        client.Send(OkPacket());
      },
      WithTls);

  // The local socket is enough for the caching plugin only.
  const TFolder folder;
  TMySqlOptions options;
  options.Host = folder / "socket";
  options.Password = kPassword;
  const TScriptedServer server(
      {[&](TScriptedClient& client) {
        client.Send(TGreeting{.Plugin = "sha256_password"}.Packet());
        // Over the socket sha256_password still asks for a key. After the switch, the caching
        // plugin sends its hash, which is skipped here, and then the password itself.
        EXPECT_EQ(AnswerIn(client.Receive()), "\x01");
        client.Send(kSwitch + "caching_sha2_password" + kZero + TGreeting().Challenge + kZero);
        client.Receive();
        wantsPassword(client);
        client.ServeUntilQuit();
      }},
      options.Host);
  EXPECT_NO_THROW(TConnection(options).Ping());
}

TEST(Login, RefusesToGoOnInClearWhereTlsWasWanted) {
  const auto hearsNoMore = [](TScriptedClient& client) { EXPECT_ANY_THROW(client.ReceiveBytes(1)); };
  EXPECT_EQ(MessageOf(
                [&](TScriptedClient& client) {
                  client.Send(TGreeting().Packet());
                  // The client has to hang up before any byte of a login, as that would go out in
                  // clear.
                  hearsNoMore(client);
                },
                WithTls),
            "SSL connection error\r\nThe server does not offer TLS");
  // Somebody in the middle has put an answer of his own behind the greeting.
  EXPECT_EQ(MessageOf(
                [&](TScriptedClient& client) {
                  const std::string greeting = TGreeting{.Capabilities = kWithTls}.Packet();
                  // Each packet starts with three bytes of length and one of number. The second
                  // has 7 bytes and number 3, just what the client would expect after a login over
                  // TLS. Read in clear before the handshake, it must not pass for that answer.
                  client.SendBytes(char(greeting.size()) + std::string(3, '\0') + greeting + "\x07" + kZero + kZero +
                                   "\x03" + OkPacket());
                  EXPECT_EQ(client.Receive().size(), 32u);
                  hearsNoMore(client);
                },
                WithTls),
            kelvorn::ErrorText(kelvorn::seErrorHandshakeProcedure));
}

// None of these servers is ever silent for as long as the time-out, and none would end by itself.
TEST(Login, HasOneDeadline) {
  const auto drip = [](TScriptedClient& client, const std::string& start) {
    // A byte every 100 milliseconds keeps each single wait short, so only a limit on the whole
    // login can end it. The loop itself ends when sending to the departed client throws.
    for (client.SendBytes(start);; std::this_thread::sleep_for(std::chrono::milliseconds(100))) client.SendBytes("x");
  };
  const struct {
    const char* Name;
    bool UsesTls;
    TScriptedServer::TScript Script;
  } cases[] = {
      {"greeting", false, [&](TScriptedClient& client) { drip(client, "\xFF\x7F" + kZero + kZero); }},
      {"handshake", true,
       [&](TScriptedClient& client) {
         client.Send(TGreeting{.Capabilities = kWithTls}.Packet());
         client.Receive();
         // Announces a TLS record of 0x3FFF bytes, 16383, which would take about 27 minutes at
         // this pace. The greeting above promises 0x7FFF bytes in the same way.
         drip(client, "\x16\x03\x03\x3F\xFF");
       }},
      {"switches", true,
       [&](TScriptedClient& client) {
         // Here each packet arrives whole and at once, and the client could go on answering
         // switches forever.
         for (LoginOverTls(client, "mysql_native_password");; client.Receive())
           client.Send(kSwitch + "mysql_native_password" + kZero + TGreeting().Challenge + kZero);
       }},
  };
  for (const auto& c : cases) {
    const TScriptedServer server({[&](TScriptedClient& client) { EXPECT_ANY_THROW(c.Script(client)); }});
    TMySqlOptions options = OptionsFor(server);
    options.ConnectTimeout = 1;
    if (c.UsesTls) WithTls(options);
    EXPECT_TRUE(TimesOut([&] { TConnection connection(options); })) << c.Name;
  }
}

TEST(Login, LeavesNoDeadlineBehind) {
  auto options = ServerOptions();
  options.ConnectTimeout = 2;
  WithTls(options);
  TConnection connection(options);
  EXPECT_EQ(connection.HostInfo(), "127.0.0.1 via SSL");
  // Sleeps longer than the 2 seconds allowed for connecting. SLEEP returns 0 when nothing
  // interrupted it.
  EXPECT_EQ(RowsOf(connection, "SELECT SLEEP(2.1)"), "0");
}

// A server from before 4.1: short flags, short packets, and the old scramble without its length.
TEST(Login, OldServer) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Send(
        TGreeting{.Version = "4.0.30", .Capabilities = 0x202C, .Plugin = "", .Challenge = "12345678"}.Packet());
    const std::string login = client.Receive();
    EXPECT_EQ(login.substr(5, 5), "user" + kZero);
    // Five bytes of flags and packet size, five for the name with its zero, nine for the scramble
    // with its zero, three for the database with its zero. The scramble thus fills bytes 10 to 17,
    // and its zero is byte 18.
    EXPECT_EQ(login.size(), 5 + 5 + 9 + 3u);
    EXPECT_EQ(login.substr(18), kZero + "db" + kZero);
    client.Send(kZero + kZero + kZero + "\x02" + kZero);
    // Written in two parts because B and E are hexadecimal digits and would otherwise belong to
    // the escape before them.
    client.Expect(
        "\x03"
        "BEGIN");
    client.Send(kZero + kZero + kZero + "\x01" + kZero);
    client.Expect("\x03SELECT a");
    client.Send("\x01");
    // The size is given because the text contains zeros. After the names t and a come the length,
    // 0x0B or 11, in three bytes, and the type 3, which is mtLong.
    client.Send(
        std::string("\x01t\x01"
                    "a\x03\x0B\x00\x00\x01\x03\x03\x01\x00\x00",
                    14));
    // The same byte that asks for a switch during a login ends the columns here, and below the
    // rows.
    client.Send(kSwitch);
    client.Send(
        "\x02"
        "42");
    client.Send(kSwitch);
    client.ServeUntilQuit();
  }});
  TMySqlOptions options = OptionsFor(server);
  options.Database = "db";
  TConnection connection(options);
  connection.Query("BEGIN", 0);
  const auto answer = connection.Query("SELECT a", 0);
  ASSERT_EQ(answer->Fields().size(), 1u);
  const TMySqlFieldInfo& field = answer->Fields()[0];
  EXPECT_EQ(std::tie(field.Name, field.Table, field.Length), std::make_tuple("a", "t", 11u));
  EXPECT_EQ(field.MyType, mtLong);
  EXPECT_EQ(Rows(*answer), "42");
  EXPECT_EQ(connection.ServerStatus(), stInTransaction);  // of which the end of rows says nothing
}
