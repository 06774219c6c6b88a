// The values of a record set as variants: read, mapped on demand, encrypted, and written back.
#include <gtest/gtest.h>

#include "Data/Encryption.h"
#include "Data/FieldValue.h"
#include "RecordSet.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

// A null and a text that reads NULL look the same here, so tests that must tell them apart check
// IsNull() instead.
std::string Shown(const Variant& value) {
  return value.IsNull() ? "NULL" : AsTypedValue(value).second;
}

// Tests work on a table t with the field under test at index 1, after the id at index 0. Records
// are counted from 1, so the default item is the first row.
struct RecordValues : TRecordSetTest {
  RecordValues() : TRecordSetTest("record_values") {}

  // Of a table with one row.
  void OpenOne(const std::string& type, const std::string& literal) {
    // The literal goes into the statement as SQL, so strings bring their own quotes and NULL or a
    // charset introducer works too. Replacing the table lets a test call this in a loop.
    Sql("CREATE OR REPLACE TABLE t (id INT PRIMARY KEY, c " + type + "); INSERT INTO t VALUES (1, " + literal + ")");
    Open();
  }
  // Fetches the first row as well, so errors from decoding that row surface here and not at the
  // first Value().
  void Open(const std::string& sql = "SELECT * FROM t") {
    records.OpenQuery(sql, context);
    records.GetNextRecord();
  }
  Variant Value(TItem item = 1) { return records.GetFieldAsVariant(item, 1); }
  // The empty variant leaves id unset, which is not the same as TNull(), so just c is written. A
  // result of -1 means that PostRecord gave no count of rows.
  int64_t Update(const Variant& value, TItem item = 1) {
    return records.PostRecord(_stUpdate, item, std::vector<Variant>{{}, value}).value_or(-1);
  }
  void Insert(int id, const Variant& value) {
    TItem item = 0;
    records.PostRecord(_stInsert, item, std::vector<Variant>{id, value});
  }
  // Takes the rule by value so that the field name can be filled in on a copy. The map is
  // replaced, not extended, so rules from an earlier call do not linger; callers open the table
  // afterwards.
  void Map(TMapRule rule) {
    rule.FieldName = "c";
    records.DataTypeMap = {};
    records.DataTypeMap.AddRule(rule);
  }
};

TEST_F(RecordValues, ComeInTheTypesOfTheirFields) {
  // The type held may differ from the column's. BIT(10) holds 513, or 0x0201, which would come out
  // as 258 if its two bytes were swapped. CHAR(5) is padded to five characters, not bytes: 'äb'
  // gets three spaces. A negative TIME falls back to text, while a positive one is held as
  // dtODBCTime.
  const struct {
    std::string Type, Literal;
    TDataType Held;  // by the variant
    std::string Text;
  } cases[] = {
      {"TINYINT(1)", "2", dtBool, "1"},
      {"BIT(10)", "513", dtUInt64, "513"},
      {"INT(6) ZEROFILL", "12", dtInt64, "12"},
      {"DECIMAL(30,2)", "1234567890123456789012.25", dtFMTBCD, "1234567890123456789012.25"},
      {"DOUBLE", "1.5e-3", dtFloat, "0.0015"},
      {"CHAR(5) CHARSET utf8mb4", "'äb'", dtAStr, "äb   "},
      {"VARCHAR(5)", "''", dtAStr, ""},
      {"ENUM('a', 'long')", "'a'", dtAStr, "a"},
      {"VARBINARY(5)", "'ab'", dtAStr, "ab"},
      {"BLOB", "''", dtBlob, ""},
      {"DATETIME", "0", dtSQLTimeStamp, "0000-00-00 00:00:00"},
      {"TIME", "'838:59:59'", dtODBCTime, "838:59:59"},
      {"TIME", "'-1:00:00'", dtAStr, "-01:00:00"},
  };
  for (const auto& c : cases) {
    OpenOne(c.Type, c.Literal);
    EXPECT_EQ(AsTypedValue(Value()), std::pair(c.Held, c.Text)) << c.Type;
  }
  // Set after the loop, because the CHAR case there expects its padding.
  records.Options.Reading.TrimFixedChar = true;
  OpenOne("CHAR(5)", "'ab'");
  EXPECT_EQ(Shown(Value()), "ab");
  // The table has one row, so item 2 lies just past the end.
  EXPECT_EQ(MessageOf([&] { Value(2); }), "Invalid record number");
  records.Close();
  EXPECT_EQ(MessageOf([&] { Value(); }), "Operation is not allowed when the recordset is closed");
}

