// Descriptors, field by field.
#include <optional>

#include "Handles.h"

using namespace odbc;

namespace {

// Checks the descriptors of one statement by writing a field and then reading it, or its
// neighbours, back. Set and Get go through the ODBC calls SQLSetDescField and SQLGetDescField,
// while some checks look at the driver's own record objects or bind through SQLBindCol, so that
// the different ways into the same state are compared. Set answers with the reported condition
// instead of the return code, so a test can name the exact refusal. Within a test the descriptors
// keep what earlier steps wrote, so the order of table rows and calls matters.
struct Descriptors : THandles {
  TSQLState Set(TODBCDescriptors& descriptors, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value) {
    SQLSetDescField(descriptors.Handle(), number, field, value, SQL_NTS);
    return StateOf(descriptors);
  }
  // Fields have their own widths: what is not written stays zero.
  std::optional<SQLLEN> Get(TODBCDescriptors& descriptors, SQLSMALLINT number, SQLSMALLINT field) {
    // A field may be only two or four bytes wide. Without the zero the other bytes would be stray
    // and comparisons with a full SQLLEN would fail.
    SQLLEN value = 0;
    // Only plain success counts, so a warning also gives an empty optional, which differs from a
    // field that holds 0.
    if (SQLGetDescField(descriptors.Handle(), number, field, &value, sizeof value, nullptr) != SQL_SUCCESS)
      return std::nullopt;
    return value;
  }
};

}  // namespace

// The rows are steps on one record, not separate cases: the row that sets precision 10 relies on
// the numeric type set just before it. Character types make room for a terminator, so length 20
// gives 21 bytes for SQL_C_CHAR, and length 5 gives (5 + 1) * 2 = 12 for SQL_C_WCHAR. Extreme
// lengths are clamped instead of overflowing: INT64_MAX ends at the largest even number, INT64_MIN
// at 0.
TEST_F(Descriptors, TypesBringTheirFields) {
  const struct {
    SQLSMALLINT field;
    SQLLEN value;
    SQLLEN type, conciseType, subCode, precision, octetLength;
  } steps[] = {
      {SQL_DESC_CONCISE_TYPE, SQL_C_TYPE_TIMESTAMP, SQL_DATETIME, SQL_C_TYPE_TIMESTAMP, 3, 6, 16},
      {SQL_DESC_CONCISE_TYPE, SQL_C_TYPE_DATE, SQL_DATETIME, SQL_C_TYPE_DATE, 1, 0, 6},
      {SQL_DESC_DATETIME_INTERVAL_CODE, SQL_CODE_TIME, SQL_DATETIME, SQL_C_TYPE_TIME, 2, 6, 6},
      {SQL_DESC_CONCISE_TYPE, SQL_C_INTERVAL_SECOND, SQL_INTERVAL, SQL_C_INTERVAL_SECOND, 6, 6, 28},
      {SQL_DESC_TYPE, SQL_C_TIMESTAMP, SQL_C_TIMESTAMP, SQL_C_TIMESTAMP, 0, 6, 16},
      {SQL_DESC_TYPE, SQL_C_NUMERIC, SQL_C_NUMERIC, SQL_C_NUMERIC, 0, 38, 19},
      {SQL_DESC_PRECISION, 10, SQL_C_NUMERIC, SQL_C_NUMERIC, 0, 10, 19},
      {SQL_DESC_TYPE, SQL_C_CHAR, SQL_C_CHAR, SQL_C_CHAR, 0, 0, 2},
      {SQL_DESC_PRECISION, 10, SQL_C_CHAR, SQL_C_CHAR, 0, 0, 2},
      {SQL_DESC_LENGTH, 20, SQL_C_CHAR, SQL_C_CHAR, 0, 0, 21},
      {SQL_DESC_TYPE, SQL_C_WCHAR, SQL_C_WCHAR, SQL_C_WCHAR, 0, 0, 4},
      {SQL_DESC_LENGTH, 5, SQL_C_WCHAR, SQL_C_WCHAR, 0, 0, 12},
      {SQL_DESC_LENGTH, INT64_MAX, SQL_C_WCHAR, SQL_C_WCHAR, 0, 0, INT64_MAX - 1},
      {SQL_DESC_OCTET_LENGTH, INT64_MIN, SQL_C_WCHAR, SQL_C_WCHAR, 0, 0, 0},
  };
  TAppDescriptors& rows = Statement.ARD();
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    EXPECT_EQ(Set(rows, 2, step.field, Number(step.value)), ssSuccess);
    // Types are 16 bits wide and may be negative. Get leaves the upper bytes zero, so SQL_C_WCHAR,
    // which is -8, reads as 65528, and the expected value has to be cast the same way.
    EXPECT_EQ(Get(rows, 2, SQL_DESC_TYPE), static_cast<SQLUSMALLINT>(step.type));
    EXPECT_EQ(Get(rows, 2, SQL_DESC_CONCISE_TYPE), static_cast<SQLUSMALLINT>(step.conciseType));
    EXPECT_EQ(Get(rows, 2, SQL_DESC_DATETIME_INTERVAL_CODE), step.subCode);
    EXPECT_EQ(Get(rows, 2, SQL_DESC_PRECISION), step.precision);
    EXPECT_EQ(Get(rows, 2, SQL_DESC_OCTET_LENGTH), step.octetLength);
  }
  // Writing to record 2 was enough to raise the count to 2, which makes record 3 the first that
  // does not exist.
  EXPECT_EQ(rows.Count(), 2);
  EXPECT_EQ(SQLGetDescField(rows.Handle(), 3, SQL_DESC_TYPE, &rows, 0, nullptr), SQL_NO_DATA);
}

