// Statements that run again and again, alone and with arrays of parameters, and what becomes of their values.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// A parameter as SQLBindParameter wants it: the C type, the SQL type and the raw bytes of the
// value.
struct TValue {
  SQLSMALLINT CType, SqlType;
  std::string Bytes;
  // Computed from Bytes, which therefore has to be declared first. Only kNull overrides it, with
  // SQL_NULL_DATA in place of a length.
  SQLLEN Length = static_cast<SQLLEN>(Bytes.size());
};
const TValue kNull = {SQL_C_CHAR, SQL_VARCHAR, "", SQL_NULL_DATA};

// Tests pick values by their index, such as 1 for the number 7 or 4 for the double 0.1, so a new
// value belongs at the end or those indexes must change too. The static vector also keeps
// references and pointer differences valid.
const std::vector<TValue>& Values() {
  static const std::vector<TValue> values = {
      {SQL_C_SBIGINT, SQL_BIGINT, Raw<int64_t>(-5)},
      {SQL_C_SBIGINT, SQL_BIGINT, Raw<int64_t>(7)},
      {SQL_C_UBIGINT, SQL_BIGINT, Raw(~uint64_t{})},
      {SQL_C_BIT, SQL_BIT, Raw<uint8_t>(1)},
      {SQL_C_DOUBLE, SQL_DOUBLE, Raw(0.1)},
      {SQL_C_CHAR, SQL_DECIMAL, "7.50"},
      {SQL_C_CHAR, SQL_DECIMAL, "-12345678901234567890.125"},
      {SQL_C_CHAR, SQL_VARCHAR, "007"},
      {SQL_C_CHAR, SQL_VARCHAR, "99999999999999999999"},
      {SQL_C_CHAR, SQL_VARCHAR, "é"},
      {SQL_C_CHAR, SQL_VARCHAR, "2024-02-29"},
      {SQL_C_BINARY, SQL_VARBINARY, "7"},
      {SQL_C_BINARY, SQL_VARBINARY, std::string("\xE9\0", 2)},
      {SQL_C_TYPE_DATE, SQL_TYPE_DATE, Raw(SQL_DATE_STRUCT{2024, 2, 29})},
      {SQL_C_TYPE_TIME, SQL_TYPE_TIME, Raw(SQL_TIME_STRUCT{7, 8, 9})},
      {SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 2, 29, 7, 8, 9, 0})},
      {SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 2, 29, 7, 8, 9, 123456000})},
      kNull,
  };
  return values;
}