TEST_F(RecordValues, CountTimesInDaysWhereARuleAsksForThat) {
  rules.AddRule({dbTime, dtDateTime});
  OpenOne("TIME(3)", "'-36:00:00.5'");
  // Minus 36 hours are -1.5 days, and the half second adds 0.5 / 86400 of a day in the same
  // negative direction.
  EXPECT_DOUBLE_EQ(Value().Get<TDateTime>()->Days, -1.5 - 0.5 / 86400);
  // The way back: 2.25 days are 54 hours, which a TIME can hold although it is more than a day.
  EXPECT_EQ(Update(TDateTime{2.25}), 1);
  EXPECT_EQ(Sql("SELECT c FROM t"), "54:00:00.000");
  // With this flag a zero time, otherwise a valid midnight, reads as null once it is held as days.
  context.NullForZeroDelphiDate = true;
  OpenOne("TIME", "0");
  EXPECT_TRUE(Value().IsNull());
}

// Needs no server: the bytes that a server would send are handed straight to ReadFieldValue.
TEST(FieldValue, OfDatesThatDoNotExist) {
  TMySQLFieldDesc field;
  field.Name = "c";
  field.Length = 19;
  // Sets the column and target type anew for each call, but the field's name and its length of 19
  // stay as they are, whatever the length of the text sent.
  const auto read = [&](TDBType column, TDataType type, std::string_view sent, const TReadOptions& options = {}) {
    field.DBType = column;
    field.DataType = type;
    return Shown(ReadFieldValue(field, {sent.data(), sent.size()}, options));
  };
  EXPECT_EQ(read(dbDatetime, dtDateTime, "2024-02-29 07:08:09"), "2024-02-29 07:08:09");
  EXPECT_EQ(read(dbDatetime, dtDateTime, "0000-00-00 00:00:00"), "NULL");
  EXPECT_EQ(read(dbDate, dtDate, "2023-02-29", {.NullForZeroDate = false}).substr(0, 10), "0100-01-01");
  // The text has 7 characters, but the message quotes the declared length of the field.
  EXPECT_EQ(MessageOf([&] { read(dbTimestamp, dtSQLTimeStamp, "2024-02"); }),
            "Invalid FIELD_TYPE_TIMESTAMP Field.Length (19)");
  EXPECT_EQ(MessageOf([&] { read(dbTime, dtODBCTime, "10000:00:00"); }), "Wrong time format at field c");
}

TEST_F(RecordValues, AreCompressedWhereTheModeSays) {
  const std::string value(1000, 'x');
  for (const TCompressBlobMode mode : {cbClient, cbServer, cbClientServer}) {
    records.SetProp(propCompressBlob, static_cast<int>(mode));
    OpenOne("BLOB", "NULL");
    Update(value);
    // A thousand equal characters shrink to well under 100 bytes, so the stored length tells
    // whether the server got compressed data. With cbClient it gets the plain 1000 bytes.
    EXPECT_EQ(Sql("SELECT LENGTH(c) < 100 FROM t"), mode == cbClient ? "0" : "1");
    Open();
    // The cast is unchecked and relies on the blob being a TCompressedBlob in all three modes,
    // even in cbServer, where its content is held uncompressed.
    const auto blob = std::static_pointer_cast<TCompressedBlob>(*Value().Get<std::shared_ptr<TBlob>>());
    EXPECT_EQ(blob->Compressed(), mode != cbServer);
    EXPECT_EQ(blob->AsString(), value);
  }
}

TEST_F(RecordValues, InsertANullOnlyIfAllSetFieldsCount) {
  OpenOne("INT DEFAULT 7", "1");
  // Without the property, an explicit null counts as not set and the column default 7 is stored.
  Insert(2, TNull());
  records.SetProp(propInsertAllSetFields, true);
  Insert(3, TNull());
  // An unset variant still takes the default when the property is on; TNull() in row 3 is then
  // stored as NULL.
  Insert(4, {});
  EXPECT_EQ(Sql("SELECT c FROM t"), "1 7 NULL 7");
}

