// Every column type in every C type and in buffers of many sizes, where no table could say what is right: nothing is
// written outside the buffer, pieces join to the whole, and what does not fit is reported.
#include <gtest/gtest.h>

#include "Support/Client.h"

namespace {

// Each row is a column type and an SQL expression for its value. Both are pasted into statements
// as they stand, so texts and dates carry their own quotes, while ~0 and REPEAT(...) are worked
// out by the server. Many rows sit at the edge of their type, such as -128 for TINYINT or 65 nines
// for DECIMAL(65,30).
const std::pair<const char*, const char*> kColumns[] = {
    {"TINYINT", "-128"},
    {"TINYINT UNSIGNED", "255"},
    {"SMALLINT UNSIGNED", "65535"},
    {"MEDIUMINT", "-8388608"},
    {"INT", "-2147483648"},
    {"INT(6) ZEROFILL", "42"},
    {"BIGINT", "-9223372036854775808"},
    {"BIGINT UNSIGNED", "18446744073709551615"},
    {"BIT(1)", "1"},
    {"BIT(64)", "~0"},
    {"YEAR", "2024"},
    {"FLOAT", "-0.1"},
    {"DOUBLE", "-123456.789"},
    {"DOUBLE", "1.5e300"},
    {"DECIMAL(10,2)", "-12345678.9"},
    {"DECIMAL(38,0)", "99999999999999999999999999999999999999"},
    {"DECIMAL(65,30)", "99999999999999999999999999999999999.999999999999999999999999999999"},
    {"DATE", "'0000-00-00'"},
    {"TIME(6)", "'-838:59:59.999999'"},
    {"DATETIME(6)", "'9999-12-31 23:59:59.999999'"},
    {"TIMESTAMP", "'2024-02-29 10:11:12'"},
    {"CHAR(10)", "'é€😀'"},
    {"VARCHAR(40)", "''"},
    {"VARCHAR(40)", "' 12.5 '"},
    {"VARCHAR(40)", "'{00112233-4455-6677-8899-AABBCCDDEEFF}'"},
    {"LONGTEXT", "REPEAT('é€😀', 11)"},
    {"ENUM('small', 'medium')", "'small'"},
    {"SET('a', 'b')", "'a,b'"},
    {"JSON", "'[1]'"},
    {"BINARY(4)", "x'41'"},
    {"VARBINARY(20)", "x'00410000'"},
    {"LONGBLOB", "REPEAT(x'00FF10', 11)"},
    {"POINT", "POINT(1, 2)"},
};

constexpr SQLSMALLINT kCTypes[] = {
    SQL_C_CHAR,
    SQL_C_WCHAR,
    SQL_C_BINARY,
    SQL_C_STINYINT,
    SQL_C_UTINYINT,
    SQL_C_SSHORT,
    SQL_C_USHORT,
    SQL_C_SLONG,
    SQL_C_ULONG,
    SQL_C_SBIGINT,
    SQL_C_UBIGINT,
    SQL_C_FLOAT,
    SQL_C_DOUBLE,
    SQL_C_NUMERIC,
    SQL_C_BIT,
    SQL_C_GUID,
    SQL_C_TYPE_DATE,
    SQL_C_TYPE_TIME,
    SQL_C_TYPE_TIMESTAMP,
    SQL_C_INTERVAL_DAY,
    SQL_C_INTERVAL_SECOND,
    SQL_C_INTERVAL_DAY_TO_SECOND,
};

// What one call says and writes. The buffer stands between bytes that belong to others.
struct TPiece {
  // Bytes kept on either side of the buffer, so that writing too early shows up as well as writing
  // too far.
  static constexpr size_t kBeside = 8;

  // All bytes begin as '#', inside the buffer too, so bytes that a call left alone can be told
  // from those it wrote.
  explicit TPiece(size_t capacity) : Memory(capacity + 2 * kBeside, '#') {}
  // Compares Memory with its outer bytes, then Length and State, so one comparison covers all that
  // a call did.
  bool operator==(const TPiece&) const = default;
  char* Buffer() { return Memory.data() + kBeside; }

  std::string Memory;
  // A value that no successful call reports, so a length that was never written stands out.
  SQLLEN Length = -99;
  std::string State;
};

struct ValueSweep : testing::Test {
  // Binds before executing, since SQLFetch is what fills the piece. The bound addresses are those
  // of a local object, so there must be only one fetch before it is returned.
  TPiece Bind(SQLSMALLINT cType, size_t capacity) const {
    const TStatement statement(Client);
    TPiece piece(capacity);
    SQLBindCol(statement.Handle(), 1, cType, piece.Buffer(), static_cast<SQLLEN>(capacity), &piece.Length);
    statement.Execute("SELECT * FROM sweep");
    SQLFetch(statement.Handle());
    piece.State = statement.State();
    return piece;
  }

