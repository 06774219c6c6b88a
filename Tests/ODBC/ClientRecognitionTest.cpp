// Applications that the driver knows by their questions, and what it does for them.
#include "Handles.h"
#include "Support/Recognition.h"
#include "Support/ScriptedServer.h"

using namespace odbc;

namespace {

// Plays the sequences of information questions by which applications give themselves away, then
// checks what the driver concludes and how its answers change. The order of the numbers is what
// counts: a recogniser follows them one by one on a connection, and its finding is kept in the
// environment, where other connections see it too. Recognition in turn alters driver names, column
// types and lengths. The helpers build question lists and read the answers back through the ODBC
// functions.
const TQuestions kTableau = {23, 24, 81, 46, 23, 17, 18, 7, 152, 118, 92};
const TQuestions kAlteryx = {23, 24, 81, 111, 39, 29, 17, 18, 13, 16, 6};

// With a question that no rule expects before each of these positions, which come last first.
TQuestions WithStrays(TQuestions questions, std::initializer_list<int> positions) {
  // Each insertion moves everything behind it, so going from the back keeps the other positions
  // valid for the original list. Giving 7 twice puts two strays side by side.
  for (const int position : positions) questions.insert(questions.begin() + position, 9999);
  return questions;
}

TQuestions operator+(TQuestions first, const TQuestions& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

std::string Info(SQLHDBC connection, SQLUSMALLINT type) {
  char text[100] = "";
  SQLGetInfo(connection, type, text, sizeof text, nullptr);
  return text;
}

std::vector<SQLLEN> Attributes(const TClient& client, const std::string& sql, SQLUSMALLINT field) {
  const TStatement statement(client);
  statement.Execute(sql);
  std::vector<SQLLEN> values;
  // Columns are numbered from 1, and the first number past the last column makes the call fail,
  // which ends the loop.
  for (SQLLEN value = 0;
       SQLColAttribute(statement.Handle(), values.size() + 1, field, nullptr, 0, nullptr, &value) == SQL_SUCCESS;)
    values.push_back(value);
  return values;
}

// Tolerance differs by application: Management Studio survives three single strays but not two in
// a row, Tableau survives one but not two, and Alteryx here survives none. After a spoilt
// sequence, repeating the right one on the same connection does not help.
TEST(Recognition, FollowsTheQuestions) {
  const struct {
    TQuestions questions;
    std::vector<TClientApplication> recognised;
  } cases[] = {
      {kStudioAtConnect, {caMicrosoftSMS_0}},
      {WithStrays(kStudioAtConnect, {12, 7, 0}), {caMicrosoftSMS_0}},
      {WithStrays(kStudioAtConnect, {7, 7}), {}},
      {kStudioAtConnect + kStudioLater, {caMicrosoftSMS_0, caMicrosoftSMS}},
      {kStudioAtConnect + TQuestions{23, 24, 46, 17, 5, 12}, {caMicrosoftSMS_0}},
      {kStudioAtConnect + TQuestions{23, 24, 93}, {caMicrosoftSMS_0}},
      {kTableau, {caTableau}},
      {WithStrays(kTableau, {4}), {caTableau}},
      {WithStrays(kTableau, {8, 4}), {}},
      {kAlteryx, {caAlteryx}},
      {WithStrays(kAlteryx, {5}) + kAlteryx, {}},
      {{23, 24, 81, 1750, 6, 1, 17, 23, 24, 81}, {caAlteryx}},
      {{23, 24, 81, 52, 105, 17}, {caFileMaker}},
      {{77, 1, 23, 24, 81, 6, 7}, {caDBeaver}},
      {{23, 24, 81, 18, 7, 17, 6, 47}, {caAltovaMapForce}},
  };
  for (const auto& c : cases) {
    // Findings stay in the environment, so each case needs a new one. The connection is never
    // opened; asking is enough.
    TODBCEnvironment environment;
    AskAll(environment.Connections.Create(environment)->Handle(), c.questions);
    std::vector<TClientApplication> recognised;
    // This goes by the numbers of the enumeration, so the expected lists must be in that order,
    // and an application numbered above caAltovaMapForce would go unnoticed.
    for (int i = 0; i <= static_cast<int>(caAltovaMapForce); ++i)
      if (environment.Clients.Has(TClientApplication(i))) recognised.push_back(TClientApplication(i));
    EXPECT_EQ(recognised, c.recognised) << "case " << &c - cases;
  }
}

TEST(Recognition, BeginsAnewWithEachConnectAndHoldsForTheEnvironment) {
  TClient client;
  AskAll(client.Handle(), WithStrays(kAlteryx, {5}));
  EXPECT_EQ(Info(client.Handle(), SQL_DRIVER_VER), "05.01.0100");
  // The stray question has spoilt recognition for this connect. Only a new connect lets the same
  // questions count from the start.
  SQLDisconnect(client.Handle());
  client.Connect();
  AskAll(client.Handle(), kAlteryx);

  TODBCEnvironment& environment = TODBCObject::Find<TODBCConnection>(client.Handle())->Environment();
  // This handle asks nothing that would identify it and is never connected; it gets the changed
  // name and version through the shared environment.
  const SQLHDBC second = environment.Connections.Create(environment)->Handle();
  EXPECT_EQ(Info(second, SQL_DRIVER_NAME), "myodbc8.dll");
  EXPECT_EQ(Info(second, SQL_DRIVER_VER), "08.01.0100");
  SQLFreeHandle(SQL_HANDLE_DBC, second);
}

TEST_F(THandles, JetNamesItself) {
  const auto name = [&](const char* text) {
    return SQLSetConnectAttr(Connection.Handle(), 30002, const_cast<char*>(text), SQL_NTS);
  };
  EXPECT_EQ(name(nullptr), SQL_ERROR);
  // The name is accepted in any case, but only the exact spelling below counts as Jet.
  EXPECT_EQ(name("microsoft jet"), SQL_SUCCESS);
  EXPECT_FALSE(Connection.IsClient(caMicrosoftJet));
  EXPECT_EQ(name("Microsoft Jet"), SQL_SUCCESS);
  EXPECT_TRUE(Connection.IsClient(caMicrosoftJet));
}

TEST(Recognition, GivesManagementStudioTypesThatItHas) {
  const TClient client;
  client.Run(
      "CREATE TEMPORARY TABLE t (a TINYINT UNSIGNED, b SMALLINT UNSIGNED, c INT UNSIGNED, d DECIMAL(38, 2), "
      "e DECIMAL(40, 2), f VARCHAR(2000), g VARCHAR(2001))");
  client.Run("INSERT INTO t VALUES (255, 65535, 4294967295, 1, 2, 'f', 'g')");
  const auto types = [&] { return Attributes(client, "SELECT * FROM t", SQL_DESC_CONCISE_TYPE); };
  using TTypes = std::vector<SQLLEN>;
  EXPECT_EQ(types(),
            (TTypes{SQL_TINYINT, SQL_SMALLINT, SQL_INTEGER, SQL_DECIMAL, SQL_DECIMAL, SQL_VARCHAR, SQL_VARCHAR}));
  AskAll(client.Handle(), kStudioAtConnect);
  EXPECT_EQ(types(),
            (TTypes{SQL_TINYINT, SQL_SMALLINT, SQL_INTEGER, SQL_DECIMAL, SQL_VARCHAR, SQL_VARCHAR, SQL_VARCHAR}));
  AskAll(client.Handle(), kStudioLater);
  // Unsigned types move to the next wider signed one, since 255, 65535 and 4294967295 do not fit
  // the signed types of their own size. VARCHAR turns into long text above 2000 characters, and
  // DECIMAL into text above 38 digits, the latter already after the first questions.
  EXPECT_EQ(types(),
            (TTypes{SQL_SMALLINT, SQL_INTEGER, SQL_BIGINT, SQL_DECIMAL, SQL_VARCHAR, SQL_VARCHAR, SQL_LONGVARCHAR}));
  const auto isUnsigned = Attributes(client, "SELECT a, b, c FROM t", SQL_DESC_UNSIGNED);
  EXPECT_EQ(isUnsigned, (TTypes{SQL_FALSE, SQL_FALSE, SQL_FALSE}));
  EXPECT_EQ(client.Ask("SELECT * FROM t"), (TTextRows{{"255", "65535", "4294967295", "1.00", "2.00", "f", "g"}}));
  EXPECT_EQ(Info(client.Handle(), SQL_DBMS_NAME), "MySQL");
}

TEST(Recognition, GivesManagementStudioNoLengthForTheChoicesOfOldServers) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login({.Version = "4.1.22"});
    client.ServeUntilQuit();
  }});
  const TClient old("Port=" + std::to_string(server.Port())), recent;
  rynx::TMySQLFieldDesc field;
  field.DataType = rynx::dtAStr;
  field.DBType = rynx::dbEnum;
  field.Length = 5;
  const auto length = [&](const TClient& client) {
    return Describe(field, *TODBCObject::Find<TODBCConnection>(client.Handle())).Length;
  };
  EXPECT_EQ(length(old), 5);
  ActAsManagementStudio(old);
  // Both clients act alike, so the different lengths below can come only from the server version:
  // 4.1.22 loses the 5, the recent server keeps it.
  ActAsManagementStudio(recent);
  EXPECT_EQ(length(old), 0);
  EXPECT_EQ(length(recent), 5);
}

}  // namespace