TEST_F(RecordValues, AreMappedBothWays) {
  const struct {
    std::string Type, Literal;
    TMapRule Rule;
    TDataType Held;
    std::string Text;
    Variant Written;
    std::string Stored;
  } cases[] = {
      {"INT", "42", {.DataType = dtWStr}, dtAStr, "42", "-7"s, "-7"},
      {"SMALLINT", "3", {.DataType = dtBool}, dtBool, "1", false, "0"},
      {"MEDIUMINT UNSIGNED", "16777215", {.DataType = dtFloat}, dtFloat, "16777215", 5.0, "5"},
      {"CHAR(9)", "'12'", {.DataType = dtInt64}, dtInt64, "12", 99, "99"},
      {"VARCHAR(9) CHARSET utf8mb4", "'äöü'", {.DataType = dtAStr, .FieldLength = 3}, dtAStr, "äöü", "ß"s, "ß"},
      {"VARCHAR(30)",
       "'12345678901234567890.25'",
       {.DataType = dtFMTBCD},
       dtFMTBCD,
       "12345678901234567890.25",
       "98765432109876543210.75"s,
       "98765432109876543210.75"},
      {"DECIMAL(20,0)",
       "18446744073709551615",
       {.DataType = dtUInt64},
       dtUInt64,
       "18446744073709551615",
       UINT64_MAX - 1,
       "18446744073709551614"},
      {"DATE",
       "'2024-02-29'",
       {.DataType = dtAStr, .Format = "DD.MM.YYYY"},
       dtAStr,
       "29.02.2024",
       "2001-02-03"s,
       "2001-02-03"},
      {"TIME", "'10:20:30'", {.DataType = dtAStr}, dtAStr, "10:20:30", "01:02:03"s, "01:02:03"},
      {"DATETIME",
       "'1900-01-01 12:00'",
       {.DataType = dtDateTime},
       dtDateTime,
       "1900-01-01 12:00:00",
       TDateTime{3.25},
       "1900-01-02 06:00:00"},
      {"TEXT", "'15'", {.DataType = dtInt32}, dtInt64, "15", 16, "16"},
      {"INT", "300", {.DataType = dtInt8, .IgnoreErrors = true}, dtInt64, "127", TNull(), "NULL"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Type);
    Map(c.Rule);
    OpenOne(c.Type, c.Literal);
    // Stops the test if no mapping was made, since the checks below would then not be about
    // mapping.
    ASSERT_TRUE(records.GetMapping(1));
    EXPECT_EQ(AsTypedValue(Value()), std::pair(c.Held, c.Text));
    EXPECT_EQ(Update(c.Written), 1);
    EXPECT_EQ(Sql("SELECT c FROM t"), c.Stored);
  }
}

TEST_F(RecordValues, KeepTheFractionsThatTheirColumnsHave) {
  OpenOne("DATETIME(3)", "NULL");
  // The fraction is in billionths of a second, so 999'000'000 is .999 and fits DATETIME(3)
  // exactly.
  EXPECT_EQ(Update(TSQLTimeStamp{2024, 2, 29, 7, 5, 9, 999'000'000}), 1);
  EXPECT_EQ(Sql("SELECT c FROM t"), "2024-02-29 07:05:09.999");
}

TEST_F(RecordValues, KeepTheirCharactersWhenATextIsHeldAsBytes) {
  rules.AddRule({dbVarchar, dtVarBytes});
  OpenOne("VARCHAR(9) CHARSET latin1", "_utf8mb4'ä'");
  EXPECT_EQ(Update(Value()), 1);
  // E4 is ä as a single latin1 byte. C3A4 would mean that UTF-8 bytes had been stored as two
  // latin1 characters.
  EXPECT_EQ(Sql("SELECT HEX(c) FROM t"), "E4");
}

