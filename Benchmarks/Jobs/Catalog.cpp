// What the catalog functions cost for one table on a server that has 4,000. The yardstick is the same call on a
// server that has 10.
#include <cstdlib>

#include "Sides.h"
#include "Support/Catalog.h"

namespace {

// How often one run repeats a call, unless a job passes its own number; "referring-keys" makes do
// with 2.
constexpr int kCalls = 200;

// A server of these jobs alone, so that no other job meets its tables. They stay from one run to the next.
class TCatalogServer {
 public:
  // The folder carries the number of tables, so the two servers keep their data apart. The
  // environment variable is the same for both, so it is overwritten and read back at once, and
  // what was read stays in Server.
  explicit TCatalogServer(int tables) : folder_("build/benchmark/catalog" + std::to_string(tables)) {
    if (!Control("start")) Fail("The server in " + folder_ + " does not start");
    setenv("CATALOG_SERVER", (folder_ + "/connection").c_str(), true);
    Server = ReadTestServer("CATALOG_SERVER");

    // Server has to be passed, as TLibrary would otherwise connect to TestServer().
    TLibrary library({}, Server);
    library.Run("CREATE TABLE IF NOT EXISTS parent (id INT PRIMARY KEY)");
    library.Run("CREATE PROCEDURE IF NOT EXISTS sell(a INT, OUT b INT) SET b = a");
    // Starts at 2 because parent is the first table. With 10 tables the others are orders,
    // order_items and t4 to t10. Only orders refers to parent, which therefore has to exist before
    // it.
    for (int i = 2; i <= tables; ++i) {
      const std::string name = i == 2 ? "orders" : i == 3 ? "order_items" : "t" + std::to_string(i);
      library.Run(("CREATE TABLE IF NOT EXISTS " + name + " (id INT PRIMARY KEY, name VARCHAR(40), p INT" +
                   (i == 2 ? ", FOREIGN KEY (p) REFERENCES parent (id))" : ")"))
                      .c_str());
    }
  }
  // The objects are statics of ServerWith, so this runs when the program exits, also by way of
  // Fail.
  ~TCatalogServer() { Control("stop"); }

  TTestServer Server;

 private:
  // True if the script ends with status 0. Its path and the folder are relative, so the program
  // has to run in the directory that holds Tests and build.
  bool Control(const std::string& command) const {
    return std::system(("Tests/Support/mariadb-server " + command + " " + folder_).c_str()) == 0;
  }

  std::string folder_;
};

// Each number of tables has a server of its own, which the first call starts and later calls
// share.
template <int kTables>
const TTestServer& ServerWith() {
  static const TCatalogServer server(kTables);
  return server.Server;
}

// Both sides run the same code through the driver and differ only in the server that they are
// given.
TJob Job(const char* name, const char* text, SQLRETURN (*call)(SQLHSTMT), int calls = kCalls) {
  const auto run = [=](const TTestServer& server) {
    TDriver driver(server.Keywords());
    for (int i = 0; i < calls; ++i) {
      driver.Check(call(driver.Statement));
      // Reads the first row by itself: a call that finds nothing would look cheap, so it ends the
      // program.
      if (driver.Check(SQLFetch(driver.Statement)) == SQL_NO_DATA) Fail(std::string(name) + " finds nothing");
      while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA) ++checksum;
      // A catalog function may not run on a statement whose cursor is still open.
      driver.Close();
    }
  };
  return {name, text, [=] { run(ServerWith<10>()); }, [=] { run(ServerWith<4000>()); },
          [] {
            // Starts both servers and creates their tables here, where it is not measured.
            ServerWith<10>();
            ServerWith<4000>();
          }};
}

// Gives a null catalog and a null schema, each with length 0, then the name. SQLPrimaryKeys(s,
// OBJECT("orders")) thus gets its seven arguments.
#define OBJECT(name) nullptr, 0, nullptr, 0, NAME(name)

const TJobs kJobs = {
    Job("tables", "SQLTables, 1 of 4,000 tables",
        [](SQLHSTMT s) { return SQLTables(s, OBJECT("orders"), nullptr, 0); }),
    Job("columns", "SQLColumns", [](SQLHSTMT s) { return SQLColumns(s, OBJECT("orders"), nullptr, 0); }),
    // A "_" stands for any character, so the server has to read all names in the database's folder.
    Job("columns-pattern", "SQLColumns, with a _ in the name",
        [](SQLHSTMT s) { return SQLColumns(s, OBJECT("order_items"), nullptr, 0); }),
    Job("columns-escaped", "SQLColumns, with the _ escaped",
        [](SQLHSTMT s) { return SQLColumns(s, OBJECT("order\\_items"), nullptr, 0); }),
    Job("special-columns", "SQLSpecialColumns",
        [](SQLHSTMT s) { return SQLSpecialColumns(s, SQL_BEST_ROWID, OBJECT("orders"), 0, SQL_NULLABLE); }),
    Job("primary-keys", "SQLPrimaryKeys", [](SQLHSTMT s) { return SQLPrimaryKeys(s, OBJECT("orders")); }),
    Job("foreign-keys", "SQLForeignKeys of a table",
        [](SQLHSTMT s) { return SQLForeignKeys(s, OBJECT(nullptr), OBJECT("orders")); }),
    Job(
        "referring-keys", "SQLForeignKeys that refer to it",
        [](SQLHSTMT s) { return SQLForeignKeys(s, OBJECT("parent"), OBJECT(nullptr)); }, 2),
    Job("statistics", "SQLStatistics",
        [](SQLHSTMT s) { return SQLStatistics(s, OBJECT("orders"), SQL_INDEX_ALL, SQL_QUICK); }),
    Job("table-privileges", "SQLTablePrivileges", [](SQLHSTMT s) { return SQLTablePrivileges(s, OBJECT("orders")); }),
    Job("column-privileges", "SQLColumnPrivileges",
        [](SQLHSTMT s) { return SQLColumnPrivileges(s, OBJECT("orders"), nullptr, 0); }),
    Job("procedures", "SQLProcedures", [](SQLHSTMT s) { return SQLProcedures(s, OBJECT("sell")); }),
    Job("procedure-columns", "SQLProcedureColumns",
        [](SQLHSTMT s) { return SQLProcedureColumns(s, OBJECT("sell"), nullptr, 0); }),
};

}  // namespace
