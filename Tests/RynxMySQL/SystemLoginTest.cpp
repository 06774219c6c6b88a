// Logins that the system vouches for: Kerberos, NTLM and PAM. The realm and the server are those of kerberos-server.
#include <gtest/gtest.h>

#include "Base/Module.h"
#include "Connect.h"
#include "Transport/Sspi.h"

using namespace rynx;

namespace {

// Built by count, because a plain "\0" literal would turn into an empty string.
const std::string kZero(1, '\0');

// Who the server takes us for, or why it does not let us in.
std::string LoginAs(const std::string& user, const std::string& password = {}) {
  TMySqlOptions options = ServerOptions();
  options.User = user;
  options.Password = password;
  // CreateUser grants nothing, so a default database could make the login fail for another reason.
  options.Database.clear();
  try {
    TConnection connection(options);
    return RowsOf(connection, "SELECT CURRENT_USER()");
  } catch (const kelvorn::Exception& error) {
    return error.Message();
  }
}

// Runs on a connection with the default options, not as the user it makes. OR REPLACE lets a test
// run again on the same server.
void CreateUser(const std::string& definition) {
  TConnection connection;
  RowsOf(connection, "CREATE OR REPLACE USER " + definition);
}

// The server's side of an exchange, by the system's library.
class TAcceptor {
 public:
  // The context outlives the single Accept calls and is released only here.
  ~TAcceptor() {
    uint32_t detail;
    library_.Find<uint32_t(uint32_t*, void**, void*)>("gss_delete_sec_context")(&detail, &context_, nullptr);
  }

  static constexpr uint32_t kComplete = 0, kContinue = 1;
  // Replaces the client's token with the answer.
  uint32_t Accept(std::string& token) {
    using TAccept = uint32_t(uint32_t*, void**, void*, TBuffer*, void*, void*, void*, TBuffer*, void*, void*, void*);
    uint32_t detail;
    // The input points into the caller's string, while the output is memory that the library
    // allocates.
    TBuffer in{token.size(), token.data()}, out{};
    const uint32_t status = library_.Find<TAccept>("gss_accept_sec_context")(
        &detail, &context_, nullptr, &in, nullptr, nullptr, nullptr, &out, nullptr, nullptr, nullptr);
    // The answer must be copied before the library's buffer is released below.
    token.assign(out.Value, out.Value + out.Length);
    library_.Find<uint32_t(uint32_t*, TBuffer*)>("gss_release_buffer")(&detail, &out);
    return status;
  }

 private:
  struct TBuffer {
    size_t Length;
    char* Value;
  };
  const kelvorn::TSharedLibrary library_{"libgssapi_krb5.so.2"};
  // Null on the first call, which makes the library begin a new context; later calls continue with
  // it.
  void* context_ = nullptr;
};

// Plays the server up to the switch of authentication: greeting, the client's first reply, then
// 0xFE with the plugin's name, a zero byte and the plugin's own data.
void SwitchTo(TScriptedClient& client, const std::string& plugin, const std::string& request) {
  client.Send(TGreeting().Packet());
  client.Receive();
  client.Send("\xFE" + plugin + kZero + request);
}

}  // namespace

TEST(SystemLogin, Kerberos) {
  EXPECT_EQ(TZnNTLMAuth(spKerberos).GetUserName(), "alice@TEST");
  CreateUser("alice IDENTIFIED VIA gssapi, carol IDENTIFIED VIA gssapi");
  EXPECT_EQ(LoginAs("alice"), "alice@%");
  // The server knows carol, but the ticket at hand is alice's, so the names differ.
  EXPECT_NE(LoginAs("carol").find("GSSAPI name mismatch"), std::string::npos) << LoginAs("carol");

  const std::string tickets = getenv("KRB5CCNAME");
  // Points at a ticket cache that does not exist. The old value has to come back afterwards, since
  // the environment is shared with the tests that follow.
  setenv("KRB5CCNAME", (tickets + ".none").c_str(), true);
  EXPECT_NE(LoginAs("alice").find("No Kerberos credentials available"), std::string::npos) << LoginAs("alice");
  setenv("KRB5CCNAME", tickets.c_str(), true);
}

TEST(SystemLogin, SaysWhichPrincipalTheRealmDoesNotKnow) {
  const TScriptedServer server({[](TScriptedClient& client) {
    SwitchTo(client, "auth_gssapi_client", "mariadb/elsewhere@TEST" + kZero + kZero);
    // The error must arise on the client's side, from looking up the principal, as the server
    // sends nothing further.
    client.StaySilent();
  }});
  try {
    TConnection connection(OptionsFor(server));
    ADD_FAILURE();
  } catch (const kelvorn::Exception& error) {
    EXPECT_NE(error.Message().find("mariadb/elsewhere@TEST not found"), std::string::npos) << error.Message();
  }
}

TEST(SystemLogin, Windows) {
  const TScriptedServer server({[](TScriptedClient& client) {
    TAcceptor acceptor;
    SwitchTo(client, "authentication_windows_client", "server$@example.com" + kZero);
    std::string token = client.Receive();
    // Two rounds: the first client token only opens the exchange and yields a challenge, the
    // second one completes it.
    ASSERT_EQ(acceptor.Accept(token), TAcceptor::kContinue);
    // The leading 0x01 marks further authentication data, so that the client does not take the
    // token for a final OK or error.
    client.Send("\x01" + token);
    token = client.Receive();
    ASSERT_EQ(acceptor.Accept(token), TAcceptor::kComplete);
    client.Send(OkPacket());
    client.ServeUntilQuit();
  }});
  TConnection(OptionsFor(server)).Ping();
}

TEST(SystemLogin, Pam) {
  CreateUser("dave IDENTIFIED VIA pam");
  EXPECT_EQ(LoginAs("dave", TestServer().Password), "dave@%");
  EXPECT_NE(LoginAs("dave", "wrong").find("Access denied"), std::string::npos);
}

// The NTLM mechanism never frees the hashes that it fetches from OpenSSL. Nothing else here calls that library.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:libcrypto.so\n";
}
