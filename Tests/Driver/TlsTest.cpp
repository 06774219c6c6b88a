// TLS with the real server, by the keywords that a user has.
#include <gtest/gtest.h>
#include <unistd.h>

#include "Support/Client.h"
#include "Support/TestServer.h"

namespace {

// With "@" for the folder of the certificates.
std::string Keywords(std::string text) {
  for (size_t at; (at = text.find("=@")) != text.npos;) text.replace(at + 1, 1, TestServer().Certificates);
  return text;
}

std::string VersionOf(const TClient& client) {
  return client.Ask("SHOW STATUS LIKE 'Ssl_version'").at(0).at(1);
}

TEST(Tls, RunsWhereItIsAskedFor) {
  EXPECT_EQ(VersionOf(TClient(Keywords("SSL CA Cert=@/ca.pem"))), "");
  const std::string cases[] = {
      "Use SSL=True;SSL CA Cert=@/ca.pem;Ignore Server Certificate Constraints=False",
      "Use SSL=True;SSL CA Cert=@/server.pem",
      "Use SSL=True;Trust Server Certificate=True;Compress=True",
      "Use SSL=True;SSL CA Cert=@/ca.pem;Ignore Server Certificate Constraints=False;Server=" + TestServer().Socket,
      "Protocol=mpSSL;SSL CA Cert=@\\ca.pem",
  };
  for (const std::string& keywords : cases) EXPECT_EQ(VersionOf(TClient(Keywords(keywords))), "TLSv1.3") << keywords;
}

TEST(Tls, ARefusalSaysWhatToDo) {
  const struct {
    const char *Keywords, *Message;
  } cases[] = {
      {"", "not trusted by the trust provider. Name the certificate of the server's authority with \"SSL CA Cert\""},
      {"SSL CA Cert=@/client.pem", "\"Trust Server Certificate=True\""},
      {"SSL CA Cert=@/ca.pem;Server=127.1;Ignore Server Certificate Constraints=False", "Connect by a name"},
      {"SSL CA Cert=@/none.pem", "none.pem\". No such file or directory"},
      {"SSL CA Cert=@/ca.key", "Data does not contain a certificate: /"},
      {"SSL CA Cert=@/ca.pem;SSL Cert=@/client.pem", "no private key without a password for /"},
      {"SSL CA Cert=@/ca.pem;SSL Cert=@/client.pem;SSL Key=@/server.key", "key values mismatch"},
  };
  for (const auto& c : cases) {
    try {
      TClient client("Use SSL=True;" + Keywords(c.Keywords));
      ADD_FAILURE() << c.Keywords;
    } catch (const TOdbcFailure& failure) {
      EXPECT_EQ(failure.State, "HY000") << c.Keywords;
      EXPECT_NE(std::string(failure.what()).find(c.Message), std::string::npos) << failure.what();
    }
  }
  EXPECT_EQ(FailureOf([] { TClient("Use SSL=True;Trust Server Certificate=True;Port=1"); }), "08001");
}

TEST(Tls, ShowsTheClientsCertificate) {
  TClient().Run("GRANT SELECT ON test.* TO certified IDENTIFIED BY 'abc' REQUIRE SUBJECT '/CN=client'");
  const std::string login = "UID=certified;PWD=abc;Use SSL=True;SSL CA Cert=@/ca.pem;";
  EXPECT_EQ(FailureOf([&] { TClient(Keywords(login + "SSL Cert=@/client.pem;SSL Key=@/client.key")); }), "");
  EXPECT_EQ(FailureOf([&] { TClient(Keywords(login + "SSL Cert=@/server.pem;SSL Key=@/server.key")); }), "08001");
  EXPECT_EQ(FailureOf([&] { TClient(Keywords(login)); }), "08001");
}

// The time-out needs a second connection, and so the file again.
TEST(Tls, FindsItsFilesAfterTheProgramHasChangedItsFolder) {
  ASSERT_EQ(chdir(TestServer().Certificates.c_str()), 0);
  const TClient client("Use SSL=True;SSL CA Cert=ca.pem;Query Timeout=1");
  ASSERT_EQ(chdir("/"), 0);
  EXPECT_EQ(FailureOf([&] { client.Run("SELECT BENCHMARK(1e11, 1)"); }), "HYT00");
  EXPECT_EQ(VersionOf(client), "TLSv1.3");
}

}  // namespace
