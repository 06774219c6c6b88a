/*
 * Checks how a connection string becomes the fields of a form and a string again, without a window
 * or a server. FormOf parses the string; the tests then read or set fields and compare what is
 * shown or given back. A field may show something other than the string holds, and setting it to
 * what it shows must leave its keyword as written.
 */
#include "Form.h"

#include <gtest/gtest.h>

using namespace rynx;
using namespace setup;

namespace {

TForm FormOf(std::string_view connectionString) {
  return TForm(ParseConnectionString(connectionString));
}

}  // namespace

TEST(Form, PutsEachKeywordOnItsPage) {
  const std::pair<TPropertyCode, TPage> cases[] = {
      {propServer, pgGeneral},
      {propCompress, pgAdvanced},
      {propStringTypes, pgAdvanced},
      {propUseSSL, pgSSL},
      {propSSLTrustServerCertificate, pgSSL},
      {propSSHClientKeyPassword, pgSSH},
      {propProxyPort, pgHTTP},
      {propHttpTrustServerCertificate, pgHTTP},
      {propDriver, pgNone},
  };
  for (const auto& [code, page] : cases) EXPECT_EQ(FieldOf(code).Page, page) << FieldOf(code).Names[0];
  EXPECT_EQ(FieldOf(propRegionalNumberSettings).Label, "Regional Number Settings");
}

TEST(Form, ShowsValuesAsTheDriverReadsThem) {
  // Of two names for one property the last wins, so b hides a. The port that is missing and the
  // one that is no number both show their defaults.
  const TForm form =
      FormOf("Host=a;Server=b;Compress=1;StringTypes=stmUnicode;SSH Port=x;PWD=" + ScramblePassword("s;"));
  EXPECT_EQ(form.Get(propServer), "b");
  EXPECT_EQ(form.Get(propCompress), "True");
  EXPECT_EQ(form.Get(propStringTypes), "Unicode");
  EXPECT_EQ(form.Get(propPassword), "s;");
  EXPECT_EQ(form.Get(propPort), "3306");
  EXPECT_EQ(form.Get(propSSHPort), "22");
}

TEST(Form, GivesBackWhatWasNotChangedAsItCame) {
  const std::string text = "DSN=shop;uid=me;Compress=1;Unheard Of=\"a;b\";Use SSL=yes";
  TForm form = FormOf(text);
  // Compress=1 shows as True, yet setting True must leave the 1. The unknown keyword has to
  // survive as well.
  for (const TField& field : Fields()) form.Set(field, form.Get(field));
  EXPECT_EQ(form.ConnectionString(), text);
}

TEST(Form, ReplacesAKeywordUnderAllItsNames) {
  TForm form = FormOf("Host=a;Port=1;Server=b;Database=shop");
  form.Set(FieldOf(propServer), "c");
  form.Set(FieldOf(propPort), "3306");
  form.Set(FieldOf(propDatabase), "");
  EXPECT_EQ(form.ConnectionString(), "Data Source=c;Port=3306");
  // A refused value throws and leaves the form unchanged, as the same string afterwards shows.
  EXPECT_THROW(form.Set(FieldOf(propODBCBehavior), "4"), EConnectionStringError);
  EXPECT_EQ(form.ConnectionString(), "Data Source=c;Port=3306");
}

TEST(Form, HoldsNoPasswordInClear) {
  TForm form = FormOf("SSH Password=given");
  // One may look like a scrambled one, or end in blanks.
  for (const std::string& typed : {ScramblePassword("x"), std::string(" typed ")}) {
    // What is typed is scrambled even when it looks scrambled already; taken as it stands,
    // ScramblePassword("x") would later be read as x.
    form.Set(FieldOf(propPassword), typed);
    EXPECT_EQ(form.ConnectionString(),
              "SSH Password=" + ScramblePassword("given") + ";PWD=" + ScramblePassword(typed));
  }
}

TEST(Form, BeginsWithWhatIsMissing) {
  EXPECT_EQ(FormOf("").FirstToFill().Code, propUsername);
  EXPECT_EQ(FormOf("UID=me").FirstToFill().Code, propPassword);
}