// A header field and its statement attribute are two names for one value: what is written through
// the descriptor must be read through SQLGetStmtAttr. The second half does the same for a bound
// column.
TEST_F(Descriptors, HoldWhatTheStatementWasTold) {
  TODBCDescriptors& ard = Statement.ARD();
  const struct {
    TODBCDescriptors& descriptors;
    SQLSMALLINT field;
    SQLINTEGER attribute;
  } headers[] = {
      {ard, SQL_DESC_ARRAY_SIZE, SQL_ATTR_ROW_ARRAY_SIZE},
      {ard, SQL_DESC_BIND_TYPE, SQL_ATTR_ROW_BIND_TYPE},
      {ard, SQL_DESC_BIND_OFFSET_PTR, SQL_ATTR_ROW_BIND_OFFSET_PTR},
      {ard, SQL_DESC_ARRAY_STATUS_PTR, SQL_ATTR_ROW_OPERATION_PTR},
      {Statement.IPD(), SQL_DESC_ROWS_PROCESSED_PTR, SQL_ATTR_PARAMS_PROCESSED_PTR},
  };
  for (const auto& h : headers) {
    SQLLEN value = 0;
    // Deriving the value from the field's number gives each header a different one, such as 8 * 20
    // = 160 for SQL_DESC_ARRAY_SIZE, so that mixed-up fields are noticed.
    EXPECT_EQ(Set(h.descriptors, 0, h.field, Number(8 * h.field)), ssSuccess) << h.field;
    SQLGetStmtAttr(Statement.Handle(), h.attribute, &value, 0, nullptr);
    EXPECT_EQ(value, 8 * h.field);
    EXPECT_EQ(Get(h.descriptors, 0, h.field), 8 * h.field);
  }

  char value[20];
  SQLLEN indicator, length;
  SQLBindCol(Statement.Handle(), 2, SQL_C_CHAR, value, sizeof value, &indicator);
  // SQLBindCol has one pointer for both the indicator and the length. Setting the length pointer
  // afterwards must move that one alone, so the indicator still points where the binding put it.
  Set(ard, 2, SQL_DESC_OCTET_LENGTH_PTR, &length);
  EXPECT_EQ(Get(ard, 0, SQL_DESC_COUNT), 2);
  EXPECT_EQ(Get(ard, 2, SQL_DESC_DATA_PTR), reinterpret_cast<SQLLEN>(value));
  EXPECT_EQ(Get(ard, 2, SQL_DESC_INDICATOR_PTR), reinterpret_cast<SQLLEN>(&indicator));
  EXPECT_EQ(Get(ard, 2, SQL_DESC_OCTET_LENGTH_PTR), reinterpret_cast<SQLLEN>(&length));
  // Binding column 2 brings record 1 into being too, but leaves it unbound.
  EXPECT_EQ(Get(ard, 1, SQL_DESC_DATA_PTR), 0);
}

// Changing a field that describes the buffer unbinds it, as the old address need not fit the new
// description. Writing the value that is already there counts as no change and keeps the binding.
TEST_F(Descriptors, ABufferOfAnotherTypeIsBoundAnew) {
  TAppDescriptors& rows = Statement.ARD();
  char value[20];
  SQLBindCol(Statement.Handle(), 1, SQL_C_CHAR, value, sizeof value, nullptr);
  Set(rows, 1, SQL_DESC_OCTET_LENGTH, Number(sizeof value));
  EXPECT_EQ(rows.Record(1)->DataPtr, value) << "nothing changed";
  Set(rows, 1, SQL_DESC_OCTET_LENGTH, Number(10));
  EXPECT_EQ(rows.Record(1)->DataPtr, nullptr);

  // The buffer length of 0 does not matter for a type of fixed size. The record already has 4
  // bytes, so writing 4 is no change.
  SQLBindCol(Statement.Handle(), 1, SQL_C_SLONG, value, 0, nullptr);
  Set(rows, 1, SQL_DESC_OCTET_LENGTH, Number(4));
  EXPECT_EQ(rows.Record(1)->DataPtr, value) << "its type has that size";
}

