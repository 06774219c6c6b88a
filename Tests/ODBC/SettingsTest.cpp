// Connection strings become settings, and settings connection strings.
#include "Handles/ODBC_ConnectionString.h"

#include <gtest/gtest.h>

using namespace odbc;

namespace {

// Parses connection strings into settings and compares what WriteConnectionString makes of them.
// TRead sends a text through rynx::ParseConnectionString and ReadKeywords and keeps the settings
// beside the diagnostics, so a test can look at both. The written text leaves out settings that
// equal the defaults, so one comparison shows that a keyword arrived and that no other setting
// changed. A mistake either costs a diagnostic record or throws EODBCError out of the constructor,
// depending on the keyword.
struct TRead {
  TODBCSettings Settings;
  TDiagnostics Diagnostics;

  // Both members are default-constructed before the body runs, so a keyword that is missing from
  // the text leaves its setting at the default.
  explicit TRead(std::string_view text) { ReadKeywords(rynx::ParseConnectionString(text), Settings, Diagnostics); }
};

}  // namespace

// Every keyword under each of its names, with a value other than the default, and what is written back.
TEST(Settings, KeepEveryKeyword) {
  const struct {
    // The first name is the one used for writing; the others are read and come back under it.
    std::vector<std::string> names;
    std::string value;
    // Empty when the value comes back as it was given. Otherwise the normalised or quoted form,
    // such as True for 1.
    std::string written = {};
  } cases[] = {
      {{"DRIVER"}, "x"},
      {{"DSN"}, "x"},
      {{"FILEDSN"}, "x"},
      {{"SAVEFILE"}, "x"},
      {{"AllowNullStringsInMetadata"}, "False"},
      {{"EmptyStringsAsNullInMetadata"}, "0", "False"},
      {{"RegionalNumberSettings"}, "1", "True"},
      {{"RegionalDateTimeSettings"}, "true", "True"},
      {{"String Types", "StringTypes"}, "Unicode"},
      {{"String Types"}, "stmAnsi", "Ansi"},
      {{"ODBC Behavior", "ODBCBehavior", "ODBC Behaviour", "ODBCBehaviour"}, "2"},
      {{"Query Timeout", "QueryTimeout"}, "30"},
      {{"ReadOnly", "Read Only", "Read Only Connection"}, "True"},
      {{"User ID", "UserID", "UID", "User", "User Name", "UserName"}, "x"},
      {{"Connection Timeout", "ConnectionTimeout", "Connect Timeout", "ConnectTimeout"}, "5"},
      {{"Use Unicode", "UseUnicode"}, "True"},
      {{"Character Set", "CharacterSet", "Charset"}, "latin1"},
      {{"Data Source", "Host", "Server"}, "db1"},
      {{"Database"}, "a;b", "\"a;b\""},
      {{"Port"}, "3307"},
      {{"Compress"}, "True"},
      {{"Protocol"}, "mppipe", "mpPipe"},
      {{"IP Version", "IPVersion"}, "ivIPv6"},
      {{"Interactive"}, "True"},
      {{"Use SSL", "UseSSL"}, "True"},
      {{"SSL CA Cert", "SSL CACert"}, "ca.pem"},
      {{"SSL Cert"}, "cert.pem"},
      {{"SSL Key"}, "key.pem"},
      {{"Ignore Server Certificate Validity", "SSLIgnoreServerCertificateValidity"}, "False"},
      {{"Ignore Server Certificate Constraints", "SSLIgnoreServerCertificateConstraints"}, "False"},
      {{"Trust Server Certificate", "SSLTrustServerCertificate"}, "True"},
      {{"Ignore Server Certificate Insecurity", "SSLIgnoreServerCertificateInsecurity"}, "True"},
      {{"Use Http", "UseHttp"}, "True"},
      {{"Http Url"}, "http://h/t?a=b", "\"http://h/t?a=b\""},
      {{"Http User Name", "Http Username"}, "x"},
      {{"Http Trust Server Certificate", "HttpTrustServerCertificate"}, "True"},
      {{"Proxy Host Name", "Proxy Hostname"}, "x"},
      {{"Proxy Port"}, "8080"},
      {{"Proxy User Name", "Proxy Username"}, "x"},
      {{"Use SSH", "UseSSH"}, "True"},
      {{"SSH Host name", "SSH Hostname"}, "x"},
      {{"SSH Port"}, "2222"},
      {{"SSH User Name", "SSH Username"}, "x"},
      {{"SSH Client Key", "SSH ClientKey"}, "x"},
      {{"SSH Server Key", "SSH ServerKey"}, "x"},
      {{"SSH Storage Path", "SSH StoragePath", "SSHStoragePath"}, "x"},
      {{"Mapping TimeStamp as VarChar", "MappingTimeStampAsVarChar"}, "True"},
  };
  for (const auto& c : cases) {
    for (const auto& name : c.names) {
      // Upper case shows that names match in any case, and the braces let a value hold a
      // separator: DATABASE={a;b} is read as a;b and written as Database="a;b".
      const TRead read(kelvorn::ToUpper(name) + "={" + c.value + "}");
      EXPECT_EQ(read.Diagnostics.Count(), 0u) << name;
      // The whole text is compared, so a name that also touched a second setting would fail here.
      // USERID={x} has to give just User ID=x.
      EXPECT_EQ(WriteConnectionString(read.Settings), c.names[0] + "=" + (c.written.empty() ? c.value : c.written));
    }
  }
}

