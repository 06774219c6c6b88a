// The choice of a back end, and what is peculiar to those that run on a library.
#include "BackEnds.h"

#include <csignal>
#include <fstream>

#include "Library/MySqlApiClient.h"
#include "Protocol/MySqlParams.h"
#include "Schema/MyRoutines.h"
#include "Support/Child.h"
#include "Support/MessageOf.h"

using namespace rynx;

FOR_EVERY_BACK_END(BackEnd);

TEST_P(BackEnd, CarriesTheEngine) {
  TMySQLConnection connection;
  connection.Connect(SettingsFor(GetParam() == beDirect ? beClient : beDirect));
  connection.Disconnect();
  connection.Connect(SettingsFor(GetParam()));
  EXPECT_EQ(connection.SingleValue("SELECT VERSION() LIKE '%embedded%'"), IsEmbedded() ? "1" : "0");

  connection.ExecuteSQL("CREATE TEMPORARY TABLE t (a TEXT)");
  connection.SetAutoCommit(false);
  connection.ExecuteSQL("INSERT INTO t VALUES ('Größe 🎉')");
  connection.Commit();
  connection.ExecuteSQL("INSERT INTO t VALUES ('undone')");
  EXPECT_TRUE(TimesOut([&] { connection.Query("DO SLEEP(20)", 1); }));
  EXPECT_EQ(connection.SingleValue("SELECT COUNT(*) FROM t"), "2");
  connection.Rollback();
  EXPECT_EQ(connection.SingleValue("SELECT GROUP_CONCAT(a) FROM t"), "Größe 🎉");
}

// Numbers of this kind lie beside those of a library's own failures, which cost the connection.
TEST_P(BackEnd, GoesOnAfterAnErrorThatARoutineHasNumbered) {
  TMySQLAPI& connection = Connect();
  for (const char* number : {"2500", "5100"}) {
    const std::string sql = std::string("SIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = 'no', MYSQL_ERRNO = ") + number;
    EXPECT_EQ(MessageOf([&] { connection.Query(sql, 0); }), "#45000no") << number;
    EXPECT_EQ(MessageOf([&] { connection.Prepare(sql, 0)->Execute({}, 0); }), "#45000no") << number;
    EXPECT_EQ(MessageOf([&] { connection.Ping(); }), "") << number;
  }
}

TEST_P(BackEnd, DescribesRoutines) {
  TMySQLConnection connection;
  connection.Connect(SettingsFor(GetParam()));
  connection.ExecuteSQL("CREATE OR REPLACE PROCEDURE back_end(OUT a INT) SET a = 1");
  const auto options = TRoutineOptions::Of(connection);
  EXPECT_EQ(options.IsEmbedded, IsEmbedded());
  TMySQLCommand command(connection);
  EXPECT_EQ(GetRoutineInfo(command, "back_end", options).ParamList, "OUT a INT");
  connection.ExecuteSQL("DROP PROCEDURE back_end");
}

TEST_P(BackEnd, NamesItsVersionWithoutAConnection) {
  const std::string version = SelectMySQLAPI(SettingsFor(GetParam()))->ClientVersion();
  EXPECT_EQ(version == "8.0.0 Direct", GetParam() == beDirect);
  EXPECT_GE(ParseMySQLVersion(version).Major, 3) << version;
}

TEST(Libraries, RefuseWhatTheyCannotGive) {
  const std::pair<const char*, void (*)(TMySQLSettings&)> wishes[] = {
      {"SSH", [](TMySQLSettings& s) { s.SSH.Enabled = true; }},
      {"HTTP", [](TMySQLSettings& s) { s.Http.Enabled = true; }},
      {"HTTP", [](TMySQLSettings& s) { s.Protocol = mpHttp; }},
      {"proxy", [](TMySQLSettings& s) { s.Proxy.Hostname = "proxy"; }},
      {"TLS", [](TMySQLSettings& s) { s.SSL.Enabled = true, s.SSL.ServerCertDN = "CN=server"; }},
      {"TLS", [](TMySQLSettings& s) { s.Protocol = mpSSL, s.Embedded = true; }},
  };
  for (const TBackEnd backEnd : {beClient, beEmbedded}) {
    for (const auto& [word, wish] : wishes) {
      TMySQLSettings settings = SettingsFor(backEnd);
      wish(settings);
      const std::string message = MessageOf([&] { TMySQLConnection().Connect(settings); });
      EXPECT_TRUE(message.starts_with("Wrong protocol") && message.find(word) != message.npos) << word << message;
    }
  }
}

TEST(Libraries, SayWhatIsWrongWithThem) {
  EXPECT_TRUE(MessageOf([] {
                TMySQLAPIClient("libnone.so").ClientVersion();
              }).starts_with("MySQL client library couldn't be loaded. Please place libnone.so file"));
  setenv("TEST_CLIENT_VERSION", "4.0.18", true);
  EXPECT_EQ(MessageOf([] { TMySQLAPIClient(FEW_FUNCTIONS).ClientVersion(); }), "Invalid client version");
  setenv("TEST_CLIENT_VERSION", "9.1.0", true);
  EXPECT_EQ(TMySQLAPIClient(FEW_FUNCTIONS).ClientVersion(), "9.1.0");
  EXPECT_EQ(MessageOf([] { TMySQLAPIClient(FEW_FUNCTIONS).Connect({}); }),
            "MySQL API function is not linked. You should update MySQL client library (" FEW_FUNCTIONS ")");
  EXPECT_EQ(MessageOf([] { TMySQLAPIEmbedded(FEW_FUNCTIONS).Connect({}); }),
            "MySQL API function is not linked. You should update MySQL Embedded Server library (" FEW_FUNCTIONS ")");
}

