// The settings of a connection handle by their codes.
#include "Handles.h"
#include "Support/MessageOf.h"
#include "Support/TestServer.h"

using namespace odbc;
using namespace rynx;

using ConnectionProperties = THandles;

// The rows run in order on one connection, so a row finds what the row before it has set. The
// second row shows why this matters: the first has left False, yet "perhaps", which is no boolean,
// reads back as True. A text that can't be understood therefore doesn't keep the former value.
TEST_F(ConnectionProperties, TakeValuesByRulesOfTheirOwn) {
  const struct {
    TPropertyCode Code;
    Variant Given;
    const char* Read;
  } kCases[] = {
      {propAllowNullStringsInMetadata, "0", "False"},
      {propAllowNullStringsInMetadata, "perhaps", "True"},
      {propEmptyStringsAsNullInMetadata, "perhaps", "False"},
      {propMappingTimeStampAsVarChar, "true", "True"},
      {propReadOnlyConnection, "perhaps", "False"},
      {propDescription, "a note", ""},
      {propMinSmartFetchRows, 7, "25"},
      {propStringTypes, 2, "2"},
      {propCommandTimeout, "9", "9"},
      {propTimeKind, 1, "1"},
  };
  for (const auto& c : kCases) {
    Connection.SetProp(c.Code, c.Given);
    EXPECT_EQ(Connection.GetProp(c.Code).ToText(), c.Read) << static_cast<int>(c.Code);
  }
  // Some codes refuse instead of falling back to another value: a bad version raises an error with
  // a message, and propFetchAll fails an assertion.
  EXPECT_EQ(MessageOf([&] { Connection.SetProp(propODBCBehavior, 4); }), "Invalid ODBC version");
  EXPECT_THROW(Connection.SetProp(propFetchAll, true), EAssertionFailed);
}

TEST_F(ConnectionProperties, OpenAConnection) {
  Connection.SetProp(propServer, TestServer().Host);
  Connection.SetProp(propPort, TestServer().Port);
  Connection.SetProp(propUsername, TestServer().User);
  Connection.SetProp(propPassword, TestServer().Password);
  Connection.SetProp(propReadOnlyConnection, "True");
  Connection.SetProp(propCheckBackslashes, true);
  // The connection is opened from its own attributes, without a connection string, so the
  // properties set above have to arrive there. The server's answer proves it for the read-only
  // setting.
  Connection.Connect(Connection.Attributes());
  EXPECT_EQ(Connection.Engine.SingleValue("SELECT @@tx_read_only"), "1");
  EXPECT_EQ(Connection.GetProp(propCheckBackslashes).ToBool(), true);
}
