// SQLGetInfo
#include <algorithm>

#include "Api/ODBC_Call.h"
#include "Base/Bytes.h"
#include "Base/Format.h"
#include "Base/Module.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_Text.h"

using namespace odbc;

namespace {

// Choices stand under their names, sets of several bits as numbers.
struct TNumberInfo {
  // The key that GetInfo searches by. A type should stand in one table alone, because the search
  // ends at the first match and a later row would not be reached.
  SQLUSMALLINT Type;
  // Must be the width that ODBC gives to this type, 2 or 4. A greater size would write past the
  // application's variable, a smaller one would leave part of it unset. It is also the length
  // reported back.
  uint8_t Size;  // of the answer, in bytes
  // Held in 32 bits for both sizes. With a size of 2 the value has to stay within 65535, because
  // two bytes are all that is copied.
  SQLUINTEGER Value;
};
// Answers that do not depend on the server or the connection. A 0 among the maximum lengths and
// counts means no limit or an unknown one, while in a set of bits it means that nothing is
// supported.
constexpr TNumberInfo kNumbers[] = {
    {SQL_MAX_DRIVER_CONNECTIONS, 2, 0},
    {SQL_MAX_CONCURRENT_ACTIVITIES, 2, 0},
    {SQL_ODBC_API_CONFORMANCE, 2, SQL_OAC_LEVEL1},
    {SQL_ODBC_SQL_CONFORMANCE, 2, SQL_OSC_CORE},
    {SQL_CONCAT_NULL_BEHAVIOR, 2, SQL_CB_NULL},
    {SQL_CURSOR_COMMIT_BEHAVIOR, 2, SQL_CB_PRESERVE},
    {SQL_CURSOR_ROLLBACK_BEHAVIOR, 2, SQL_CB_PRESERVE},
    {SQL_DEFAULT_TXN_ISOLATION, 4, SQL_TXN_READ_COMMITTED},
    {SQL_IDENTIFIER_CASE, 2, SQL_IC_MIXED},
    {SQL_MAX_COLUMN_NAME_LEN, 2, 64},
    {SQL_MAX_CURSOR_NAME_LEN, 2, 0},
    {SQL_MAX_SCHEMA_NAME_LEN, 2, 64},
    {SQL_MAX_PROCEDURE_NAME_LEN, 2, 64},
    {SQL_MAX_CATALOG_NAME_LEN, 2, 64},
    {SQL_MAX_TABLE_NAME_LEN, 2, 64},
    {SQL_SCROLL_CONCURRENCY, 4, 11},
    {SQL_SCROLL_OPTIONS, 4, 23},
    {SQL_TXN_CAPABLE, 2, SQL_TC_DDL_COMMIT},
    {SQL_CONVERT_FUNCTIONS, 4, 3},
    {SQL_NUMERIC_FUNCTIONS, 4, 0xFFFFFF},
    {SQL_STRING_FUNCTIONS, 4, 0xDF7FFF},
    {SQL_SYSTEM_FUNCTIONS, 4, 7},
    {SQL_TIMEDATE_FUNCTIONS, 4, 0x1FFFFF},
    {SQL_CONVERT_BIGINT, 4, 0x7FFFF},
    {SQL_CONVERT_BINARY, 4, 0x7FFFF},
    {SQL_CONVERT_BIT, 4, 0x7FFFF},
    {SQL_CONVERT_CHAR, 4, 0x7FFFF},
    {SQL_CONVERT_DATE, 4, 0x7FFFF},
    {SQL_CONVERT_DECIMAL, 4, 0x7FFFF},
    {SQL_CONVERT_DOUBLE, 4, 0x7FFFF},
    {SQL_CONVERT_FLOAT, 4, 0x7FFFF},
    {SQL_CONVERT_INTEGER, 4, 0x7FFFF},
    {SQL_CONVERT_LONGVARCHAR, 4, 0x7FFFF},
    {SQL_CONVERT_NUMERIC, 4, 0x7FFFF},
    {SQL_CONVERT_REAL, 4, 0x7FFFF},
    {SQL_CONVERT_SMALLINT, 4, 0x7FFFF},
    {SQL_CONVERT_TIME, 4, 0x7FFFF},
    {SQL_CONVERT_TIMESTAMP, 4, 0x7FFFF},
    {SQL_CONVERT_TINYINT, 4, 0x7FFFF},
    {SQL_CONVERT_VARBINARY, 4, 0x7FFFF},
    {SQL_CONVERT_VARCHAR, 4, 0x7FFFF},
    {SQL_CONVERT_LONGVARBINARY, 4, 0x7FFFF},
    {SQL_TXN_ISOLATION_OPTION, 4, 15},
    {SQL_CORRELATION_NAME, 2, SQL_CN_ANY},
    {SQL_NON_NULLABLE_COLUMNS, 2, SQL_NNC_NON_NULL},
    {SQL_LOCK_TYPES, 4, SQL_LCK_NO_CHANGE},
    {SQL_POS_OPERATIONS, 4, 31},
    {SQL_GETDATA_EXTENSIONS, 4, 29},
    {SQL_BOOKMARK_PERSISTENCE, 4, 88},
    {SQL_STATIC_SENSITIVITY, 4, 7},
    {SQL_FILE_USAGE, 2, SQL_FILE_NOT_SUPPORTED},
    {SQL_NULL_COLLATION, 2, SQL_NC_LOW},
    {SQL_ALTER_TABLE, 4, 0x13E8},
    {SQL_GROUP_BY, 2, SQL_GB_NO_RELATION},
    {SQL_QUOTED_IDENTIFIER_CASE, 2, SQL_IC_SENSITIVE},
    {SQL_SUBQUERIES, 4, 31},
    {SQL_UNION, 4, 3},
    {SQL_MAX_COLUMNS_IN_GROUP_BY, 2, 0},
    {SQL_MAX_COLUMNS_IN_INDEX, 2, 32},
    {SQL_MAX_COLUMNS_IN_ORDER_BY, 2, 0},
    {SQL_MAX_COLUMNS_IN_SELECT, 2, 0},
    {SQL_MAX_COLUMNS_IN_TABLE, 2, 0},
    {SQL_MAX_INDEX_SIZE, 4, 4096},
    {SQL_MAX_ROW_SIZE, 4, 0},
    {SQL_MAX_STATEMENT_LEN, 4, 0},
    {SQL_MAX_TABLES_IN_SELECT, 2, 0},
    {SQL_MAX_USER_NAME_LEN, 2, 16},
    {SQL_MAX_CHAR_LITERAL_LEN, 4, 0},
    {SQL_TIMEDATE_ADD_INTERVALS, 4, 0},
    {SQL_TIMEDATE_DIFF_INTERVALS, 4, 0},
    {SQL_MAX_BINARY_LITERAL_LEN, 4, 0},
    {SQL_OJ_CAPABILITIES, 4, 0x7B},
    {SQL_ACTIVE_ENVIRONMENTS, 2, 0},
    {SQL_ALTER_DOMAIN, 4, 0},
    {SQL_SQL_CONFORMANCE, 4, SQL_SC_SQL92_INTERMEDIATE},
    {SQL_DATETIME_LITERALS, 4, 7},
    {SQL_BATCH_ROW_COUNT, 4, SQL_BRC_EXPLICIT},
    {SQL_BATCH_SUPPORT, 4, 3},
    {SQL_CONVERT_WCHAR, 4, 0},
    {SQL_CONVERT_INTERVAL_DAY_TIME, 4, 0},
    {SQL_CONVERT_INTERVAL_YEAR_MONTH, 4, 0},
    {SQL_CONVERT_WLONGVARCHAR, 4, 0},
    {SQL_CONVERT_WVARCHAR, 4, 0},
    {SQL_CREATE_ASSERTION, 4, 0},
    {SQL_CREATE_CHARACTER_SET, 4, 0},
    {SQL_CREATE_COLLATION, 4, 0},
    {SQL_CREATE_DOMAIN, 4, 0},
    {SQL_CREATE_SCHEMA, 4, 5},
    {SQL_CREATE_TABLE, 4, 0x3C15},
    {SQL_CREATE_TRANSLATION, 4, 0},
    {SQL_CREATE_VIEW, 4, 15},
    {SQL_DROP_ASSERTION, 4, 0},
    {SQL_DROP_CHARACTER_SET, 4, 0},
    {SQL_DROP_COLLATION, 4, 0},
    {SQL_DROP_DOMAIN, 4, 0},
    {SQL_DROP_TABLE, 4, 7},
    {SQL_DROP_TRANSLATION, 4, 0},
    {SQL_DROP_VIEW, 4, 7},
    {SQL_DYNAMIC_CURSOR_ATTRIBUTES1, 4, 0x1FE47},
    {SQL_DYNAMIC_CURSOR_ATTRIBUTES2, 4, 0x10FDF},
    {SQL_FORWARD_ONLY_CURSOR_ATTRIBUTES1, 4, 0xE001},
    {SQL_FORWARD_ONLY_CURSOR_ATTRIBUTES2, 4, 0xE8F},
    {SQL_INDEX_KEYWORDS, 4, 3},
    {SQL_INFO_SCHEMA_VIEWS, 4, 0x43B86A},
    {SQL_KEYSET_CURSOR_ATTRIBUTES1, 4, 0xFFE4F},
    {SQL_KEYSET_CURSOR_ATTRIBUTES2, 4, 0x11FDF},
    {SQL_ODBC_INTERFACE_CONFORMANCE, 4, SQL_OIC_LEVEL2},
    {SQL_PARAM_ARRAY_ROW_COUNTS, 4, SQL_PARC_NO_BATCH},
    {SQL_PARAM_ARRAY_SELECTS, 4, SQL_PAS_BATCH},
    {SQL_SQL92_DATETIME_FUNCTIONS, 4, 7},
    {SQL_SQL92_FOREIGN_KEY_DELETE_RULE, 4, 0},
    {SQL_SQL92_FOREIGN_KEY_UPDATE_RULE, 4, 0},
    {SQL_SQL92_GRANT, 4, 0x1FF0},
    {SQL_SQL92_NUMERIC_VALUE_FUNCTIONS, 4, 63},
    {SQL_SQL92_PREDICATES, 4, 0x3E07},
    {SQL_SQL92_RELATIONAL_JOIN_OPERATORS, 4, 0x3D2},
    {SQL_SQL92_REVOKE, 4, 0x7F80},
    {SQL_SQL92_ROW_VALUE_CONSTRUCTOR, 4, 15},
    {SQL_SQL92_STRING_FUNCTIONS, 4, 255},
    {SQL_SQL92_VALUE_EXPRESSIONS, 4, 15},
    {SQL_STANDARD_CLI_CONFORMANCE, 4, SQL_SCC_ISO92_CLI},
    {SQL_STATIC_CURSOR_ATTRIBUTES1, 4, 0x8124F},
    {SQL_STATIC_CURSOR_ATTRIBUTES2, 4, 0x1F81},
    {SQL_AGGREGATE_FUNCTIONS, 4, 127},
    {SQL_DDL_INDEX, 4, 3},
    {SQL_INSERT_STATEMENT, 4, 7},
    {SQL_CONVERT_GUID, 4, 0x7FFFF},
    {SQL_DTC_TRANSITION_COST, 4, 0},
    {SQL_CURSOR_SENSITIVITY, 4, SQL_INSENSITIVE},
    {SQL_MAX_IDENTIFIER_LEN, 2, 64},
    {SQL_ASYNC_MODE, 4, SQL_AM_NONE},
    {SQL_MAX_ASYNC_CONCURRENT_STATEMENTS, 4, 0},
};

// The pieces are joined into one literal, so the comma at the end of a line matters: without the
// one after DATABASES the list would contain DATABASESDAY_HOUR. The last piece ends without a
// comma. By the ODBC definition the list holds words of the data source beyond the keywords of
// ODBC itself.
constexpr char kKeywords[] =
    "ACCESSIBLE,ANALYZE,ASENSITIVE,BEFORE,BIGINT,BINARY,BLOB,CALL,CHANGE,CONDITION,DATABASE,DATABASES,"
    "DAY_HOUR,DAY_MICROSECOND,DAY_MINUTE,DAY_SECOND,DELAYED,DETERMINISTIC,DISTINCTROW,DIV,DUAL,EACH,"
    "ELSEIF,ENCLOSED,ESCAPED,EXIT,EXPLAIN,FLOAT4,FLOAT8,FORCE,FULLTEXT,HIGH_PRIORITY,HOUR_MICROSECOND,"
    "HOUR_MINUTE,HOUR_SECOND,IF,IGNORE,INFILE,INOUT,INT1,INT2,INT3,INT4,INT8,ITERATE,KEYS,KILL,LEAVE,"
    "LIMIT,LINEAR,LINES,LOAD,LOCALTIME,LOCALTIMESTAMP,LOCK,LONG,LONGBLOB,LONGTEXT,LOOP,LOW_PRIORITY,"
    "MASTER_SSL_VERIFY_SERVER_CERT,MEDIUMBLOB,MEDIUMINT,MEDIUMTEXT,MIDDLEINT,MINUTE_MICROSECOND,"
    "MINUTE_SECOND,MOD,MODIFIES,NO_WRITE_TO_BINLOG,OPTIMIZE,OPTIONALLY,OUT,OUTFILE,PURGE,RANGE,READ_ONLY,"
    "READS,READ_WRITE,REGEXP,RELEASE,RENAME,REPEAT,REPLACE,REQUIRE,RETURN,RLIKE,SCHEMAS,"
    "SECOND_MICROSECOND,SENSITIVE,SEPARATOR,SHOW,SPATIAL,SPECIFIC,SQL_BIG_RESULT,SQL_CALC_FOUND_ROWS,"
    "SQLEXCEPTION,SQL_SMALL_RESULT,SSL,STARTING,STRAIGHT_JOIN,TERMINATED,TINYBLOB,TINYINT,TINYTEXT,"
    "TRIGGER,UNDO,UNLOCK,UNSIGNED,USE,UTC_DATE,UTC_TIME,UTC_TIMESTAMP,VARBINARY,VARCHARACTER,WHILE,X509,"
    "XOR,YEAR_MONTH,ZEROFILL";

// Value is a plain pointer that owns nothing, so the rows need literals or other text of static
// duration. This also lets TObjectInfos be returned by value without its texts being copied.
struct TTextInfo {
  SQLUSMALLINT Type;
  const char* Value;
};
// Fixed texts, searched after the numbers. Questions of yes or no are answered with "Y" or "N" as
// ODBC demands, not with a number. The escape character is a single backslash, doubled in the
// source alone.
constexpr TTextInfo kTexts[] = {
    {SQL_ROW_UPDATES, "N"},
    {SQL_SEARCH_PATTERN_ESCAPE, "\\"},
    {SQL_DBMS_NAME, "MySQL"},
    {SQL_ACCESSIBLE_TABLES, "Y"},
    {SQL_ACCESSIBLE_PROCEDURES, "Y"},
    {SQL_DATA_SOURCE_READ_ONLY, "N"},
    {SQL_EXPRESSIONS_IN_ORDERBY, "Y"},
    {SQL_IDENTIFIER_QUOTE_CHAR, "`"},
    {SQL_MULT_RESULT_SETS, "Y"},
    {SQL_MULTIPLE_ACTIVE_TXN, "Y"},
    {SQL_OUTER_JOINS, "Y"},
    {SQL_TABLE_TERM, "table"},
    {SQL_INTEGRITY, "Y"},
    {SQL_DRIVER_ODBC_VER, "03.51"},
    {SQL_COLUMN_ALIAS, "Y"},
    {SQL_KEYWORDS, kKeywords},
    {SQL_ORDER_BY_COLUMNS_IN_SELECT, "Y"},
    {SQL_SPECIAL_CHARACTERS, " !\"#%&'()*+,-.:;<=>?@[\\]^`{|}~"},
    {SQL_MAX_ROW_SIZE_INCLUDES_LONG, "N"},
    {SQL_NEED_LONG_DATA_LEN, "N"},
    {SQL_LIKE_ESCAPE_CLAUSE, "Y"},
    {SQL_DM_VER, "03.51"},
    {SQL_XOPEN_CLI_YEAR, "1992"},
    {SQL_DESCRIBE_PARAMETER, "N"},
};

// What follows from the kinds of objects that the server has, or is said to have.
struct TObjectInfos {
  // The array sizes must follow the rows in ObjectInfosOf. A row too many does not compile, but
  // one too few leaves a zeroed entry, which in Texts would have a null Value.
  TNumberInfo Numbers[4];
  TTextInfo Texts[6];
};
// Built anew for each SQLGetInfo call, so the answers follow the capabilities that the connection
// has at that moment.
TObjectInfos ObjectInfosOf(const TODBCCapabilities& server) {
  // A virtual catalog counts like a real one here, so that the name, the separator, the term and
  // the usage agree with each other. Schemas are treated the same way in the next line.
  const bool hasCatalogs = server.IsCatalogSupported || server.IsVirtualCatalogRequired;
  const bool hasSchemas = server.IsSchemaSupported || server.IsVirtualSchemaRequired;
  const bool hasProcedures = server.IsProceduresSupported;
  // One set serves catalogs and schemas. Its four fixed bits are 1, 4, 8 and 16, together 29; with
  // procedures the bit 2 is added, which makes 31. Where catalogs or schemas are absent, 0
  // replaces the whole set.
  const SQLUINTEGER usage = SQL_CU_DML_STATEMENTS | SQL_CU_TABLE_DEFINITION | SQL_CU_INDEX_DEFINITION |
                            SQL_CU_PRIVILEGE_DEFINITION | (hasProcedures ? SQL_CU_PROCEDURE_INVOCATION : 0);
  // The location of the catalog and the dropping of schemas ask for real support: a purely virtual
  // catalog answers "Y" to SQL_CATALOG_NAME and still 0 to SQL_CATALOG_LOCATION. The explicit
  // SQLUINTEGER keeps the conditional unsigned, because a signed result would be a narrowing
  // conversion inside the braces.
  return {{
              {SQL_CATALOG_USAGE, 4, hasCatalogs ? usage : 0},
              {SQL_SCHEMA_USAGE, 4, hasSchemas ? usage : 0},
              {SQL_CATALOG_LOCATION, 2, server.IsCatalogSupported ? SQLUINTEGER{SQL_CL_START} : 0},
              {SQL_DROP_SCHEMA, 4, server.IsSchemaSupported ? SQLUINTEGER{SQL_DS_DROP_SCHEMA} : 0},
          },
          {
              {SQL_CATALOG_NAME, hasCatalogs ? "Y" : "N"},
              {SQL_CATALOG_NAME_SEPARATOR, hasCatalogs ? "." : ""},
              {SQL_CATALOG_TERM, hasCatalogs ? "database" : ""},
              {SQL_SCHEMA_TERM, hasSchemas ? "schema" : ""},
              {SQL_PROCEDURES, hasProcedures ? "Y" : "N"},
              {SQL_PROCEDURE_TERM, hasProcedures ? "procedure" : ""},
          }};
}

// ODBC wants the form ##.##.####, so the numbers are padded to two digits and the release is
// followed by two zeros: 8.0.36 becomes 08.00.3600.
std::string ServerVersion(TODBCConnection& connection) {
  const rynx::TMySQLVersion& version = connection.Engine.Version();
  return kelvorn::Format("%.2d.%.2d.%.2d00", version.Major, version.Minor, version.Release);
}

// Alteryx expects a certain name and version of a driver for this server.
std::string DriverName(TODBCConnection& connection) {
  // Other applications get the file name of the module that is really loaded.
  return connection.IsClient(caAlteryx) ? "myodbc8.dll" : kelvorn::GetOwnModuleName();
}

std::string DriverVersion(TODBCConnection& connection) {
  // The macro supplies the numbers of the list. The last two are joined into the four digits of
  // the release: 1, 2, 3, 4 gives 01.02.0304. For caAlteryx the major number alone is replaced,
  // giving 08.02.0304.
  constexpr int kVersion[4] = {DRIVER_VERSION_NUMBERS};
  const int major = connection.IsClient(caAlteryx) ? 8 : kVersion[0];
  return kelvorn::Format("%.2d.%.2d.%.2d%.2d", major, kVersion[1], kVersion[2], kVersion[3]);
}

// The answer of a query, or what is known without one.
std::string Ask(TODBCConnection& connection, std::string_view sql, std::string otherwise) {
  try {
    // Without a connection no query is sent. A query that yields no value, or one that throws,
    // leads to the same substitute, so a failing query does not make SQLGetInfo fail.
    if (connection.IsConnected()) return connection.Engine.SingleValue(sql).value_or(otherwise);
  } catch (const std::exception&) {
  }
  return otherwise;
}

// What depends on the connection.
struct TConnectionInfo {
  SQLUSMALLINT Type;
  // A plain function pointer, so the table can be constexpr; lambdas fit as long as they capture
  // nothing. The text is produced when it is asked for and returned by value, because it may
  // differ between connections and between calls.
  std::string (*Value)(TODBCConnection& connection);
};
// The last table to be searched. Some of its rows may send a query to the server, which the other
// tables do not need.
constexpr TConnectionInfo kConnectionTexts[] = {
    {SQL_DATA_SOURCE_NAME, [](TODBCConnection& connection) { return connection.DataSourceName(); }},
    {SQL_DRIVER_NAME, DriverName},
    {SQL_DRIVER_VER, DriverVersion},
    {SQL_SERVER_NAME, [](TODBCConnection& connection) { return connection.Server(); }},
    {SQL_DATABASE_NAME, [](TODBCConnection& connection) { return connection.CurrentCatalog(); }},
    {SQL_DBMS_VER, ServerVersion},
    {SQL_USER_NAME,
     [](TODBCConnection& connection) {
       // The server answers in the form user@host, the substitute from the settings is the
       // configured name as it stands.
       return Ask(connection, "SELECT USER() LIMIT 1", connection.Settings().Username);
     }},
    {SQL_COLLATION_SEQ,
     [](TODBCConnection& connection) { return Ask(connection, "SELECT COLLATION('') LIMIT 1", ""); }},
};

// TRow has to be named by the caller, because it cannot be deduced from a braced list of arrays.
// The result points into the table itself, so it is valid just as long as that table.
template <class TRow>
const TRow* Find(SQLUSMALLINT type, std::initializer_list<std::span<const TRow>> tables) {
  // The tables are searched in the order given, and the first row with the type wins.
  for (const std::span<const TRow> rows : tables)
    if (const auto found = std::ranges::find(rows, type, &TRow::Type); found != rows.end()) return &*found;
  // Null is no error here: it sends GetInfo on to the next kind of table.
  return nullptr;
}

// The parameters value and text describe the same buffer. Numbers are copied through value as raw
// bytes; texts go through text, which knows the capacity and the character type. The kind of
// answer is known only after the search, so both are passed.
SQLRETURN GetInfo(SQLHDBC handle, SQLUSMALLINT type, SQLPOINTER value, TTextOut text, SQLSMALLINT* length) {
  return Call<TODBCConnection>(handle, [&](TODBCConnection& connection) {
    // Comes before the search because DriverName and DriverVersion depend on IsClient. It is given
    // the types that are refused below as well.
    connection.DetectClient(type);
    // Needs a name of its own: Find returns pointers into this object, and those into a temporary
    // would dangle.
    const TObjectInfos objects = ObjectInfosOf(connection.Capabilities);
    if (const auto* number = Find<TNumberInfo>(type, {kNumbers, objects.Numbers})) {
      // The length is answered even if value is null, so an application can ask for the size
      // alone.
      Answer(length, number->Size);
      // Takes the leading bytes of the 32-bit value. For a size of 2 these are the low half on a
      // little-endian machine: 64 is stored as 40 00 00 00 in hexadecimal, and 40 00 is copied.
      // The capacity is not consulted, since ODBC ignores it for numbers.
      if (value) std::copy_n(reinterpret_cast<const char*>(&number->Value), number->Size, static_cast<char*>(value));
    } else if (const auto* fixed = Find<TTextInfo>(type, {kTexts, objects.Texts})) {
      connection.Diagnostics().Check(text.Write(fixed->Value, length));
    } else if (const auto* own = Find<TConnectionInfo>(type, {kConnectionTexts})) {
      // The string returned by Value lives until the end of this statement, long enough for Write
      // to copy it.
      connection.Diagnostics().Check(text.Write(own->Value(connection), length));
    } else {
      // A type found in none of the tables is an optional feature that is not implemented, HYC00.
      throw EODBCError(ssHYC00);
    }
  });
}

}  // namespace

SQLRETURN SQL_API SQLGetInfoW(SQLHDBC handle, SQLUSMALLINT type, SQLPOINTER value, SQLSMALLINT capacity,
                              SQLSMALLINT* length) {
  // SQLGetInfoW counts in bytes, hence luBytes: with a two-byte SQLWCHAR a capacity of 20 has room
  // for 10 units. SQLNativeSqlW gives no such unit, as its lengths are counted in characters.
  return GetInfo(handle, type, value, {static_cast<SQLWCHAR*>(value), capacity, luBytes}, length);
}
SQLRETURN SQL_API SQLGetInfo(SQLHDBC handle, SQLUSMALLINT type, SQLPOINTER value, SQLSMALLINT capacity,
                             SQLSMALLINT* length) {
  return GetInfo(handle, type, value, {static_cast<SQLCHAR*>(value), capacity, luBytes}, length);
}