TEST(Libraries, LeaveTheHostItsSignals) {
  for (const TBackEnd backEnd : {beClient, beEmbedded}) TMySQLConnection().Connect(SettingsFor(backEnd));
  EXPECT_EQ(std::signal(SIGPIPE, SIG_DFL), SIG_DFL);
}

TEST(ClientLibrary, LogsInOrSaysWhyNot) {
  TMySQLAPIClient connection;
  auto options = ServerOptions();
  options.Host = TestServer().Socket;
  connection.Connect(options);
  EXPECT_EQ(connection.HostInfo(), "Localhost via UNIX socket");
  options.Password = "wrong";
  EXPECT_EQ(ErrorOf([&] { connection.Connect(options); }), 1045);

  const TScriptedServer silent({[](TScriptedClient& client) { client.StaySilent(); }});
  options = OptionsFor(silent);
  options.ConnectTimeout = 1;
  EXPECT_EQ(ErrorOf([&] { connection.Connect(options); }), 2013);
}

TEST(ClientLibrary, HasTlsWithATrustedServerOrNoLogin) {
  TMySQLAPIClient connection;
  auto options = ServerOptions();
  options.SSL.Enabled = true;
  options.SSL.CA = TestServer().Certificates + "/client.pem";
  EXPECT_EQ(ErrorOf([&] { connection.Connect(options); }), 2026);
  options.SSL.CA = TestServer().Certificates + "/ca.pem";
  connection.Connect(options);
  EXPECT_NE(RowsOf(connection, "SHOW STATUS LIKE 'Ssl_version'").find("TLS"), std::string::npos);

  const TScriptedServer plain({[](TScriptedClient& client) {
    client.Send(TGreeting().Packet());
    char byte;
    EXPECT_LE(read(client.Socket(), &byte, 1), 0);
  }});
  options = OptionsFor(plain);
  options.SSL.Enabled = options.SSL.TrustServerCertificate = true;
  EXPECT_EQ(ErrorOf([&] { connection.Connect(options); }), 2026);
}

TEST(ClientLibrary, SendsNoFileThatNobodyLoads) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.Receive();
    client.Send("\xFB" __FILE__);
    client.Expect("");
    client.Send(OkPacket());
    client.ServeUntilQuit();
  }});
  TMySQLAPIClient connection;
  connection.Connect(OptionsFor(server));
  EXPECT_EQ(MessageOf([&] { connection.Query("LOAD DATA LOCAL INFILE 'other' INTO TABLE t", 30); }),
            "The server asked for a file that the statement does not load: " __FILE__);
}

TEST(EmbeddedServer, RunsOnceInAProcess) {
  TMySQLSettings settings = SettingsFor(beEmbedded);
  TMySQLConnection().Connect(settings);
  settings.EmbParams.push_back("# no other argument");
  TMySQLConnection().Connect(settings);

  const auto isRefused = [&] {
    return MessageOf([&] { TMySQLConnection().Connect(settings); }).starts_with("Cannot run second Embedded server");
  };
  EXPECT_TRUE(SucceedsInChild(isRefused));
  settings.EmbParams.push_back("--datadir=/elsewhere");
  EXPECT_TRUE(isRefused());
}

TEST(EmbeddedServer, ReportsAFailedStartEveryTime) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process in which it has not started yet
  const auto startTwice = [] {
    TMySQLSettings settings;
    settings.Embedded = true;
    SetEmbParams(settings, "--no-defaults\n--datadir=/no/such/folder");
    int failures = 0;
    for (int i = 0; i < 2; ++i)
      failures += MessageOf([&] { TMySQLConnection().Connect(settings); }) == "A call to an mysql_server_init failed";
    _exit(failures);
  };
  EXPECT_EXIT(startTwice(), testing::ExitedWithCode(2), "");
}

// Also where a connection is still open when the process ends.
TEST(EmbeddedServer, LeavesADataFolderThatOpensAgain) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [](const char* sql, bool isFirst) {
    TMySQLSettings settings;
    settings.Embedded = true;
    SetEmbParams(settings, EmbeddedParams("again", isFirst));
    static TMySQLConnection connection;
    connection.Connect(settings);
    connection.ExecuteSQL(sql);
    exit(0);
  };
  EXPECT_EXIT(run("CREATE TABLE test.kept SELECT 1", true), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run("INSERT INTO test.kept VALUES (2)", false), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run("DROP TABLE test.kept", false), testing::ExitedWithCode(0), "");
}

TEST(EmbeddedServer, GetsPlainPaths) {
  TMySQLSettings settings;
  SetEmbParams(settings, "\n --basedir=.\\base\r\n--datadir=\\data\\mine\n--tmpdir=/tmp\n--log-bin\n--other=\\a \n",
               "/opt");
  EXPECT_EQ(kelvorn::Join(settings.EmbParams, " ", std::identity()),
            "--basedir=/opt/./base --datadir=data/mine --tmpdir=/tmp --log-bin --other=\\a");
}
