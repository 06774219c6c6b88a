// Columns as text where the user's settings ask for other forms than the server's.
#include <gtest/gtest.h>

#include <cstring>

#include "Values/ODBC_ColumnReader.h"

using namespace rynx;

// Checks how TColumnReader turns the server's text into SQL_C_CHAR under the user's format
// settings. Each reader is built from a field description and the settings; Read then fills the
// buffer and sets the length, which leaves out the terminator. Decimal commas apply to numeric
// fields and not to a varchar that looks like a number. Times outside one day, such as 838:59:59
// or -01:00:00, have no half of the day and keep the server's form.
TEST(ColumnReader, ShowsNumbersAndDatesAsTheUserHasThem) {
  TFormatSettings formats;
  formats.DecimalSeparator = ",";
  formats.DateSeparator = "/";
  formats.ShortDateFormat = "dd/mm/yyyy";
  formats.LongTimeFormat = "hh:mm:ss am/pm";
  formats.HasInvariantDates = false;
  const struct {
    TDBType dbType;
    TDataType type;
    std::string_view sent, shown;
  } cases[] = {
      {dbDecimal, dtDecimal, "-12.50", "-12,50"},
      {dbDouble, dtFloat, "0.1", "0,1"},
      {dbInteger, dtInt32, "1234567", "1234567"},
      {dbVarchar, dtAStr, "1.5", "1.5"},
      {dbDate, dtODBCDate, "2024-12-31", "31/12/2024"},
      {dbTime, dtODBCTime, "13:05:09", "01:05:09 pm"},
      {dbTime, dtODBCTime, "838:59:59", "838:59:59"},
      {dbTime, dtODBCTime, "-01:00:00", "-01:00:00"},
      {dbTime, dtODBCTime, "13:05:09.125", "01:05:09.125 pm"},
      {dbDatetime, dtSQLTimeStamp, "2024-12-31 13:05:09", "31/12/2024 01:05:09 pm"},
  };
  for (const auto& c : cases) {
    TMySQLFieldDesc field;
    field.DBType = c.dbType;
    field.DataType = c.type;
    odbc::TColumnReader reader(field, SQL_C_CHAR, 0, 0, formats);
    char text[40];
    SQLLEN length;
    EXPECT_EQ(reader.Read({c.sent.data(), c.sent.size()}, text, sizeof text, length), csSuccess);
    EXPECT_EQ(std::string_view(text, length), c.shown);
  }
}

// "09:05:09" would be read as a time in the morning.
TEST(ColumnReader, CutsNoTimeBeforeItsHalfOfTheDay) {
  TFormatSettings formats;
  formats.LongTimeFormat = "hh:mm:ss ampm";
  formats.HasInvariantDates = false;
  for (const auto& [type, sent, shown] : {std::tuple(dtODBCTime, "21:05:09", "09:05:09 PM"),
                                          {dtSQLTimeStamp, "2024-12-31 21:05:09", "2024-12-31 09:05:09 PM"}}) {
    TMySQLFieldDesc field;
    field.DataType = type;
    odbc::TColumnReader reader(field, SQL_C_CHAR, 0, 0, formats);
    const auto size = static_cast<SQLLEN>(std::strlen(shown));
    char text[40];
    SQLLEN length;
    // A buffer of exactly the text's length has no room for the terminator: "09:05:09 PM" has 11
    // characters and needs 12 bytes. The value is refused whole, and one more byte is enough.
    EXPECT_EQ(reader.Read({sent, std::strlen(sent)}, text, size, length), csValueOverflow);
    EXPECT_EQ(reader.Read({sent, std::strlen(sent)}, text, size + 1, length), csSuccess);
    EXPECT_STREQ(text, shown);
  }
}

// A server that announces more must not have gigabytes of blanks made for each row.
TEST(ColumnReader, FillsUpNoLongerCharThanThereIs) {
  const TFormatSettings formats;
  // Blanks are added up to an announced length of 255. From 256 on, the two characters sent stay
  // as they are.
  for (const auto& [announced, filled] : {std::pair(255u, 255), {256u, 2}, {4'000'000'000u, 2}}) {
    TMySQLFieldDesc field;
    field.DBType = dbChar;
    field.DataType = dtAStr;
    field.Fixed = true;
    field.Length = announced;
    char text[300];
    SQLLEN length;
    odbc::TColumnReader(field, SQL_C_CHAR, 0, 0, formats).Read({"ab", 2}, text, sizeof text, length);
    EXPECT_EQ(length, filled) << announced;
  }
}
