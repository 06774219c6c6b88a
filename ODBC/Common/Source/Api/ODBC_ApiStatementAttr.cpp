// SQLGetStmtAttr, SQLSetStmtAttr
#include <algorithm>

#include "Api/ODBC_Call.h"
#include "Base/Bytes.h"
#include "Handles/ODBC_Connection.h"

using namespace odbc;

namespace {

using S = TODBCStatement;
using V = SQLULEN;  // every value travels as 64 bits, whether a number or a pointer

// The getter of an attribute that can be set but not read. The signature is that of
// TAttribute::Get, so the function can stand in the table as it is.
V Unsupported(S&) {
  throw EODBCError(ssHYC00);
}
void Refuse(S&, V) {
  throw EODBCError(ssHYC00);
}
V Nothing(S&) {
  return 0;
}
void Ignore(S&, V) {}

// Attributes of the cursor belong to the result that a prepared or executed statement already has.
void CheckBeforePrepare(const S& statement) {
  // The states are compared by their order. A statement that was executed or has gone further gets
  // 24000. What is left above ssSqlParsed is prepared but not executed and gets HY011. The other
  // way round, the wider test would catch the executed ones too.
  if (statement.State() >= ssExecuted) throw EODBCError(ss24000);
  if (statement.State() > ssSqlParsed) throw EODBCError(ssHY011);
}

// Serves both directions: the setter looks for Value, the getter for Type. Each type that can get
// into CursorType needs a row here.
constexpr struct TCursorValue {
  V Value;
  TCursorType Type;
} kCursorTypes[] = {{SQL_CURSOR_FORWARD_ONLY, ctForwardOnly},
                    {SQL_CURSOR_STATIC, ctStatic},
                    {SQL_CURSOR_KEYSET_DRIVEN, ctKeysetDriven},
                    {SQL_CURSOR_DYNAMIC, ctDynamic}};

V GetCursorType(S& statement) {
  // The result of the search is used without a look at the end of the table, which holds as long
  // as CursorType has one of the four types above.
  return std::ranges::find(kCursorTypes, statement.CursorType, &TCursorValue::Type)->Value;
}

void SetCursorType(S& statement, V value) {
  CheckBeforePrepare(statement);
  const auto found = std::ranges::find(kCursorTypes, value, &TCursorValue::Value);
  if (found == std::end(kCursorTypes)) throw EODBCError(ssHY024);
  statement.CursorType = found->Type;
}

void SetScrollable(S& statement, V value) {
  CheckBeforePrepare(statement);
  // V has no sign, so this one bound leaves just 0 and 1.
  if (value > SQL_SCROLLABLE) throw EODBCError(ssHY024);
  // Asking for a scrollable cursor raises a forward-only one to static. A keyset or dynamic cursor
  // scrolls already and stays what it is.
  if (value == SQL_NONSCROLLABLE)
    statement.CursorType = ctForwardOnly;
  else if (statement.CursorType == ctForwardOnly)
    statement.CursorType = ctStatic;
}

V GetSensitivity(S& statement) {
  // Rests on the order of TCursorType: the types up to ctStatic do not see later changes of the
  // data, those after it do.
  return statement.CursorType <= ctStatic ? SQL_INSENSITIVE : SQL_SENSITIVE;
}

void SetSensitivity(S& statement, V value) {
  CheckBeforePrepare(statement);
  if (value > SQL_SENSITIVE) throw EODBCError(ssHY024);
  // SQL_UNSPECIFIED passes the check above and changes nothing. SQL_INSENSITIVE makes even a
  // forward-only cursor static, after which SQL_ATTR_CURSOR_SCROLLABLE reads as true.
  // SQL_SENSITIVE keeps a keyset cursor and turns the types up to ctStatic into dynamic.
  if (value == SQL_INSENSITIVE) statement.CursorType = ctStatic;
  if (value == SQL_SENSITIVE && statement.CursorType <= ctStatic) statement.CursorType = ctDynamic;
}

// Any concurrency is accepted: rows are never locked.
void CheckConcurrency(S& statement, V value) {
  CheckBeforePrepare(statement);
  // The value is checked but not kept: reading the attribute answers SQL_CONCUR_READ_ONLY whatever
  // was set.
  if (value < SQL_CONCUR_READ_ONLY || value > SQL_CONCUR_VALUES) throw EODBCError(ssHY024);
}

void SetMaxRows(S& statement, V value) {
  // The limit is stored in every state. From ssFetching on, the call adds the warning 01S02 but
  // keeps the new value.
  statement.RecordSet().MaxRows = value;
  if (statement.State() >= ssFetching) statement.Diagnostics().Add(ss01S02);
}

void SetUseBookmarks(S& statement, V value) {
  switch (value) {
    case SQL_UB_OFF:
      statement.UseBookmarks = ubOff;
      // Column 0 is the bookmark column, so its binding goes together with the bookmarks. The two
      // other modes leave the bindings alone.
      return statement.ARD().Unbind(0);
    case SQL_UB_ON:
      statement.UseBookmarks = ubOn;
      return;
    case SQL_UB_VARIABLE:
      statement.UseBookmarks = ubVariable;
      return;
    default:
      throw EODBCError(ssHY024);
  }
}

V GetRowNumber(S& statement) {
  // There is a current row in this one state only. The states before it and after it get 24000
  // alike.
  if (statement.State() != ssFetching) throw EODBCError(ss24000);
  return statement.Cursor().GetPosition();
}

// The descriptor behind the value: an explicit one of the same connection, or the statement's own. Nothing behind 0,
// which puts the statement's own back.
TAppDescriptors* FindDescriptors(S& statement, const TAppDescriptors& own, V value) {
  // A null pointer stands for the statement's own descriptor. The order of the tests below counts:
  // the handle must be known before it can be asked whether it is implicit and whose connection it
  // has.
  if (value == 0) return nullptr;
  auto* descriptors = TODBCObject::Find<TODBCDescriptors>(reinterpret_cast<SQLHANDLE>(value));
  if (!descriptors) throw EODBCError(ssHY024);
  // An implicit descriptor belongs to one statement, so only this statement's own of the same role
  // may come back. This also turns away the implementation descriptors before the unchecked cast
  // at the end, since those that an application allocates are application descriptors.
  if (descriptors->IsImplicit() && descriptors != &own) throw EODBCError(ssHY017);
  if (&descriptors->Connection() != &statement.Connection()) throw EODBCError(ssHY024);
  return static_cast<TAppDescriptors*>(descriptors);
}

void RefuseDescriptor(S&, V) {
  throw EODBCError(ssHY017);
}

// Every row of the table fills both pointers, with Nothing, Ignore or a refusing function where
// there is nothing to do, so the callers need no test for null. Plain function pointers allow
// lambdas without captures and keep the table constexpr.
struct TAttribute {
  SQLINTEGER Id;
  V (*Get)(S&);
  void (*Set)(S&, V);
};

// An attribute that is a header field of one of the statement's descriptors.
template <auto Descriptors, auto Field>
constexpr TAttribute Header(SQLINTEGER id) {
  // Descriptors is a member function of the statement and Field a data member of what it returns.
  // The field has to be a pointer or an SQLULEN: reinterpret_cast does not compile between
  // integers of different types. The descriptor is asked for at each access, so no replaced one is
  // held on to.
  return {id, [](S& s) { return reinterpret_cast<V>((s.*Descriptors)().*Field); },
          [](S& s, V value) {
            auto& field = (s.*Descriptors)().*Field;
            field = reinterpret_cast<std::remove_reference_t<decltype(field)>>(value);
          }};
}

// Goes through BindType and SetBindType instead of the field. The value is cast to the signed
// SQLLEN.
template <auto Descriptors>
constexpr TAttribute BindType(SQLINTEGER id) {
  return {id, [](S& s) -> V { return (s.*Descriptors)().BindType(); },
          [](S& s, V value) { (s.*Descriptors)().SetBindType(static_cast<SQLLEN>(value)); }};
}

template <auto Descriptors>
V Handle(S& statement) {
  return reinterpret_cast<V>((statement.*Descriptors)().Handle());
}

using D = TODBCDescriptors;

// The first row with a matching id wins, so an id may stand here once only. SQL_ATTR_MAX_LENGTH is
// accepted with a warning and reads as 0. SQL_ATTR_ROW_ARRAY_SIZE and SQL_ROWSET_SIZE are separate
// fields, because the latter counts for SQLExtendedFetch alone. For SQL_ATTR_METADATA_ID and
// SQL_ATTR_RETRIEVE_DATA, any value but the one compared with means off.
constexpr TAttribute kAttributes[] = {
    {SQL_ATTR_QUERY_TIMEOUT, [](S& s) { return s.QueryTimeout; },
     [](S& s, V value) { s.QueryTimeout = static_cast<SQLUINTEGER>(value); }},
    {SQL_ATTR_MAX_ROWS, [](S& s) { return s.RecordSet().MaxRows; }, SetMaxRows},
    {SQL_ATTR_MAX_LENGTH, Nothing, [](S& s, V) { s.Diagnostics().Add(ss01S02); }},
    {SQL_ATTR_NOSCAN, Nothing, Ignore},
    {SQL_ATTR_METADATA_ID, [](S& s) -> V { return s.MetadataId; },
     [](S& s, V value) { s.MetadataId = value == SQL_TRUE; }},
    {SQL_ATTR_ENABLE_AUTO_IPD, Nothing, Refuse},

    {SQL_ATTR_CURSOR_TYPE, GetCursorType, SetCursorType},
    {SQL_ATTR_CURSOR_SCROLLABLE, [](S& s) -> V { return s.CursorType != ctForwardOnly; }, SetScrollable},
    {SQL_ATTR_CURSOR_SENSITIVITY, GetSensitivity, SetSensitivity},
    {SQL_ATTR_CONCURRENCY, [](S&) -> V { return SQL_CONCUR_READ_ONLY; }, CheckConcurrency},
    {SQL_ATTR_SIMULATE_CURSOR, Nothing, [](S& s, V) { CheckBeforePrepare(s); }},
    {SQL_ATTR_KEYSET_SIZE, Nothing, Refuse},
    {SQL_ATTR_RETRIEVE_DATA, [](S& s) -> V { return s.RetrieveData; },
     [](S& s, V value) { s.RetrieveData = value == SQL_RD_ON; }},
    {SQL_ATTR_USE_BOOKMARKS, [](S& s) -> V { return static_cast<V>(s.UseBookmarks); }, SetUseBookmarks},
    {SQL_ATTR_FETCH_BOOKMARK_PTR, [](S& s) { return reinterpret_cast<V>(s.FetchBookmarkPtr); },
     [](S& s, V value) { s.FetchBookmarkPtr = reinterpret_cast<SQLPOINTER>(value); }},
    {SQL_ATTR_ROW_NUMBER, GetRowNumber, Refuse},

    Header<&S::ARD, &D::ArraySize>(SQL_ATTR_ROW_ARRAY_SIZE),
    Header<&S::ARD, &D::RowsetSize>(SQL_ROWSET_SIZE),
    Header<&S::ARD, &D::BindOffsetPtr>(SQL_ATTR_ROW_BIND_OFFSET_PTR),
    Header<&S::ARD, &D::ArrayStatusPtr>(SQL_ATTR_ROW_OPERATION_PTR),
    Header<&S::IRD, &D::ArrayStatusPtr>(SQL_ATTR_ROW_STATUS_PTR),
    Header<&S::IRD, &D::RowsProcessedPtr>(SQL_ATTR_ROWS_FETCHED_PTR),
    BindType<&S::ARD>(SQL_ATTR_ROW_BIND_TYPE),
    Header<&S::APD, &D::ArraySize>(SQL_ATTR_PARAMSET_SIZE),
    Header<&S::APD, &D::BindOffsetPtr>(SQL_ATTR_PARAM_BIND_OFFSET_PTR),
    Header<&S::APD, &D::ArrayStatusPtr>(SQL_ATTR_PARAM_OPERATION_PTR),
    Header<&S::IPD, &D::ArrayStatusPtr>(SQL_ATTR_PARAM_STATUS_PTR),
    Header<&S::IPD, &D::RowsProcessedPtr>(SQL_ATTR_PARAMS_PROCESSED_PTR),
    BindType<&S::APD>(SQL_ATTR_PARAM_BIND_TYPE),

    {SQL_ATTR_APP_ROW_DESC, Handle<&S::ARD>, [](S& s, V value) { s.SetARD(FindDescriptors(s, s.OwnARD(), value)); }},
    {SQL_ATTR_APP_PARAM_DESC, Handle<&S::APD>,
     [](S& s, V value) { s.SetAPD(FindDescriptors(s, s.OwnAPD(), value)); }},
    {SQL_ATTR_IMP_ROW_DESC, Handle<&S::IRD>, RefuseDescriptor},
    {SQL_ATTR_IMP_PARAM_DESC, Handle<&S::IPD>, RefuseDescriptor},

    // Asked for and set by some applications, defined by no standard.
    {1227, Unsupported, Ignore},
    {1228, Unsupported, Ignore},
    {1230, Nothing, Ignore},
};

// Must be called within the body of Call, which makes a record of the exception for an unknown id.
const TAttribute& Find(SQLINTEGER id) {
  const auto found = std::ranges::find(kAttributes, id, &TAttribute::Id);
  if (found == std::end(kAttributes)) throw EODBCError(ssHYC00);
  return *found;
}

SQLRETURN GetAttribute(SQLHSTMT handle, SQLINTEGER id, SQLPOINTER value) {
  return Call<S>(handle, [&](S& statement) {
    if (!value) throw EODBCError(ssHY009);
    // The getter runs before the write, so the application's buffer stays untouched when it
    // throws. The full width of V is written whichever attribute is asked for, and the buffer must
    // have room for it.
    kelvorn::Store<V>(value, Find(id).Get(statement));
  });
}

SQLRETURN SetAttribute(SQLHSTMT handle, SQLINTEGER id, SQLPOINTER value) {
  // The pointer itself is the value and is not followed here. Null is no error: it is the number
  // 0, or it takes away a status array or an offset.
  return Call<S>(handle, [&](S& statement) { Find(id).Set(statement, reinterpret_cast<V>(value)); });
}

}  // namespace

// No attribute in the table is a text, so the wide and the narrow function are the same and both
// lengths go unused.
SQLRETURN SQL_API SQLGetStmtAttrW(SQLHSTMT handle, SQLINTEGER id, SQLPOINTER value, SQLINTEGER, SQLINTEGER*) {
  return GetAttribute(handle, id, value);
}
SQLRETURN SQL_API SQLGetStmtAttr(SQLHSTMT handle, SQLINTEGER id, SQLPOINTER value, SQLINTEGER, SQLINTEGER*) {
  return GetAttribute(handle, id, value);
}

SQLRETURN SQL_API SQLSetStmtAttrW(SQLHSTMT handle, SQLINTEGER id, SQLPOINTER value, SQLINTEGER) {
  return SetAttribute(handle, id, value);
}
SQLRETURN SQL_API SQLSetStmtAttr(SQLHSTMT handle, SQLINTEGER id, SQLPOINTER value, SQLINTEGER) {
  return SetAttribute(handle, id, value);
}
