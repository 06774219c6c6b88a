// SQLSetStmtAttr and SQLGetStmtAttr.
#include "Handles.h"

using namespace odbc;

namespace {

// Sets statement attributes through the ODBC functions and checks the resulting state and the
// value read back. Set returns the state that the statement holds after the call, and Get returns
// the value as an integer that can also hold a pointer, so numbers, buffers and descriptor handles
// go through the same two helpers. The tests go from plain round trips to cursor attributes that
// change one another, refused values, and application descriptors that are shared, replaced and
// freed.
struct StatementAttributes : THandles {
  // The state says more than the return code: it tells a value replaced with a warning (01S02)
  // from the different kinds of refusal.
  TSQLState Set(SQLINTEGER attribute, SQLPOINTER value) {
    SQLSetStmtAttr(Statement.Handle(), attribute, value, 0);
    return StateOf(Statement);
  }
  SQLULEN Get(SQLINTEGER attribute) {
    // A filler that no test expects. If the driver wrote nothing, or only 32 bits of a 64-bit
    // value, the rest of the pattern would spoil the comparison.
    SQLULEN value = 0xDEADBEEFDEADBEEF;
    SQLGetStmtAttr(Statement.Handle(), attribute, &value, 0, nullptr);
    return value;
  }
};

}  // namespace

TEST_F(StatementAttributes, AreReadAsTheyWereSet) {
  // Left uninitialised, since only its address is stored and compared.
  char pointed[8];
  const struct {
    SQLINTEGER attribute;
    SQLPOINTER value;
  } cases[] = {
      {SQL_ATTR_QUERY_TIMEOUT, Number(30)},         {SQL_ATTR_MAX_ROWS, Number(5)},
      {SQL_ATTR_RETRIEVE_DATA, Number(SQL_RD_OFF)}, {SQL_ATTR_USE_BOOKMARKS, Number(SQL_UB_VARIABLE)},
      {SQL_ATTR_METADATA_ID, Number(SQL_TRUE)},     {SQL_ATTR_FETCH_BOOKMARK_PTR, pointed},
      {SQL_ATTR_ROW_ARRAY_SIZE, Number(100000)},    {SQL_ROWSET_SIZE, Number(20)},
      {SQL_ATTR_ROW_BIND_TYPE, Number(48)},         {SQL_ATTR_ROW_BIND_OFFSET_PTR, pointed},
      {SQL_ATTR_ROW_OPERATION_PTR, pointed},        {SQL_ATTR_ROW_STATUS_PTR, pointed},
      {SQL_ATTR_ROWS_FETCHED_PTR, pointed},         {SQL_ATTR_PARAMSET_SIZE, Number(10)},
      {SQL_ATTR_PARAM_BIND_TYPE, Number(24)},       {SQL_ATTR_PARAM_BIND_OFFSET_PTR, pointed},
      {SQL_ATTR_PARAM_OPERATION_PTR, pointed},      {SQL_ATTR_PARAM_STATUS_PTR, pointed},
      {SQL_ATTR_PARAMS_PROCESSED_PTR, pointed},
  };
  // All attributes are set before the first is read, so one that overwrote another would be
  // noticed: SQL_ATTR_ROW_ARRAY_SIZE has to keep 100000 although SQL_ROWSET_SIZE is set to 20
  // after it.
  for (const auto& c : cases) EXPECT_EQ(Set(c.attribute, c.value), ssSuccess) << c.attribute;
  for (const auto& c : cases) EXPECT_EQ(Get(c.attribute), reinterpret_cast<SQLULEN>(c.value)) << c.attribute;
}

TEST_F(StatementAttributes, OfTheCursorFollowEachOther) {
  const struct {
    SQLINTEGER attribute;
    SQLULEN value;
    // What the three cursor attributes must read after the step, whichever of them was set.
    SQLULEN type, scrollable, sensitivity;
  } steps[] = {
      {SQL_ATTR_CURSOR_SCROLLABLE, SQL_SCROLLABLE, SQL_CURSOR_STATIC, SQL_SCROLLABLE, SQL_INSENSITIVE},
      {SQL_ATTR_CURSOR_SENSITIVITY, SQL_SENSITIVE, SQL_CURSOR_DYNAMIC, SQL_SCROLLABLE, SQL_SENSITIVE},
      {SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_KEYSET_DRIVEN, SQL_CURSOR_KEYSET_DRIVEN, SQL_SCROLLABLE, SQL_SENSITIVE},
      {SQL_ATTR_CURSOR_SENSITIVITY, SQL_SENSITIVE, SQL_CURSOR_KEYSET_DRIVEN, SQL_SCROLLABLE, SQL_SENSITIVE},
      {SQL_ATTR_CURSOR_SENSITIVITY, SQL_UNSPECIFIED, SQL_CURSOR_KEYSET_DRIVEN, SQL_SCROLLABLE, SQL_SENSITIVE},
      {SQL_ATTR_CURSOR_SCROLLABLE, SQL_NONSCROLLABLE, SQL_CURSOR_FORWARD_ONLY, SQL_NONSCROLLABLE, SQL_INSENSITIVE},
  };
  // The steps build on each other, so their order matters. Asking for sensitivity turns the static
  // cursor into a dynamic one, but leaves a keyset-driven one alone, as that is sensitive already.
  // SQL_UNSPECIFIED changes nothing, and SQL_NONSCROLLABLE brings back a forward-only, insensitive
  // cursor.
  for (const auto& step : steps) {
    EXPECT_EQ(Set(step.attribute, Number(step.value)), ssSuccess);
    EXPECT_EQ(Get(SQL_ATTR_CURSOR_TYPE), step.type);
    EXPECT_EQ(Get(SQL_ATTR_CURSOR_SCROLLABLE), step.scrollable);
    EXPECT_EQ(Get(SQL_ATTR_CURSOR_SENSITIVITY), step.sensitivity);
  }
}

