// What a connection and a statement cost by themselves.
#include "Sides.h"

namespace {

// One run opens this many connections, one after the other.
constexpr int kConnects = 500;
constexpr int kQueries = 20'000;

void ConnectLibrary() {
  // The object goes at the end of each round, so closing the connection is measured too.
  for (int i = 0; i < kConnects; ++i) TLibrary library;
}
void ConnectDriver() {
  for (int i = 0; i < kConnects; ++i) TDriver driver;
}

void QueryLibrary() {
  TLibrary library;
  for (int i = 0; i < kQueries; ++i) library.Run("SELECT 1");
}
void QueryDriver() {
  TDriver driver;
  for (int i = 0; i < kQueries; ++i) {
    driver.Execute("SELECT 1");
    // Reads to the end, as TLibrary::Run does on the other side.
    while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA) {
    }
    // The next Execute needs a statement without an open cursor.
    driver.Close();
  }
}

const TJobs kJobs = {
    {"connect", "500 connects", ConnectLibrary, ConnectDriver},
    {"query", "20,000 times SELECT 1", QueryLibrary, QueryDriver},
};

}  // namespace