  // Calls SQLGetData for the same column until the state is no longer 01004, and keeps every call
  // as a piece of its own. At least one piece is always returned. The limit of 1000 ends the loop
  // if truncation is reported forever.
  std::vector<TPiece> GetData(SQLSMALLINT cType, size_t capacity) const {
    const TStatement statement(Client);
    statement.Execute("SELECT * FROM sweep");
    statement.Fetch();
    std::vector<TPiece> pieces;
    do {
      // The reference holds only for this turn, because the next emplace_back may move the pieces.
      TPiece& piece = pieces.emplace_back(capacity);
      SQLGetData(statement.Handle(), 1, cType, piece.Buffer(), static_cast<SQLLEN>(capacity), &piece.Length);
      piece.State = statement.State();
    } while (pieces.back().State == "01004" && pieces.size() < 1000);
    return pieces;
  }

  // Texts and bytes, where characters and their terminator have so many bytes. What is lost is told with the last
  // piece.
  void CheckPieces(SQLSMALLINT cType, const std::string& whole, const std::string& state, size_t character,
                   size_t terminator) const {
    // The odd sizes matter for two-byte characters, where the last byte of the buffer must stay
    // untouched.
    for (const size_t capacity : {4, 5, 11, 40}) {
      SCOPED_TRACE(capacity);
      // Bytes of text that fit in one piece: whole characters only, less the terminator. With 11
      // bytes that is 10 for SQL_C_CHAR, 11 / 2 * 2 - 2 = 8 for SQL_C_WCHAR and 11 for
      // SQL_C_BINARY.
      const size_t room = capacity / character * character - terminator;
      const std::vector<TPiece> pieces = GetData(cType, capacity);
      // A bound column must behave like the first SQLGetData call, down to the state and the bytes
      // beside the buffer.
      EXPECT_EQ(Bind(cType, capacity), pieces[0]);
      if (pieces[0].State == "22003") continue;  // a number or a moment would become another one
      std::string joined, expected;
      for (const TPiece& piece : pieces) {
        // Each call reports what was left before it, not what it wrote. The 9 bytes of 'é€😀' in a
        // buffer of 5 come as 4, 4 and 1, with lengths 9, 5 and 1.
        EXPECT_EQ(piece.Length, whole.size() - joined.size());
        TPiece right(capacity);
        const std::string part = whole.substr(joined.size(), room);
        // Replaces as many '#' as it puts in, so the size stays the same and everything behind the
        // terminator is still expected to be '#'.
        right.Memory.replace(TPiece::kBeside, part.size() + terminator, part + std::string(terminator, '\0'));
        EXPECT_EQ(piece.Memory, right.Memory);
        joined += part;
      }
      EXPECT_EQ(joined, whole);
      EXPECT_EQ(pieces.back().State, state);
    }
  }

  // One session for the whole test. The temporary table exists only in the session that made it,
  // so the statements of Bind and GetData must come from this client.
  const TClient Client;
};

}  // namespace

TEST_F(ValueSweep, KeepsToTheBufferAndTellsWhatIsLost) {
  // Room for the longest text here: DECIMAL(65,30) has 66 characters, which is 132 bytes in UTF-16
  // before the terminator.
  constexpr size_t kEnough = 200;
  Client.Run("SET sql_mode = ''");
  for (const auto& [type, value] : kColumns) {
    Client.Run("CREATE OR REPLACE TEMPORARY TABLE sweep (c " + std::string(type) + ")");
    Client.Run("INSERT INTO sweep VALUES (" + std::string(value) + ")");
    for (const SQLSMALLINT cType : kCTypes) {
      SCOPED_TRACE(std::string(type) + " " + value + " as " + std::to_string(cType));
      const TPiece whole = GetData(cType, kEnough)[0];
      const TPiece bound = Bind(cType, kEnough);
      EXPECT_EQ(bound.State, whole.State);
      EXPECT_EQ(bound.Memory, whole.Memory);
      // A negative length, as for NULL or one never written, must become 0. As an unsigned count
      // it would be huge, and substr would take all the '#' up to the end.
      const std::string bytes = whole.Memory.substr(TPiece::kBeside, std::max<SQLLEN>(0, whole.Length));
      if (cType == SQL_C_CHAR) CheckPieces(cType, bytes, whole.State, 1, 1);
      if (cType == SQL_C_WCHAR) CheckPieces(cType, bytes, whole.State, 2, 2);
      if (cType == SQL_C_BINARY) CheckPieces(cType, bytes, whole.State, 1, 0);
    }
  }
}
