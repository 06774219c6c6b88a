/*
 * Checks how a connection string is merged with the settings stored for its data source, and which
 * errors a missing source or setup library raises. The suite writes its own odbc.ini once and
 * points the environment there before anything is read.
 */
#include "Handles/ODBC_DataSource.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "Support/Folder.h"

using namespace odbc;

namespace {

class DataSource : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // Static, so that the folder outlives this function and the tests can still read from it.
    static const TFolder folder;
    setenv("ODBCSYSINI", folder.Path().c_str(), 1);
    // Keeps the data sources of the user who runs the tests out of the results.
    setenv("ODBCINI", "/dev/null", 1);
    folder.Write("odbc.ini",
                 "[Sales]\nDriver = MySQL\nDescription = Umsätze\nServer = db1\n"
                 "UID = alice\nPWD = {a;b}}c}\nPort = 3307\nTrace = Yes\nDatabase =\n"
                 "[Bare]\nDriver = MySQL\n");
  }

  static std::string Read(std::string_view text) {
    std::string out;
    for (const auto& [name, value] : ReadConnectionString(text)) out += name + "=" + value + "|";
    return out;
  }
};

}  // namespace

TEST_F(DataSource, StoredKeywordsComeFirst) {
  // The last DSN wins. Stored values come first and given ones follow, so a keyword may appear
  // twice.
  EXPECT_EQ(Read("uid=bob;dsn=Bare;DSN=Sales;SAVEFILE=f;PWD={x}}y}"),
            "DSN=Sales|Description=Umsätze|Server=db1|UID=alice|PWD=a;b}c|Port=3307|uid=bob|PWD=x}y|");
  EXPECT_EQ(Read("DSN=Bare"), "DSN=Bare|");
  EXPECT_EQ(Read("FILEDSN=Bare;SAVEFILE=f;Port=1"), "FILEDSN=Bare|Port=1|");
  EXPECT_EQ(Read("FILEDSN=Sales;DSN=Bare"), "DSN=Bare|");
  EXPECT_EQ(Read("DRIVER={MySQL};SAVEFILE=f;DSN="), "DRIVER=MySQL|SAVEFILE=f|DSN=|");
}

TEST_F(DataSource, MustExist) {
  try {
    ReadDataSource("Nowhere");
    FAIL();
  } catch (const EODBCError& error) {
    EXPECT_EQ(error.State(), ssIM002);
  }
}

TEST_F(DataSource, PromptNeedsTheSetupLibrary) {
  try {
    ShowLoginPrompt(this, "");
    FAIL();
  } catch (const EODBCError& error) {
    // It is named after the library that holds our base layer, which is not the driver here.
    EXPECT_EQ(error.Message(), "libSharedKelvornSetup.so can't be loaded");
  }
}
