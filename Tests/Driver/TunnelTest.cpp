// Through the HTTP tunnel: the manners of web servers, and what a user is told when there is no way.
#include <gtest/gtest.h>

#include "Support/Client.h"
#include "Support/TestServer.h"
#include "Support/TestTunnel.h"
#include "Support/Waiting.h"

namespace {

// Only the script knows this name.
std::string Through(const std::string& manners) {
  return TestTunnel().Keywords(manners) + "Server=tunnel.invalid;";
}

}  // namespace

TEST(Tunnel, CarriesLargeDataWhateverTheWebServersManners) {
  std::string text;
  for (int i = 0; text.size() < 2'500'000; ++i) text += std::to_string(i);
  for (const char* manners : {"", "basic/chunked", "digest/close", "https", "https/digest/chunked", "https/close"}) {
    const TClient client(Through(manners));
    EXPECT_TRUE(client.Ask("SELECT '" + text + "'") == TTextRows{{text}}) << manners;
  }
}

TEST(Tunnel, CarriesTls) {
  const TClient client(Through("https/chunked") + "Protocol=mpSSLHttp;Use Http=False;Trust Server Certificate=True");
  EXPECT_EQ(client.Ask("SHOW STATUS LIKE 'Ssl_version'"), (TTextRows{{"Ssl_version", "TLSv1.3"}}));
}

TEST(Tunnel, OutlastsTheScriptsPatience) {
  const TClient client(Through("impatient"));
  EXPECT_EQ(client.Ask("SELECT SLEEP(0.5)"), TTextRows{{"0"}});
}

TEST(Tunnel, IsKnownToBeDeadOnceItsKeepAliveHasFailed) {
  const TClient client(Through("impatient/deaf"));
  EXPECT_TRUE(Await([&] {
    SQLUINTEGER isDead = SQL_CD_FALSE;
    EXPECT_EQ(SQLGetConnectAttr(client.Handle(), SQL_ATTR_CONNECTION_DEAD, &isDead, 0, nullptr), SQL_SUCCESS);
    return isDead == SQL_CD_TRUE;
  }));
}

TEST(Tunnel, SaysWhyThereIsNoWay) {
  const std::pair<std::string, const char*> cases[] = {
      {Through("basic") + "Http Password=wrong", "Cannot establish HTTP connection: Unauthorized"},
      {Through("digest") + "Http Password=wrong", "Cannot establish HTTP connection: Unauthorized"},
      {Through("https") + "Http Trust Server Certificate=False", "\"Http Trust Server Certificate=True\""},
      {Through("https") + "Http Trust Server Certificate=False;Use SSL=True;Trust Server Certificate=True",
       "\"Http Trust Server Certificate=True\""},
      {Through("") + "Http Url=http://127.0.0.1:1/", "Connection refused"},
      {Through("") + "Http Url=htps://127.0.0.1:1/", "neither http:// nor https://"},
      {Through("") + "Http Url=http://127.0.0.1:none/", "The port of the URL is not a number"},
      {Through("") + "Port=1", "Cannot establish HTTP connection"},
  };
  for (const auto& [keywords, message] : cases) {
    try {
      const TClient client(keywords);
      ADD_FAILURE() << keywords;
    } catch (const TOdbcFailure& failure) {
      EXPECT_EQ(failure.State, "08001") << keywords;
      EXPECT_PRED_FORMAT2(testing::IsSubstring, message, failure.what());
    }
  }
}
