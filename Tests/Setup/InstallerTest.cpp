// The setup library where there is no display.
#include "Base/Module.h"
#include "Setup/Installation.h"
#include "TestConnection.h"

namespace {

// A program that loads our libraries needs their sanitizer, which this one has too.
std::string WithSanitizer(const std::string& program) {
  // The shell that runs this is a child of the test, so $PPID names the test's process, whose map
  // lists the sanitizer's library with its path. Without a sanitizer grep finds nothing, and only
  // libstdc++ is preloaded.
  return "ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD=\"$(grep -om1 '/.*/lib[at]san.*' /proc/$PPID/maps) "
         "libstdc++.so.6\" " +
         program;
}

}  // namespace

TEST_F(Installation, MakesADataSourceThatWorksInIsql) {
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=shop;" + TestServer().Keywords()), 0u);
  EXPECT_EQ(File().find(TestServer().Password), std::string::npos);
  // grep gives the pipeline its exit status: 0 only when a line of the output is exactly 42.
  EXPECT_EQ(system(("echo 'SELECT 6 * 7' | " + WithSanitizer("isql -b -d, shop") + " | grep -qx 42").c_str()), 0);
}

TEST_F(Installation, MakesADataSourceThatAWideApplicationConnectsTo) {
  // Where a keyword comes twice the last one counts, so the data source holds a wrong user and
  // password, and the connect succeeds only if those passed to SQLConnectW take precedence.
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=wideapp;" + TestServer().Keywords() + "UID=nobody;PWD=wrong"), 0u);
  SQLHANDLE environment, connection;
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  // Widens byte by byte, which is right for ASCII only.
  const auto wide = [](std::string_view text) { return std::vector<SQLWCHAR>(text.begin(), text.end()); };
  auto name = wide("wideapp"), user = wide(TestServer().User), password = wide(TestServer().Password);
  // The vectors have no terminator, so their sizes are passed as lengths.
  EXPECT_EQ(
      SQLConnectW(connection, name.data(), name.size(), user.data(), user.size(), password.data(), password.size()),
      SQL_SUCCESS);
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

TEST_F(Installation, SavesAConnectionInAFileWithoutItsPassword) {
  const std::string path = PathOf("saved.dsn"), password = ";PWD=" + TestServer().Password;
  ASSERT_EQ(Connect(WithoutPassword() + password + ";SAVEFILE=" + path, SQL_DRIVER_NOPROMPT).Code, SQL_SUCCESS);
  EXPECT_EQ(File("saved.dsn").find(TestServer().Password), std::string::npos);
  // The file holds what a connect needs except the password: alone it is refused, and with the
  // password added it connects.
  EXPECT_EQ(Connect("FILEDSN=" + path, SQL_DRIVER_NOPROMPT).State, "08001");
  EXPECT_EQ(Connect("FILEDSN=" + path + password, SQL_DRIVER_NOPROMPT).Code, SQL_SUCCESS);
}

TEST_F(Installation, TestsAConnectionWithoutWhatIsMeantForTheDriverManager) {
  const auto test = [](const std::string& more) {
    const std::string keywords = "Driver=Quelta MySQL;" + TestServer().Keywords() + ';' + more;
    return setup::TestConnection(setup::TForm(rynx::ParseConnectionString(keywords))).Message;
  };
  // These three are for the driver manager and must not make the test fail, while the misspelt
  // keyword below must still be reported.
  EXPECT_EQ(test("DSN=unsaved;Trace=No;driver64=/usr/lib/other.so"), "The connection works.");
  EXPECT_NE(test("Datbase=shop").find("Invalid connection string attribute"), std::string::npos);
}

TEST_F(Installation, ChangesOnlyWhatIsNamed) {
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=changed;Host=a;Port=1;Trace=Yes;Database=\"{x}\";Description=é;UID=me"), 0u);
  ASSERT_EQ(Configure(ODBC_CONFIG_DSN, "DSN=changed;Server=b;Port=;PWD=\"s;\""), 0u);
  // Host and Server name the same property, so b replaces a and moves to the end; the empty Port
  // removes the keyword. What was not named keeps its value and order.
  EXPECT_EQ(Stored("changed"), "Driver=Quelta MySQL|Trace=Yes|Database={x}|Description=é|UID=me|Server=b|PWD=s;|");
  ASSERT_EQ(Configure(ODBC_REMOVE_DSN, "DSN=changed"), 0u);
  EXPECT_EQ(File().find("changed"), std::string::npos);
}