// One statement that puts values into a table, each with its number.
struct TInserts {
  TInserts(const TClient& client, SQLULEN sets) : Client(client), Statement(client), Sets(sets) {
    // The attribute takes the number itself in the guise of a pointer. It is set once and holds
    // for all executions of this statement.
    SQLSetStmtAttr(Statement.Handle(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(sets), 0);
    Statement.Prepare("INSERT INTO server_batch VALUES (?, ?)");
  }
  // As often as there are sets.
  void Send(const TValue& value) {
    // The id is the index that this outcome is about to get in Outcomes, which is how Take matches
    // rows to sends. All sets of one send share it.
    const std::vector<SQLINTEGER> numbers(Sets, static_cast<SQLINTEGER>(Outcomes.size()));
    std::vector<SQLLEN> lengths(Sets, value.Length);
    std::string data;
    for (SQLULEN i = 0; i < Sets; ++i) data += value.Bytes;
    // An empty string stands for success, so Take can append the stored value to it. The arrays
    // above are locals, hence both parameters are bound anew for each send and executed before
    // they go.
    Outcomes.push_back(FailureOf([&] {
      Statement.Check(SQLBindParameter(Statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0,
                                       const_cast<SQLINTEGER*>(numbers.data()), 0, nullptr));
      // The buffer length is also the distance from one text or binary element to the next, so it
      // must equal the size of one value.
      Statement.Check(SQLBindParameter(Statement.Handle(), 2, SQL_PARAM_INPUT, value.CType, value.SqlType, 60,
                                       value.SqlType == SQL_DECIMAL ? 10 : 0, data.data(),
                                       static_cast<SQLLEN>(value.Bytes.size()), lengths.data()));
      Statement.Execute();
    }));
  }
  // What each has stored, or its SQLSTATE.
  std::vector<std::string> Take() {
    // CONCAT turns v into a string first, since HEX of a number would show the number in base 16:
    // 7 gives 37, the byte of its digit, and 0.1 does not get rounded. DISTINCT folds equal sets
    // into one value, so a set that was stored differently shows up as a second one behind a
    // comma.
    for (const TTextRow& row :
         Client.Ask("SELECT id, GROUP_CONCAT(DISTINCT HEX(CONCAT(v))) FROM server_batch GROUP BY id"))
      Outcomes.at(std::stoul(row[0])) += row[1];
    // Empties the table and the outcomes together, because the numbering starts again at 0.
    Client.Run("DELETE FROM server_batch");
    return std::exchange(Outcomes, {});
  }

  const TClient& Client;
  const TStatement Statement;
  const SQLULEN Sets;
  std::vector<std::string> Outcomes;
};

// The statements that the driver has had prepared, without those that are the server's own wish.
int CountPrepared(const TClient& client) {
  // The pattern matches Com_stmt_prepare and Com_stmt_reprepare, in this order. The counters
  // belong to the session, so the same client has to be asked before and after.
  const TTextRows counts = client.Ask("SHOW SESSION STATUS LIKE 'Com_stmt_%prepare'");
  return std::stoi(counts[0][1]) - std::stoi(counts[1][1]);
}

// The table is temporary and thus visible only to the session of this client. The type may carry
// more of the definition, such as ", PRIMARY KEY (id)".
void CreateTable(const TClient& client, const std::string& type) {
  client.Run("DROP TEMPORARY TABLE IF EXISTS server_batch");
  client.Run("CREATE TEMPORARY TABLE server_batch (id INT, v " + type + ")");
}

}  // namespace

TEST(ServerBatch, TakesEachValueAsIfItWereTheFirst) {
  const TClient client;
  const std::vector<TValue>& values = Values();
  // For three values this gives 0 0, 0 1, 0 2, 1 1, 1 2, 2 2. The step from one pair to the next
  // supplies reversed neighbours, such as 1 before 0. The 18 values make 171 pairs and so 342
  // sends.
  std::vector<size_t> order;  // in which each value comes behind each other one
  for (size_t i = 0; i < values.size(); ++i)
    for (size_t other = i; other < values.size(); ++other) order.insert(order.end(), {i, other});

  for (const char* type : {"VARCHAR(40) CHARSET latin1", "TEXT", "VARBINARY(40)", "INT", "BIGINT UNSIGNED", "DOUBLE",
                           "DECIMAL(40,10)", "BIT(8)", "DATE", "TIME(6)", "DATETIME(6)"})
    for (const SQLULEN sets : {1, 3}) {
      SCOPED_TRACE(type + (" in sets of " + std::to_string(sets)));
      CreateTable(client, type);
      std::vector<std::string> alone;
      for (const TValue& value : values) {
        // A new statement for each value gives the outcome without any predecessor, which is the
        // measure for the long run below.
        TInserts first(client, sets);
        first.Send(value);
        alone.push_back(first.Take()[0]);
      }
      TInserts inserts(client, sets);
      for (const size_t i : order) inserts.Send(values[i]);
      const std::vector<std::string> outcomes = inserts.Take();
      // Starts at 1, as the first value has nothing before it to name in the message.
      for (size_t i = 1; i < order.size(); ++i)
        EXPECT_EQ(outcomes[i], alone[order[i]]) << order[i] << " behind " << order[i - 1];
    }
}

TEST(ServerBatch, PreparesOnceForValuesOfOneType) {
  const TClient client;
  CreateTable(client, "VARBINARY(40)");
  for (const TValue& value : Values())
    for (const SQLULEN sets : {1, 3}) {
      const int before = CountPrepared(client);
      TInserts inserts(client, sets);
      // The null comes first, when the statement has not yet seen the type of a real value, and
      // again in between. Neither may cause a second prepare.
      for (const TValue& each : {kNull, value, value, kNull, value}) inserts.Send(each);
      EXPECT_EQ(CountPrepared(client) - before, 1) << &value - &Values()[0];
    }
}