// SQLSetDescRec sets type, precision, scale and address together and checks them against each
// other. The numeric rows mark the limits: precision 64 with scale 32 passes, 65 or 33 does not. A
// concise type such as SQL_C_TYPE_DATE is refused as the type; the date is given as SQL_DATETIME
// with subtype 1.
TEST_F(Descriptors, RefuseWhatContradictsItself) {
  const struct {
    SQLSMALLINT type, subType, precision, scale;
    bool fits;
  } cases[] = {
      {SQL_C_NUMERIC, 0, 64, 32, true},  {SQL_C_NUMERIC, 0, 65, 0, false}, {SQL_C_NUMERIC, 0, 10, 33, false},
      {SQL_C_TYPE_DATE, 0, 0, 0, false}, {SQL_DATETIME, 1, 0, 0, true},    {SQL_DATETIME, 4, 0, 0, false},
      {SQL_LONGVARCHAR, 0, 0, 0, false},
  };
  char value[32];
  TAppDescriptors& parameters = Statement.APD();
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    SQLSetDescRec(parameters.Handle(), 1, c.type, c.subType, 8, c.precision, c.scale, value, nullptr, nullptr);
    EXPECT_EQ(StateOf(parameters), c.fits ? ssSuccess : ssHY021);
    // All cases share record 1. The first binds the buffer, so the null pointer after the second
    // shows that a refusal also takes away an earlier binding.
    EXPECT_EQ(parameters.Record(1)->DataPtr, c.fits ? value : nullptr);
  }
  // The same constant would be accepted as the concise type, but SQL_DESC_TYPE takes the general
  // one. SQL_VARCHAR is an SQL type with no place among the C types of an application descriptor.
  EXPECT_EQ(Set(parameters, 1, SQL_DESC_TYPE, Number(SQL_C_TYPE_TIMESTAMP)), ssHY021);
  EXPECT_EQ(Set(parameters, 1, SQL_DESC_CONCISE_TYPE, Number(SQL_VARCHAR)), ssHY021);
}

// Which fields may be written depends on the kind of descriptor and on whether the number means
// the header (0) or a record. The row descriptor of the driver, IRD, takes only the pointer to the
// processed rows here and answers the others with HY016.
TEST_F(Descriptors, LetEachFieldBeSetWhereItBelongs) {
  TODBCDescriptors& ard = Statement.ARD();
  TODBCDescriptors& ipd = Statement.IPD();
  TODBCDescriptors& ird = Statement.IRD();
  const struct {
    TODBCDescriptors& descriptors;
    SQLSMALLINT number, field;
    SQLLEN value;
    TSQLState state;
  } cases[] = {
      {ard, 0, SQL_DESC_COUNT, 3, ssSuccess},
      {ard, 0, SQL_DESC_COUNT, -1, ss07009},
      {ard, 0, SQL_DESC_ROWS_PROCESSED_PTR, 0, ssHY091},
      {ard, 0, SQL_DESC_ALLOC_TYPE, 1, ssHY091},
      {ard, 0, SQL_DESC_TYPE, SQL_C_CHAR, ss07009},
      {ard, -1, SQL_DESC_TYPE, SQL_C_CHAR, ss07009},
      {ard, 1, SQL_DESC_NAME, 0, ssHY091},
      {ard, 1, SQL_DESC_DISPLAY_SIZE, 0, ssHY091},
      {ipd, 0, SQL_DESC_ARRAY_SIZE, 1, ssHY091},
      {ipd, 0, SQL_DESC_TYPE, SQL_CHAR, ss07009},
      {ipd, 1, SQL_DESC_NAME, 0, ssHY009},
      {ipd, 1, SQL_DESC_INDICATOR_PTR, 0, ssHY091},
      {ipd, 1, SQL_DESC_PARAMETER_TYPE, SQL_PARAM_OUTPUT, ssSuccess},
      {ipd, 1, SQL_DESC_PARAMETER_TYPE, 3, ssHY105},
      {ird, 0, SQL_DESC_ROWS_PROCESSED_PTR, 0, ssSuccess},
      {ird, 0, SQL_DESC_ARRAY_SIZE, 1, ssHY016},
      {ird, 1, SQL_DESC_TYPE, SQL_CHAR, ssHY016},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Set(c.descriptors, c.number, c.field, Number(c.value)), c.state) << &c - cases;
  // The first case set the count to 3; the refused ones after it, -1 among them, must not have
  // changed it.
  EXPECT_EQ(ard.Count(), 3);
  EXPECT_EQ(Get(ard, 0, SQL_DESC_ALLOC_TYPE), SQL_DESC_ALLOC_AUTO);
  EXPECT_EQ(Get(ipd, 0, SQL_DESC_ARRAY_SIZE), 0);
  // Without a prepared text there are no columns to describe, so reading fails instead of giving
  // 0. The state checked next belongs to this very call.
  EXPECT_EQ(Get(ird, 0, SQL_DESC_COUNT), std::nullopt) << "no text yet";
  EXPECT_EQ(StateOf(ird), ssHY007);
}

