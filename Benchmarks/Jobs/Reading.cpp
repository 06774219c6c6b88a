// Results that are read once, from the first row to the last.
#include <algorithm>
#include <bit>
#include <charconv>

#include "Million.h"

namespace {

// The values of a row, as a program would hold them.
struct TRow {
  // Bound or passed by address as SQL_C_SLONG and MYSQL_TYPE_LONG, so it has to stay 32 bits wide.
  SQLINTEGER I;
  SQLBIGINT Big;
  double D;
  double Dec;
  // The column is a VARCHAR(30), and a zero ends the text.
  char Name[31];
  SQL_TIMESTAMP_STRUCT Moment;
};

// Every column, so that no side can leave one out. A moment may have the type of either side.
template <class TMoment>
void AddRow(SQLINTEGER i, SQLBIGINT big, double d, double dec, const char* name, size_t length,
            const TMoment& moment) {
  // Takes the doubles by their bits, so that no digit is lost, and lets the unsigned sum wrap
  // around. The last character is read at length - 1, so a name may not be empty; those of the
  // table begin with "customer number".
  checksum += static_cast<uint64_t>(i) + static_cast<uint64_t>(big) + std::bit_cast<uint64_t>(d) +
              std::bit_cast<uint64_t>(dec) + length + static_cast<uint8_t>(name[length - 1]) +
              static_cast<uint64_t>(moment.year) + moment.month + moment.day + moment.hour + moment.minute +
              moment.second;
}

// Works by length and without a locale. Where the text is no number, the value stays zero.
template <class T>
T Parse(const char* text, unsigned long length) {
  T value = {};
  std::from_chars(text, text + length, value);
  return value;
}

// "2024-01-31 12:30:59"
SQL_TIMESTAMP_STRUCT ParseMoment(const char* text) {
  // Two digits at a fixed place: in the text above, digits(5) is 0 * 10 + 1 = 1, and the year is
  // 20 * 100 + 24 = 2024. There is no check, so the text must have exactly this form.
  const auto digits = [text](int at) {
    return static_cast<SQLUSMALLINT>((text[at] - '0') * 10 + text[at + 1] - '0');
  };
  const auto year = static_cast<SQLSMALLINT>(digits(0) * 100 + digits(2));
  return {year, digits(5), digits(8), digits(11), digits(14), digits(17), 0};
}

// Texts from the server, as the driver gets them, into the same types; in the fastest way that the language has.
void RowsLibrary() {
  TLibrary library;
  library.Check(mysql_real_query(library.Connection(), kMillionRows, sizeof kMillionRows - 1));
  // Takes the rows from the connection as they come instead of storing them all first, so the
  // connection is busy until the last one is read.
  MYSQL_RES* result = mysql_use_result(library.Connection());
  TRow row;
  while (const MYSQL_ROW values = mysql_fetch_row(result)) {
    // These belong to the row just fetched and have to be asked for again after the next one.
    const unsigned long* lengths = mysql_fetch_lengths(result);
    row.I = Parse<SQLINTEGER>(values[0], lengths[0]);
    row.Big = Parse<SQLBIGINT>(values[1], lengths[1]);
    row.D = Parse<double>(values[2], lengths[2]);
    row.Dec = Parse<double>(values[3], lengths[3]);
    // One byte more than the length, for the zero that the library puts after each value.
    std::memcpy(row.Name, values[4], lengths[4] + 1);
    row.Moment = ParseMoment(values[5]);
    AddRow(row.I, row.Big, row.D, row.Dec, row.Name, lengths[4], row.Moment);
  }
  mysql_free_result(result);
}

// The same from a prepared statement: the server then sends numbers and dates as they are, and saves the time that it
// takes to write them as text. The driver prepares no queries.
void BinaryRowsLibrary() {
  TLibrary library;
  MYSQL_STMT* statement = mysql_stmt_init(library.Connection());
  library.Check(mysql_stmt_prepare(statement, kMillionRows, sizeof kMillionRows - 1));
  library.Check(mysql_stmt_execute(statement));
  TRow row;
  MYSQL_TIME moment;
  // Room for the longest DECIMAL(12,2): a sign, 10 digits, the point, 2 digits and a closing zero
  // make 15.
  char dec[15];  // which the library would turn into a double in a slower way
  unsigned long decLength = 0, length = 0;
  MYSQL_BIND binds[6] = {};
  // Columns count from 0 here, unlike in SQLBindCol.
  const auto bind = [&binds](int column, enum_field_types type, void* buffer, unsigned long size) {
    binds[column].buffer_type = type;
    binds[column].buffer = buffer;
    binds[column].buffer_length = size;
  };
  bind(0, MYSQL_TYPE_LONG, &row.I, sizeof row.I);
  bind(1, MYSQL_TYPE_LONGLONG, &row.Big, sizeof row.Big);
  bind(2, MYSQL_TYPE_DOUBLE, &row.D, sizeof row.D);
  bind(3, MYSQL_TYPE_STRING, dec, sizeof dec);
  bind(4, MYSQL_TYPE_STRING, row.Name, sizeof row.Name);
  bind(5, MYSQL_TYPE_DATETIME, &moment, sizeof moment);
  // Only the two texts vary in length. The pointers have to be in place before
  // mysql_stmt_bind_result takes over the binds.
  binds[3].length = &decLength;
  binds[4].length = &length;
  library.Check(mysql_stmt_bind_result(statement, binds));
  // Each fetch writes straight into row, dec and moment, so a row has to be added up before the
  // next fetch.
  while (mysql_stmt_fetch(statement) == 0) {
    row.Dec = Parse<double>(dec, decLength);
    AddRow(row.I, row.Big, row.D, row.Dec, row.Name, length, moment);
  }
  mysql_stmt_close(statement);
}

// With 1 this is a fetch for each row, with 500 it is 2,000 fetches for the million.
void RowsDriver(SQLULEN blockSize) {
  TDriver driver;
  // Column by column, as programs that read blocks bind.
  std::vector<SQLINTEGER> i(blockSize);
  std::vector<SQLBIGINT> big(blockSize);
  std::vector<double> d(blockSize), dec(blockSize);
  // One run of characters with 31 bytes for each row: the name of row 2 starts at byte 62.
  std::vector<char> name(blockSize * sizeof TRow::Name);
  std::vector<SQL_TIMESTAMP_STRUCT> moment(blockSize);
  // One array for each column. Column 5, the name, has index 4, whose lengths AddRow gets.
  std::vector<SQLLEN> lengths[6];
  for (auto& column : lengths) column.resize(blockSize);
  // Set by each fetch to the rows that it brought. The last block may have fewer than blockSize,
  // and what lies behind them is left over from the block before.
  SQLULEN fetched = 0;
  driver.Set(SQL_ATTR_ROW_ARRAY_SIZE, blockSize);
  // Not through Set, which takes a number and no address.
  SQLSetStmtAttr(driver.Statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  // The vectors have their final size by now. They must not grow after this, because the driver
  // writes to these addresses with each fetch.
  const auto bind = [&](SQLUSMALLINT column, SQLSMALLINT type, void* buffer, SQLLEN size) {
    driver.Check(SQLBindCol(driver.Statement, column, type, buffer, size, lengths[column - 1].data()));
  };
  bind(1, SQL_C_SLONG, i.data(), 0);
  bind(2, SQL_C_SBIGINT, big.data(), 0);
  bind(3, SQL_C_DOUBLE, d.data(), 0);
  bind(4, SQL_C_DOUBLE, dec.data(), 0);
  bind(5, SQL_C_CHAR, name.data(), sizeof TRow::Name);
  bind(6, SQL_C_TYPE_TIMESTAMP, moment.data(), 0);
  driver.Execute(kMillionRows);
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA)
    for (SQLULEN row = 0; row < fetched; ++row)
      AddRow(i[row], big[row], d[row], dec[row], &name[row * sizeof TRow::Name], static_cast<size_t>(lengths[4][row]),
             moment[row]);
}

// As programs do that learn the columns only from the result.
void GetDataDriver() {
  TDriver driver;
  driver.Execute(kMillionRows);
  TRow row;
  SQLLEN length = 0;
  // All columns share one length, so the name is read last, after column 6: then length is still
  // that of the name when AddRow gets it. This needs a driver that lets columns be read out of
  // order.
  const auto get = [&](SQLUSMALLINT column, SQLSMALLINT type, void* buffer, SQLLEN size) {
    driver.Check(SQLGetData(driver.Statement, column, type, buffer, size, &length));
  };
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA) {
    get(1, SQL_C_SLONG, &row.I, 0);
    get(2, SQL_C_SBIGINT, &row.Big, 0);
    get(3, SQL_C_DOUBLE, &row.D, 0);
    get(4, SQL_C_DOUBLE, &row.Dec, 0);
    get(6, SQL_C_TYPE_TIMESTAMP, &row.Moment, 0);
    get(5, SQL_C_CHAR, row.Name, sizeof row.Name);
    AddRow(row.I, row.Big, row.D, row.Dec, row.Name, static_cast<size_t>(length), row.Moment);
  }
}