TEST(ServerBatch, PreparesOnceForNumbersOfAllTypes) {
  const TClient client;
  CreateTable(client, "DOUBLE");
  const int before = CountPrepared(client);
  TInserts inserts(client, 1);
  // In turn -5, 0.1, 7.50, the largest unsigned 64-bit number, 0.1, -5 and the long decimal: the
  // type changes with each step, yet one prepare has to do.
  for (const size_t i : {0, 4, 5, 2, 4, 0, 6}) inserts.Send(Values()[i]);
  EXPECT_EQ(CountPrepared(client) - before, 1);
}

// After a failure MySQL may read a marker's values otherwise. Elsewhere that costs no round trip.
TEST(ServerBatch, PreparesAnewAfterAFailureOnlyForMySQL) {
  const TClient client;
  CreateTable(client, "INT PRIMARY KEY");
  // The column v is the primary key, so each later insert of 7 fails as a duplicate.
  client.Run("INSERT INTO server_batch VALUES (0, 7)");
  const int before = CountPrepared(client);
  TInserts inserts(client, 1);
  for (int i = 0; i < 3; ++i) inserts.Send(Values()[1]);
  EXPECT_EQ(inserts.Outcomes, std::vector<std::string>(3, "HY000"));
  // Three sends make three prepares on MySQL: the first one and one after each of the first two
  // failures.
  EXPECT_EQ(CountPrepared(client) - before, client.IsMariaDB() ? 1 : 3);
}

TEST(ServerBatch, SendsAnArrayOfUpsertsAsOneStatement) {
  const TClient client;
  const auto countInserts = [&] { return std::stoi(client.Ask("SHOW SESSION STATUS LIKE 'Com_insert'")[0][1]); };
  // The changed rows, the table and the number of statements.
  const auto run = [&](const std::string& clause, SQLULEN setsAtOnce, bool isPrepared) {
    // The table is made afresh for each run, so that runs with one set and with five start from
    // the same two rows.
    CreateTable(client, "VARCHAR(40), PRIMARY KEY (id)");
    client.Run("INSERT INTO server_batch VALUES (1, 'same'), (2, 'old')");
    // The ids cover a row that stays as it is, one that changes, a new one that occurs twice
    // within the array and a plain new one. With the first clause the table ends as 1 same, 2 new,
    // 3 d, 4 e; with CONCAT as 1 samesame, 2 oldnew, 3 cd, 4 e.
    SQLINTEGER ids[] = {1, 2, 3, 3, 4};
    // Five bytes hold the longest text and its zero. The same 5 is the buffer length below, by
    // which the driver steps from one element to the next.
    char values[][5] = {"same", "new", "c", "d", "e"};
    const std::string sql = "INSERT INTO server_batch VALUES (?, ?) " + clause;
    const TStatement statement(client);
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(setsAtOnce), 0);
    if (isPrepared) statement.Prepare(sql);
    SQLLEN changed = 0;
    // Taken after the insert that fills the table, which must not count.
    const int before = countInserts();
    for (SQLULEN i = 0; i < std::size(ids); i += setsAtOnce) {
      SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0, &ids[i], 0, nullptr);
      SQLBindParameter(statement.Handle(), 2, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 5, 0, values[i], 5, nullptr);
      isPrepared ? statement.Execute() : statement.Execute(sql);
      SQLLEN rows = 0;
      SQLRowCount(statement.Handle(), &rows);
      changed += rows;
    }
    return std::tuple(changed, client.Ask("SELECT * FROM server_batch"), countInserts() - before);
  };
  std::vector<std::string> clauses = {"ON DUPLICATE KEY UPDATE v = VALUES(v)",
                                      "ON DUPLICATE KEY UPDATE v = CONCAT(v, VALUES(v)); -- each"};
  if (!client.IsMariaDB()) clauses.push_back("AS new ON DUPLICATE KEY UPDATE v = new.v");
  for (const std::string& clause : clauses)
    for (const bool isPrepared : {false, true}) {
      auto alone = run(clause, 1, isPrepared);
      // Five single sets are five INSERT statements. The count is then replaced by 1, so that the
      // comparison below demands the same changed rows and the same table, but from one statement.
      EXPECT_EQ(std::exchange(std::get<int>(alone), 1), 5);
      EXPECT_EQ(run(clause, 5, isPrepared), alone) << clause;
    }
}