TEST_F(Descriptors, NameParameters) {
  TIPDescriptors& parameters = Statement.IPD();
  SQLWCHAR name[] = {'l', 0xE4, 'n', 'g', 'e', 0};
  // The length is in bytes: 8 bytes are four characters of two bytes, so the final 'e' stays out
  // of the name.
  SQLSetDescFieldW(parameters.Handle(), 1, SQL_DESC_NAME, name, 8);
  EXPECT_EQ(parameters.Record(1)->Name, "läng");

  SQLWCHAR read[3];
  SQLINTEGER length = 0;
  // Four bytes hold one character and the terminator. The length still tells the whole name
  // without its terminator, 4 * 2 = 8.
  EXPECT_EQ(SQLGetDescFieldW(parameters.Handle(), 1, SQL_DESC_NAME, read, 4, &length), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(read[0], 'l');
  EXPECT_EQ(read[1], 0);
  EXPECT_EQ(length, 8) << "bytes";

  SQLSMALLINT characters = 0, nullable = 0;
  // Unlike SQLGetDescFieldW, this call counts in characters, both for the buffer of 3 and for the
  // length of 4 that it reports.
  EXPECT_EQ(SQLGetDescRecW(parameters.Handle(), 1, read, 3, &characters, nullptr, nullptr, nullptr, nullptr, nullptr,
                           &nullable),
            SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(characters, 4);
  EXPECT_EQ(nullable, SQL_NULLABLE);
  // Marking a parameter as unnamed erases the name it had.
  Set(parameters, 1, SQL_DESC_UNNAMED, Number(SQL_UNNAMED));
  EXPECT_EQ(parameters.Record(1)->Name, "");
}

TEST_F(Descriptors, AreCopied) {
  TAppDescriptors& copy = *Connection.Descriptors.Create(Connection);
  char value[20];
  SQLLEN length;
  SQLBindCol(Statement.Handle(), 2, SQL_C_CHAR, value, sizeof value, &length);
  Statement.ARD().ArraySize = 7;
  ASSERT_EQ(SQLCopyDesc(Statement.ARD().Handle(), copy.Handle()), SQL_SUCCESS);
  EXPECT_EQ(copy.Count(), 2);
  EXPECT_EQ(copy.ArraySize, 7);
  EXPECT_EQ(copy.Record(2)->DataPtr, value);
  EXPECT_EQ(copy.Record(2)->OctetLengthPtr, &length);
  EXPECT_EQ(copy.Record(2)->OctetLength(), 20);
  EXPECT_FALSE(copy.IsImplicit());
  // Copying a descriptor onto itself must not clear the records before they are read.
  EXPECT_EQ(SQLCopyDesc(copy.Handle(), copy.Handle()), SQL_SUCCESS);
  EXPECT_EQ(copy.Count(), 2);
  // The highest column number used here does not fit a signed 16-bit integer, so the count must
  // not turn negative on the way.
  SQLBindCol(Statement.Handle(), 65535, SQL_C_CHAR, value, sizeof value, &length);
  ASSERT_EQ(SQLCopyDesc(Statement.ARD().Handle(), copy.Handle()), SQL_SUCCESS);
  EXPECT_EQ(copy.Count(), 65535);

  // The error is reported on the target in both directions, even where the source, an IRD without
  // a prepared text, is the cause.
  EXPECT_EQ(SQLCopyDesc(copy.Handle(), Statement.IRD().Handle()), SQL_ERROR);
  EXPECT_EQ(StateOf(Statement.IRD()), ssHY016);
  EXPECT_EQ(SQLCopyDesc(Statement.IRD().Handle(), copy.Handle()), SQL_ERROR);
  EXPECT_EQ(StateOf(copy), ssHY007);
  EXPECT_EQ(SQLCopyDesc(&value, copy.Handle()), SQL_INVALID_HANDLE);
}
