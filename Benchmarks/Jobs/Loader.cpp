// The engine's loader, with the driver's parameter arrays as its yardstick: the same rows, in one transaction.
#include "Compare.h"
#include "Engine/MyLoader.h"
#include "Support/ServerSettings.h"

namespace {

// As many rows as the "arrays" job inserts: 200 * 1,000.
constexpr int kRows = 200'000;
constexpr int kDifferentRows = 1000;

// The texts are made before the loader gets its first row, so that the loop only hands them over.
void Load() {
  rynx::TMySQLSettings settings = ServerSettings();
  settings.Database = "test";
  rynx::TMySQLConnection connection;
  connection.Connect(settings);
  connection.ExecuteSQL("CREATE OR REPLACE TABLE inserted (number INT, name VARCHAR(50))");
  connection.ExecuteSQL("BEGIN");

  std::vector<rynx::Variant> names;
  for (int i = 0; i < kDifferentRows; ++i) names.emplace_back("customer number " + std::to_string(i));
  rynx::TMySQLLoader loader(connection);
  loader.TableName = "inserted";
  loader.CreateColumns();
  loader.Prepare();
  // Columns count from 0 but rows from 1. At i = 1000 row 1001 gets number 0 and the first name
  // again, as in the second array of the yardstick.
  for (int i = 0; i < kRows; ++i) {
    loader.PutColumnData(0, i + 1, i % kDifferentRows);
    loader.PutColumnData(1, i + 1, names[i % kDifferentRows]);
  }
  loader.DoLoad();
  loader.Finish();
  connection.ExecuteSQL("COMMIT");
}

// Looks the job up when it runs: while the statics are set up, "arrays" may not be registered yet.
const TJobs kJobs = {
    {"loader", "200,000 rows by the loader, beside arrays", [] { JobNamed("arrays").Driver(); }, Load}};

}  // namespace