TEST_F(StatementAttributes, AreRefusedWithTheirState) {
  const struct {
    SQLINTEGER attribute;
    SQLULEN value;
    // HY024 refuses the value, HYC00 an attribute or option that is not supported, and HY017 a
    // change of the implementation's own row descriptor.
    TSQLState state;
  } cases[] = {
      {SQL_ATTR_CURSOR_TYPE, 4, ssHY024},
      {SQL_ATTR_CURSOR_SENSITIVITY, 3, ssHY024},
      {SQL_ATTR_CONCURRENCY, 0, ssHY024},
      {SQL_ATTR_CONCURRENCY, SQL_CONCUR_LOCK, ssSuccess},
      {SQL_ATTR_USE_BOOKMARKS, 3, ssHY024},
      {SQL_ATTR_MAX_LENGTH, 100, ss01S02},
      {SQL_ATTR_ASYNC_ENABLE, SQL_ASYNC_ENABLE_ON, ssHYC00},
      {SQL_ATTR_IMP_ROW_DESC, 0, ssHY017},
      {4711, 0, ssHYC00},
  };
  for (const auto& c : cases) EXPECT_EQ(Set(c.attribute, Number(c.value)), c.state) << c.attribute;
  // Success does not mean that the value was taken: SQL_CONCUR_LOCK was accepted and still reads
  // as read-only. The length of 100 gave 01S02 and reads as 0, no limit.
  EXPECT_EQ(Get(SQL_ATTR_CONCURRENCY), SQL_CONCUR_READ_ONLY);
  EXPECT_EQ(Get(SQL_ATTR_MAX_LENGTH), 0);
  EXPECT_EQ(SQLGetStmtAttr(Statement.Handle(), SQL_ATTR_MAX_ROWS, nullptr, 0, nullptr), SQL_ERROR);
  EXPECT_EQ(StateOf(Statement), ssHY009);
  // A row number needs an open cursor, and nothing has been executed here.
  Get(SQL_ATTR_ROW_NUMBER);
  EXPECT_EQ(StateOf(Statement), ss24000);
}

TEST_F(StatementAttributes, PutExplicitDescriptorsInPlace) {
  // The implicit row descriptor of the statement, kept so that later steps can put it back and
  // compare with it.
  auto own = reinterpret_cast<SQLHANDLE>(Get(SQL_ATTR_APP_ROW_DESC));
  TODBCStatement& other = *Connection.Statements.Create(Connection);
  TAppDescriptors& shared = *Connection.Descriptors.Create(Connection);
  TODBCConnection& elsewhere = *Environment.Connections.Create(Environment);

  // Implicit descriptors, whether of another statement or of this one's parameters, give HY017. An
  // explicit one must belong to the same connection, or the answer is HY024.
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, other.ARD().Handle()), ssHY017);
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, Statement.APD().Handle()), ssHY017);
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, elsewhere.Descriptors.Create(elsewhere)->Handle()), ssHY024);
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, &own), ssHY024) << "no handle at all";
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, shared.Handle()), ssSuccess);
  EXPECT_EQ(Get(SQL_ATTR_APP_ROW_DESC), reinterpret_cast<SQLULEN>(shared.Handle()));
  // The statement's own implicit descriptor is the exception to HY017: it can be put back by its
  // handle or, as below, by a null pointer.
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, own), ssSuccess);
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, shared.Handle()), ssSuccess);
  EXPECT_EQ(Set(SQL_ATTR_APP_ROW_DESC, nullptr), ssSuccess);
  EXPECT_EQ(&Statement.ARD(), own);

  Set(SQL_ATTR_APP_ROW_DESC, shared.Handle());
  // One descriptor now serves in three places. Freeing it has to bring each of them back to its
  // own implicit descriptor, or they would keep a pointer to freed memory.
  other.SetARD(&shared);
  other.SetAPD(&shared);
  SQLFreeHandle(SQL_HANDLE_DESC, shared.Handle());
  EXPECT_EQ(&Statement.ARD(), own);
  EXPECT_EQ(&other.ARD(), &other.OwnARD());
  EXPECT_EQ(&other.APD(), &other.OwnAPD());
}