TEST_F(RecordValues, ThatAMappingWouldDamageAreErrors) {
  Map({.DataType = dtAStr, .FieldLength = 2});
  OpenOne("VARCHAR(9)", "'abc'");
  EXPECT_EQ(MessageOf([&] { Value(); }), "Field: c\r\nString value is too long: abc");
  // Passing false skips the mapping, so the value stays readable where the mapped one raises an
  // error.
  EXPECT_EQ(Shown(records.GetFieldAsVariant(1, 1, false)), "abc");
  Map({.DataType = dtAStr});
  OpenOne("SMALLINT", "1");
  EXPECT_EQ(records.GetMapping(1)->GetMapLength(), 20);
  // 70000 is above 32767, the largest SMALLINT. The error must come before the row changes, which
  // the next check confirms.
  EXPECT_THROW(Update("70000"s), EDataMappingError);
  EXPECT_EQ(Sql("SELECT c FROM t"), "1");
  OpenOne("DATE", "0");
  EXPECT_THROW(Value(), EDataMappingError);
}

TEST_F(RecordValues, OfZeroDatesAreNullInTypesThatCountDays) {
  Map({.DataType = dtDateTime});
  OpenOne("DATETIME", "0");
  EXPECT_TRUE(Value().IsNull());
  records.SetProp(propNullForZeroDate, false);
  // The record set was not reopened: the mapping runs when the value is read, so the changed
  // property applies at once.
  EXPECT_EQ(Shown(Value()).substr(0, 10), "0100-01-01");
}

TEST_F(RecordValues, AreNotMappedWithoutNeed) {
  Map({.DataType = dtAStr, .FieldLength = 9});
  OpenOne("VARCHAR(9)", "'1'");
  // A text of length 9 mapped to a text of length 9 would change nothing, so no mapping is
  // created.
  EXPECT_FALSE(records.GetMapping(1));
  // This rule goes by column type, not by name, and therefore reaches id, field 0. Disabling the
  // record set's own map below switches it off as well.
  rules.AddRule({dbInteger, dtAStr});
  Open();
  EXPECT_TRUE(records.GetMapping(0));
  records.DataTypeMap.Enabled = false;
  Open();
  EXPECT_FALSE(records.GetMapping(0));
}

struct EncryptedValues : RecordValues {
  EncryptedValues() {
    encryptor.SetPassword("first");
    records.SetEncryptor(&encryptor);
    // Names are separated by semicolons, may stand in backquotes and match regardless of case, so
    // `C` covers the column c. A name that t does not have does no harm.
    records.SetProp(propEncryptedFields, "other; `C`"s);
    records.SetProp(propBinaryAsString, false);
  }
  TZnEncryptor encryptor;
};

TEST_F(EncryptedValues, NeverReachTheServerInTheClear) {
  for (const char* type : {"VARCHAR(300)", "TEXT", "VARBINARY(200)", "BLOB"})
    for (const bool useUnicode : {false, true}) {
      SCOPED_TRACE(type);
      context.UseUnicode = useUnicode;
      OpenOne(type, "'old'");
      // The row was written by plain SQL. Unencrypted values in an encrypted field are read as
      // they are and reported as such.
      EXPECT_FALSE(records.GetEncrypted(1, 1));
      Insert(2, "säcret 2"s);
      Insert(3, TNull());
      Update("säcret 1"s);
      // Posting updates the flag in the open record set, without a new query.
      EXPECT_TRUE(records.GetEncrypted(1, 1));
      EXPECT_EQ(Shown(Value()), "säcret 1");
      // The plain text takes about 9 bytes, so a length above 50 shows that something else was
      // stored. The pattern leaves out the ä to work in any charset. A null is not encrypted and
      // makes the whole condition NULL.
      EXPECT_EQ(Sql("SELECT LENGTH(c) > 50 AND c NOT LIKE '%cret%' FROM t"), "1 1 NULL");
      // Reopening makes the values come from the server instead of the record just posted.
      Open();
      EXPECT_EQ(Shown(Value(1)) + Shown(Value(2)) + Shown(Value(3)), "säcret 1säcret 2NULL");
    }
}

TEST_F(EncryptedValues, KeepTheBytesOfAColumnThatIsReadAsText) {
  records.SetProp(propBinaryAsString, true);
  context.UseUnicode = true;
  OpenOne("VARBINARY(200)", "NULL");
  // These three bytes are not valid UTF-8 and include a zero byte, so a conversion to text or a
  // cut at the zero would show. The s suffix keeps the full length.
  Update("\xFF\0\x80"s);
  Open();
  EXPECT_EQ(Shown(Value()), "\xFF\0\x80"s);
}