// 16 characters repeated 1,048,576 times are 16 MB. The rows come from the server's sequence
// engine, so there is no table to prepare.
constexpr char kLongTexts[] = "SELECT REPEAT('0123456789abcdef', 1048576) FROM seq_1_to_20";
// The size of the buffer on both sides. The driver also has to fit a closing zero into it.
constexpr size_t kPiece = 4096;

// The library holds the whole value in memory before the first piece is copied, and the copying
// stands for a program that takes it in parts.
void LongTextLibrary() {
  TLibrary library;
  library.Check(mysql_real_query(library.Connection(), kLongTexts, sizeof kLongTexts - 1));
  MYSQL_RES* result = mysql_use_result(library.Connection());
  char piece[kPiece];
  while (const MYSQL_ROW values = mysql_fetch_row(result)) {
    const unsigned long length = mysql_fetch_lengths(result)[0];
    for (unsigned long at = 0; at < length; at += kPiece) {
      // The last piece may be shorter, and copying a full one would read past the end of the
      // value.
      std::memcpy(piece, values[0] + at, std::min<unsigned long>(kPiece, length - at));
      checksum += static_cast<uint8_t>(piece[0]);
    }
  }
  mysql_free_result(result);
}

// Each SQLGetData goes on where the last one stopped, until SQL_NO_DATA. A full buffer counts as a
// success with a warning, which Check lets pass. As SQL_C_CHAR a piece holds 4,095 characters and
// a zero, so 16,777,216 characters take 4,097 full pieces and one with a single character.
void LongTextDriver(SQLSMALLINT cType) {
  TDriver driver;
  driver.Execute(kLongTexts);
  char piece[kPiece];
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA)
    while (driver.Check(SQLGetData(driver.Statement, 1, cType, piece, sizeof piece, nullptr)) != SQL_NO_DATA)
      checksum += static_cast<uint8_t>(piece[0]);
}

// "blocks" and "binary" run the same driver code and differ only in the yardstick.
const TJobs kJobs = {
    {"rows", "a million rows, one by one", RowsLibrary, [] { RowsDriver(1); }, MakeMillion},
    {"blocks", "a million rows, 500 at a time", RowsLibrary, [] { RowsDriver(500); }, MakeMillion},
    {"binary", "the same, library with binary rows", BinaryRowsLibrary, [] { RowsDriver(500); }, MakeMillion},
    {"getdata", "a million rows, SQLGetData", RowsLibrary, GetDataDriver, MakeMillion},
    {"text", "20 texts of 16 MB in 4 KB pieces", LongTextLibrary, [] { LongTextDriver(SQL_C_CHAR); }},
    {"wide", "the same as SQL_C_WCHAR", LongTextLibrary, [] { LongTextDriver(SQL_C_WCHAR); }},
};

}  // namespace
