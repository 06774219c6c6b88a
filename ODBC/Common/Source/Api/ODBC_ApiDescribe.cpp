// SQLNumResultCols, SQLDescribeCol, SQLColAttribute, SQLDescribeParam
#include "Api/ODBC_Call.h"
#include "Descriptors/ODBC_DescFields.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_Text.h"

using namespace odbc;

namespace {

// A statement has something to describe once it has a text, and while it does not wait for data.
void CheckDescribable(const TODBCStatement& statement) {
  statement.CheckState(TStates(ssInactive, ssNeedParamData, ssParamDataAvailable, ssNeedColumnData), TStates());
}

TIRDescriptors& DescribedResult(TODBCStatement& statement) {
  CheckDescribable(statement);
  statement.DescribeResult();
  return statement.IRD();
}

const TIRDesc& FindColumn(const TIRDescriptors& columns, SQLUSMALLINT number) {
  if (columns.Count() == 0) throw EODBCError(ss07005);
  const TIRDesc* column = columns.Record(number);
  if (!column) throw EODBCError(ss07009);
  return *column;
}

SQLRETURN DescribeColumn(SQLHSTMT handle, SQLUSMALLINT number, TTextOut name, SQLSMALLINT* nameLength,
                         SQLSMALLINT* type, SQLULEN* size, SQLSMALLINT* digits, SQLSMALLINT* nullable) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    const TIRDesc& column = FindColumn(DescribedResult(statement), number);
    statement.Diagnostics().Check(name.Write(column.Name, nameLength));
    Answer(type, column.ConciseType);
    Answer(size, column.ColumnSize);
    Answer(digits, column.Scale);
    Answer(nullable, column.Nullable);
  });
}

// The identifiers of ODBC 2.x that have another number since.
SQLSMALLINT CurrentFieldId(SQLUSMALLINT id) {
  switch (id) {
    case SQL_COLUMN_COUNT:
      return SQL_DESC_COUNT;
    case SQL_COLUMN_NAME:
      return SQL_DESC_NAME;
    case SQL_COLUMN_LENGTH:
      return SQL_DESC_LENGTH;
    case SQL_COLUMN_PRECISION:
      return SQL_DESC_PRECISION;
    case SQL_COLUMN_SCALE:
      return SQL_DESC_SCALE;
    case SQL_COLUMN_NULLABLE:
      return SQL_DESC_NULLABLE;
    default:
      return static_cast<SQLSMALLINT>(id);
  }
}

// Some applications ask for attributes that no standard defines. Their answers are the same for every column.
constexpr std::pair<SQLSMALLINT, SQLLEN> kForeignAttributes[] = {{1201, 256}, {1211, 0}, {1212, 0}};

SQLRETURN ColumnAttribute(SQLHSTMT handle, SQLUSMALLINT number, SQLUSMALLINT id, TTextOut text, SQLSMALLINT* length,
                          SQLLEN* value) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    const TIRDescriptors& columns = DescribedResult(statement);
    const SQLSMALLINT fieldId = CurrentFieldId(id);
    if (fieldId == SQL_DESC_COUNT) return Answer(value, columns.Count());

    const TIRDesc& column = FindColumn(columns, number);
    for (const auto& [foreignId, answer] : kForeignAttributes)
      if (fieldId == foreignId) return Answer(value, answer);
    const TDescField* field = FindDescField(fieldId);
    if (!field || !(field->Readers & frColAttribute)) throw EODBCError(ssHY091);
    if (field->Text)
      statement.Diagnostics().Check(text.Write(column.*field->Text, length));
    else
      Answer(value, column.*field->Number);
  });
}

}  // namespace

SQLRETURN SQL_API SQLNumResultCols(SQLHSTMT handle, SQLSMALLINT* count) {
  return Call<TODBCStatement>(handle,
                              [&](TODBCStatement& statement) { Answer(count, DescribedResult(statement).Count()); });
}

SQLRETURN SQL_API SQLDescribeColW(SQLHSTMT handle, SQLUSMALLINT number, SQLWCHAR* name, SQLSMALLINT capacity,
                                  SQLSMALLINT* length, SQLSMALLINT* type, SQLULEN* size, SQLSMALLINT* digits,
                                  SQLSMALLINT* nullable) {
  return DescribeColumn(handle, number, {name, capacity}, length, type, size, digits, nullable);
}
SQLRETURN SQL_API SQLDescribeCol(SQLHSTMT handle, SQLUSMALLINT number, SQLCHAR* name, SQLSMALLINT capacity,
                                 SQLSMALLINT* length, SQLSMALLINT* type, SQLULEN* size, SQLSMALLINT* digits,
                                 SQLSMALLINT* nullable) {
  return DescribeColumn(handle, number, {name, capacity}, length, type, size, digits, nullable);
}

SQLRETURN SQL_API SQLColAttributeW(SQLHSTMT handle, SQLUSMALLINT number, SQLUSMALLINT field, SQLPOINTER text,
                                   SQLSMALLINT capacity, SQLSMALLINT* length, SQLLEN* value) {
  return ColumnAttribute(handle, number, field, {static_cast<SQLWCHAR*>(text), capacity, luBytes}, length, value);
}
SQLRETURN SQL_API SQLColAttribute(SQLHSTMT handle, SQLUSMALLINT number, SQLUSMALLINT field, SQLPOINTER text,
                                  SQLSMALLINT capacity, SQLSMALLINT* length, SQLLEN* value) {
  return ColumnAttribute(handle, number, field, {static_cast<SQLCHAR*>(text), capacity, luBytes}, length, value);
}

// Texts take any number, but some applications allow theirs only the digits behind the point that are announced here:
// as many as a DECIMAL of every server can have.
constexpr SQLSMALLINT kDigitsOfTexts = 30;

SQLRETURN SQL_API SQLDescribeParam(SQLHSTMT handle, SQLUSMALLINT number, SQLSMALLINT* type, SQLULEN* size,
                                   SQLSMALLINT* digits, SQLSMALLINT* nullable) {
  return Call<TODBCStatement>(handle, [&](TODBCStatement& statement) {
    CheckDescribable(statement);
    if (number == 0 || number > statement.ParameterCount()) throw EODBCError(ss07009);
    // The application may have shortened the descriptor: Change brings the record back.
    TIPDesc& parameter = statement.IPD().Change(number);
    if (parameter.ConciseType() == SQL_UNKNOWN_TYPE) {
      // The server does not tell the types of parameters. Any value can travel as a text.
      parameter.SetConciseType(SQL_WVARCHAR);
      parameter.SetLength(kUnknownTextSize);
    }
    const SQLSMALLINT conciseType = parameter.ConciseType();
    Answer(type, GetConciseTypeByVer(conciseType, statement.Connection().Behavior()));
    Answer(size, IsNumber(conciseType) ? parameter.Precision() : parameter.Length());
    Answer(digits, HasSeconds(conciseType)       ? parameter.Precision()
                   : IsTextOrBinary(conciseType) ? kDigitsOfTexts
                                                 : parameter.Scale());
    Answer(nullable, SQL_NULLABLE);
  });
}