TEST_F(EncryptedValues, AreDecryptedInEveryMode) {
  OpenOne("VARCHAR(300)", "'plain'");
  Insert(2, "secret"s);
  records.SetProp(propUniDirectional, true);
  Open();
  // Open() has already fetched the first row, so just the second is left.
  EXPECT_EQ(Rest(1), "secret ");
  for (const char* prefetched : {"", "c"}) {
    records.SetProp(propPrefetchedFields, std::string(prefetched));
    records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context);
    // Record 2 is asked for before record 1 has been read. That must not move the position, as
    // Rest still starts with the first row below.
    EXPECT_EQ(records.GetField(2, 1).Text(), "secret");
    EXPECT_TRUE(records.GetEncrypted(2, 1));
    EXPECT_EQ(Rest(1), "plain secret ");
  }
}

// Where the rows of a view pass a temporary table, the server reports an alias as the name of the column.
TEST_F(EncryptedValues, StaySoUnderASecondName) {
  Sql("CREATE TABLE t (id INT PRIMARY KEY, note VARCHAR(300)); "
      "CREATE OR REPLACE VIEW plain AS SELECT * FROM t; CREATE OR REPLACE VIEW renamed AS SELECT id, note AS c FROM "
      "t");
  // In the first three queries field 1 is note, which is not in the list of encrypted names, but
  // the same column also appears as c. It must be encrypted under both names, or a write through
  // note would store plain text. In the last two, c is the view's column behind the alias shown.
  for (const char* query : {
           "SELECT id, note, note AS c FROM t",
           "SELECT a.id, a.note, b.note AS c FROM t a JOIN t b ON a.id = b.id",
           "SELECT SQL_BUFFER_RESULT id, note, NOTE AS c FROM plain",
           "SELECT id, c AS shown FROM renamed",
           "SELECT SQL_BUFFER_RESULT id, c AS shown FROM renamed",
       }) {
    SCOPED_TRACE(query);
    // Empties the table so that id 2 can be inserted again for the next query.
    Sql("DELETE FROM t; INSERT INTO t VALUES (1, 'old')");
    Open(query);
    Insert(2, "secret"s);
    EXPECT_EQ(Sql("SELECT LENGTH(note) > 50 FROM t WHERE id = 2"), "1");
    // Sorts id 2 to the front, so the default item is the encrypted row and not 'old'.
    Open(query + " ORDER BY 1 DESC"s);
    EXPECT_EQ(Shown(Value()), "secret");
  }
}

TEST_F(EncryptedValues, FindNoRows) {
  Sql("CREATE TABLE t (id INT, c VARCHAR(300) NOT NULL UNIQUE)");
  // The encrypted field is itself the key, and id is not unique here. The update of item 2 must
  // still hit exactly one row and leave "one" alone.
  records.SetProp(propKeyFields, "c"s);
  Open();
  Insert(1, "one"s);
  Insert(2, "two"s);
  EXPECT_EQ(Update("three"s, 2), 1);
  Open("SELECT * FROM t ORDER BY id");
  EXPECT_EQ(Shown(Value(1)) + Shown(Value(2)), "onethree");
}

TEST_F(EncryptedValues, ThatCannotBeReadAreErrorsOrNull) {
  // The type is checked on opening, before any value is written.
  EXPECT_EQ(MessageOf([&] { OpenOne("INT", "1"); }), "Data type can't be encrypted: Integer");
  OpenOne("BLOB", "NULL");
  Update("secret"s);
  // Overwrites the last four bytes and keeps the length, so the damage is noticed by the hash and
  // not by a missing part.
  Sql("UPDATE t SET c = CONCAT(LEFT(c, LENGTH(c) - 4), 'oops')");
  // The exception comes while the row is fetched; no Value() call is needed.
  EXPECT_THROW(Open(), EInvalidHash);
  // With ihSkipData the same damaged row opens without an error and its value becomes null.
  encryptor.InvalidHashAction = ihSkipData;
  Open();
  EXPECT_TRUE(Value().IsNull());
}

}  // namespace