TEST(ServerBatch, KeepsRowsThatOnlyTheClockTellsApart) {
  const TClient client;
  CreateTable(client, "DATETIME(6), PRIMARY KEY (id, v)");
  SQLINTEGER ids[] = {1, 1, 1};
  const TStatement statement(client);
  SQLSetStmtAttr(statement.Handle(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(std::size(ids)), 0);
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0, ids, 0, nullptr);
  // NOW(6) keeps one value throughout a statement. Joined into one, the three sets would have the
  // same key and replace each other, leaving 1 row instead of 3.
  statement.Execute("REPLACE server_batch VALUES (?, NOW(6))");
  EXPECT_EQ(client.Ask("SELECT COUNT(*) FROM server_batch")[0][0], "3");
}

TEST(ServerBatch, FindsNoOtherRowsBehindANumber) {
  const TClient client;
  CreateTable(client, "VARCHAR(9)");
  client.Run("INSERT INTO server_batch VALUES (1, '5'), (2, '7'), (3, '07'), (4, '007')");
  const TStatement statement(client);
  statement.Prepare("DELETE FROM server_batch WHERE v = ?");
  SQLINTEGER number = 5;
  // The first execution binds a number to the marker and deletes row 1. The second binds a text to
  // the same prepared statement.
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 10, 0, &number, 0, nullptr);
  statement.Execute();
  char text[] = "007";
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 9, 0, text, 0, nullptr);
  statement.Execute();
  // Compared as a number, '007' would also match '7' and '07', and rows 2 and 3 would be gone.
  EXPECT_EQ(client.Ask("SELECT id FROM server_batch"), (TTextRows{{"2"}, {"3"}}));
}

TEST(ServerBatch, KeepsTheFractionOfATimestampInAText) {
  const TClient client;
  CreateTable(client, "VARCHAR(40)");
  TInserts inserts(client, 1);
  // The fraction counts nanoseconds: 120000000 is 0.12 seconds, stored with six digits as .120000.
  inserts.Send(
      {SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, Raw(SQL_TIMESTAMP_STRUCT{2024, 2, 29, 7, 8, 9, 120000000})});
  EXPECT_EQ(client.Ask("SELECT v FROM server_batch"), TTextRows{{"2024-02-29 07:08:09.120000"}});
}

// Which the servers take only as a plain literal.
TEST(ServerBatch, FindsAPathWithABackslash) {
  const TClient client;
  client.Run("CREATE TEMPORARY TABLE server_batch (d JSON, v INT DEFAULT 0)");
  // CHAR(92) is the backslash, written so that no level of escaping in the SQL text can alter the
  // key.
  client.Run("INSERT INTO server_batch (d) SELECT JSON_OBJECT(CONCAT('a', CHAR(92 USING utf8mb4), 'b'), 7)");
  std::vector<std::string> values = {"JSON_VALUE(d, ?)",
                                     "(SELECT x FROM JSON_TABLE(d, '$' COLUMNS (x INT PATH ?)) t)"};
  if (!client.IsMariaDB()) values.insert(values.end(), {"d->?", "d->>?"});
  // Within a quoted JSON path a backslash is doubled, so this names the key with a single one.
  char path[] = R"($."a\\b")";
  const TStatement statement(client);
  SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 9, 0, path, 0, nullptr);
  for (const std::string& value : values) {
    statement.Execute("SELECT " + value + " FROM server_batch");
    EXPECT_EQ(statement.Rows(), TTextRows{{"7"}}) << value;
    // The statement has to give up its result before it can execute the update. The parameter
    // stays bound throughout.
    SQLCloseCursor(statement.Handle());
    statement.Execute("UPDATE server_batch SET v = v + " + value);
  }
  // Each expression adds 7 once: 14 for the two that MariaDB gets, 28 for MySQL's four.
  EXPECT_EQ(client.Ask("SELECT v FROM server_batch")[0][0], std::to_string(7 * values.size()));
}