TEST(Settings, PasswordsAreWrittenScrambled) {
  const TRead read(
      "Password=one;Http Password=two;Proxy Password=three;SSH Password=four;SSH Client Key Password=five");
  // The scrambled text must still be readable for the driver itself, so it is parsed again below
  // and has to give the same five passwords.
  const std::string text = WriteConnectionString(read.Settings);
  for (const char* clear : {"one", "two", "three", "four", "five"})
    EXPECT_EQ(text.find(clear), std::string::npos) << text;
  EXPECT_TRUE(text.starts_with("PWD=")) << text;  // the driver manager saves all other keywords to files

  const TODBCSettings again = TRead(text).Settings;
  EXPECT_EQ(again.Password, "one");
  EXPECT_EQ(again.Http.Password, "two");
  EXPECT_EQ(again.Proxy.Password, "three");
  EXPECT_EQ(again.SSH.Password, "four");
  EXPECT_EQ(again.SSH.ClientKeyPassword, "five");
}

TEST(Settings, HoldTheDefaults) {
  // None of these pairs may leave a trace, neither in the written text nor as a diagnostic.
  const TRead read("Description=my data source;Port=;Protocol=Pipe;StringTypes=Latin");
  EXPECT_EQ(WriteConnectionString(read.Settings), "");
  EXPECT_EQ(read.Diagnostics.Count(), 0u);

  // The second argument takes the place of the built-in defaults: a ConnectionTimeout of 3 equals
  // the one given there, so nothing is written.
  TODBCSettings defaults;
  defaults.ConnectionTimeout = 3;
  EXPECT_EQ(WriteConnectionString(defaults, defaults), "");
}

TEST(Settings, LaterKeywordsWin) {
  // UID and User name the same setting, so the second pair overwrites the first.
  EXPECT_EQ(TRead("UID=alice;User=bob").Settings.Username, "bob");
}

TEST(Settings, ABadKeywordCostsOnlyItself) {
  const struct {
    // The message uses the main name of a keyword, not the one that was typed: ODBCBehavior=4 is
    // reported as ODBC Behavior=4. In the last case two unknown names, one of them with two spaces
    // inside, share a single record with an empty message.
    std::string bad, message;
  } cases[] = {
      {"Port=abc", "Invalid connection parameter or value:\r\n  Port=abc\r\n'abc' is not a valid integer value"},
      {"Port=99999999999",
       "Invalid connection parameter or value:\r\n  Port=99999999999\r\n'99999999999' is not a valid integer value"},
      {"Compress=yes",
       "Invalid connection parameter or value:\r\n  Compress=yes\r\n'yes' is not a valid boolean value"},
      {"ODBCBehavior=4", "Invalid connection parameter or value:\r\n  ODBC Behavior=4\r\nInvalid ODBC version"},
      {"=x", "Connection parameter name missing"},
      {"FOO=1;User  ID=x", ""},
  };
  for (const auto& c : cases) {
    // The bad part stands between two good pairs, to show that reading goes on after it and keeps
    // what came before.
    const TRead read("Server=db1;" + c.bad + ";Database=shop");
    EXPECT_EQ(WriteConnectionString(read.Settings), "Data Source=db1;Database=shop") << c.bad;
    // An assertion that stops the test, because the lines below need a first record. Records are
    // counted from 1.
    ASSERT_EQ(read.Diagnostics.Count(), 1u) << c.bad;
    EXPECT_EQ(read.Diagnostics.Get(1)->Code, ss01S00);
    EXPECT_EQ(read.Diagnostics.Get(1)->Msg, c.message);
  }
}

// To go on would mean to go on without encryption, or without the checks that were asked for.
TEST(Settings, ABadSecurityKeywordEndsTheConnect) {
  // The same mistakes cost only a warning elsewhere: Compress=yes and Port=abc are dropped, while
  // Use SSL=yes and SSH Port=x leave no settings to connect with.
  for (const char* bad : {"Use SSL=yes", "Use SSH=on", "UseHttp=yes", "SSH Port=x",
                          "Ignore Server Certificate Validity=no", "Protocol=SSL", "Protocol=mpTLS"})
    EXPECT_THROW(TRead{bad}, EODBCError) << bad;
}