TEST_F(Installation, MakesTheUsersFileForTheUserAlone) {
  // The fixture has made this file already. It has to go, so that the setup library creates it and
  // its permissions can be checked.
  std::filesystem::remove(PathOf("user.ini"));
  ASSERT_EQ(Configure(ODBC_ADD_SYS_DSN, "DSN=system;PWD=secret"), 0u);
  EXPECT_FALSE(std::filesystem::exists(PathOf("user.ini")));
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=private;PWD=secret"), 0u);
  EXPECT_EQ(Stored("private"), "Driver=Quelta MySQL|PWD=secret|");
  const auto ownersOnly = std::filesystem::perms::owner_read | std::filesystem::perms::owner_write;
  EXPECT_EQ(std::filesystem::status(PathOf("user.ini")).permissions(), ownersOnly);
}

TEST_F(Installation, KeepsSystemDataSourcesApart) {
  ASSERT_EQ(Configure(ODBC_ADD_SYS_DSN, "DSN=system;UID=me"), 0u);
  ASSERT_EQ(Configure(ODBC_CONFIG_SYS_DSN, "DSN=system;Port=1"), 0u);
  EXPECT_EQ(Stored("system"), "Driver=Quelta MySQL|UID=me|Port=1|");
  EXPECT_NE(File("odbc.ini").find("[system]"), std::string::npos);
  EXPECT_EQ(File(), "");
}

// Called directly: unixODBC prefers the 8-bit function, also for its own wide one.
TEST_F(Installation, TakesWideAttributes) {
  const auto find = [](const char* library) {
    char path[1000] = "";
    SQLGetPrivateProfileString(kDriver, library, "", path, sizeof path, "odbcinst.ini");
    return kelvorn::TSharedLibrary(path).Find<decltype(ConfigDSNW)>("ConfigDSNW");
  };
  const auto configure = find("Setup"), ofDriver = find("Driver");
  ASSERT_TRUE(configure && ofDriver);
  // The driver's library has the function too, but there it refuses.
  EXPECT_FALSE(ofDriver(nullptr, ODBC_ADD_DSN, nullptr, nullptr));
  const auto wide = [](const char16_t* text) { return reinterpret_cast<LPCWSTR>(text); };
  // The list ends with an empty string, that is with two zeros: one is written here and the
  // literal adds the other.
  ASSERT_TRUE(configure(nullptr, ODBC_ADD_DSN, wide(u"Quelta MySQL"), wide(u"DSN=wide\0UID=日本\0")));
  EXPECT_EQ(Stored("wide"), "Driver=Quelta MySQL|UID=日本|");
}

TEST_F(Installation, LeavesTheFileAsItWasWhenItRefuses) {
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=kept;Server=a"), 0u);
  const std::string before = File();
  // Each case for kept also names the valid Server=b, so a file written before the check would
  // differ. A line break in a value would begin a line of its own in the file, here a second
  // Driver.
  const struct {
    uint16_t request;
    std::string attributes;
    uint32_t error;
    void* window = nullptr;
  } cases[] = {
      {ODBC_ADD_DSN, "Server=a", ODBC_ERROR_INVALID_NAME},
      {ODBC_ADD_DSN, "DSN=a[b]", ODBC_ERROR_INVALID_NAME},
      {ODBC_ADD_DSN, "DSN=a\nb", ODBC_ERROR_INVALID_NAME},
      {ODBC_ADD_DSN, "DSN=kept;Server=b;Database=x\nDriver=/tmp/evil.so", ODBC_ERROR_INVALID_KEYWORD_VALUE},
      {ODBC_CONFIG_DSN, "DSN=kept;Server=b;[other]=x", ODBC_ERROR_INVALID_KEYWORD_VALUE},
      {ODBC_CONFIG_DSN, "DSN=kept;Server=b;Description=" + std::string(1000, 'x'), ODBC_ERROR_INVALID_KEYWORD_VALUE},
      {ODBC_CONFIG_DSN, "DSN=kept;Server=b;Port=many", ODBC_ERROR_INVALID_KEYWORD_VALUE},
      {ODBC_CONFIG_DSN, "DSN=missing;Server=b", ODBC_ERROR_INVALID_DSN},
      {ODBC_REMOVE_DSN, "DSN=missing", ODBC_ERROR_INVALID_DSN},
      {ODBC_CONFIG_DSN, "DSN=kept;Server=b", ODBC_ERROR_INVALID_HWND, Window()},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Configure(c.request, c.attributes, c.window), c.error) << c.attributes;
    EXPECT_EQ(File(), before) << c.attributes;
  }
}

TEST_F(Installation, LetsNobodyWaitForAPrompt) {
  // The first value names no display, the second one that is not expected to answer. A forced
  // prompt then fails with IM008, while the other two modes go on and connect with what they have.
  for (const char* display : {"", ":54321"}) {
    setenv("DISPLAY", display, 1);
    EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_PROMPT).State, "IM008");
    // The server refuses.
    EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_COMPLETE).State, "08001");
    EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_COMPLETE_REQUIRED).State, "08001");
  }
}
