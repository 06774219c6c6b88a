// SQLAllocHandle, SQLFreeHandle, SQLGetEnvAttr, SQLSetEnvAttr, SQLGetFunctions, ConfigDSNW
#include <algorithm>

#include "Api/ODBC_Call.h"
#include "Base/Bytes.h"
#include "Handles/ODBC_Environment.h"

using namespace odbc;

namespace {

// There is no parent handle to keep a diagnostic record, so this works without Call and reports
// failure by SQL_ERROR alone. The new object belongs to the application until SQLFreeHandle
// deletes it.
SQLRETURN AllocEnvironment(SQLHANDLE* output) {
  if (!output) return SQL_ERROR;
  try {
    *output = (new TODBCEnvironment)->Handle();
    return SQL_SUCCESS;
  } catch (const std::exception&) {
    return SQL_ERROR;
  }
}

// Creates a child of the input handle. What goes wrong inside is a matter of memory.
template <class THandle, class TCreate>
SQLRETURN AllocChild(SQLHANDLE input, SQLHANDLE* output, TCreate&& create) {
  return Call<THandle>(input, [&](THandle& parent) {
    // Checked before create runs, otherwise a child would exist whose handle nobody receives.
    if (!output) throw EODBCError(ssHY009);
    try {
      *output = create(parent)->Handle();
    } catch (const EODBCError&) {
      // Lets the errors of the create functions, such as HY010 or 08003, pass with their own
      // SQLSTATE instead of becoming HY013.
      throw;
    } catch (const std::exception&) {
      throw EODBCError(ssHY013);
    }
  });
}

// Returns its argument so that the check can stand in front of the member access: a connection
// that is not open gives 08003 before a statement or descriptor is created.
TODBCConnection& Connected(TODBCConnection& connection) {
  if (!connection.IsConnected()) throw EODBCError(ss08003);
  return connection;
}

}  // namespace

SQLRETURN SQL_API SQLAllocHandle(SQLSMALLINT type, SQLHANDLE input, SQLHANDLE* output) {
  switch (type) {
    case SQL_HANDLE_ENV:
      return AllocEnvironment(output);
    case SQL_HANDLE_DBC:
      return AllocChild<TODBCEnvironment>(input, output, [](TODBCEnvironment& environment) {
        // A Version of 0 means that the application has not declared its ODBC version yet;
        // SQLSetEnvAttr must come before the first connection handle.
        if (environment.Version == 0) throw EODBCError(ssHY010);
        return environment.Connections.Create(environment);
      });
    case SQL_HANDLE_STMT:
      return AllocChild<TODBCConnection>(input, output, [](TODBCConnection& connection) {
        return Connected(connection).Statements.Create(connection);
      });
    case SQL_HANDLE_DESC:
      return AllocChild<TODBCConnection>(input, output, [](TODBCConnection& connection) {
        // Descriptors made here are explicit ones, owned by the connection and released through
        // the same collection in SQLFreeHandle.
        return Connected(connection).Descriptors.Create(connection);
      });
    default:
      // An unknown type leaves open what the input handle is, so no record can be attached to it.
      return SQL_ERROR;
  }
}

SQLRETURN SQL_API SQLFreeHandle(SQLSMALLINT type, SQLHANDLE handle) {
  switch (type) {
    case SQL_HANDLE_ENV:
      // The counterpart of the new in AllocEnvironment; the other kinds of handle are released
      // through their parent.
      return Free<TODBCEnvironment>(handle, [](TODBCEnvironment* environment) { delete environment; });
    case SQL_HANDLE_DBC:
      return Free<TODBCConnection>(
          handle, [](TODBCConnection* connection) { connection->Environment().Connections.Free(connection); });
    case SQL_HANDLE_STMT:
      return Free<TODBCStatement>(handle, [](TODBCStatement* statement) { statement->Connection().Free(statement); });
    case SQL_HANDLE_DESC:
      // Implicit descriptors belong to their statement and cannot be freed by the application, so
      // they get HY017. When Find returns null, the handle goes on to Free, which has to judge it.
      if (auto* descriptors = TODBCObject::Find<TODBCDescriptors>(handle); descriptors && descriptors->IsImplicit())
        return Call<TODBCDescriptors>(handle, [](TODBCDescriptors&) { throw EODBCError(ssHY017); });
      return Free<TODBCDescriptors>(handle, [](TODBCDescriptors* descriptors) {
        // The cast relies on the check above, which has already turned the implicit descriptors
        // away.
        descriptors->Connection().Descriptors.Free(static_cast<TAppDescriptors*>(descriptors));
      });
    default:
      return SQL_ERROR;
  }
}

// The supported attributes are 32-bit integers, so capacity and length have no use and stay
// unnamed.
SQLRETURN SQL_API SQLGetEnvAttr(SQLHENV handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER, SQLINTEGER*) {
  constexpr SQLINTEGER kAppUnicodeType = 1065;  // asked by driver managers
  return Call<TODBCEnvironment>(handle, [&](TODBCEnvironment& environment) {
    if (!value) throw EODBCError(ssHY009);
    switch (attribute) {
      case SQL_ATTR_ODBC_VERSION:
        return kelvorn::Store<SQLINTEGER>(value, environment.Version);
      case SQL_ATTR_CP_MATCH:
        return kelvorn::Store<SQLINTEGER>(value, SQL_CP_STRICT_MATCH);
      case SQL_ATTR_OUTPUT_NTS:
      case kAppUnicodeType:
        return kelvorn::Store<SQLINTEGER>(value, SQL_TRUE);
      default:
        throw EODBCError(ssHYC00);
    }
  });
}

SQLRETURN SQL_API SQLSetEnvAttr(SQLHENV handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER) {
  return Call<TODBCEnvironment>(handle, [&](TODBCEnvironment& environment) {
    switch (attribute) {
      case SQL_ATTR_ODBC_VERSION:
        // The number travels in the pointer itself and is not read from an address: SQL_OV_ODBC3
        // arrives as the pointer value 3. SQLGetEnvAttr, in contrast, writes through its pointer.
        environment.Version = static_cast<int>(reinterpret_cast<intptr_t>(value));
        if (environment.Version != SQL_OV_ODBC2 && environment.Version != SQL_OV_ODBC3 &&
            environment.Version != SQL_OV_ODBC3_80)
          throw EODBCError(ssHY024);
        return;
      case SQL_ATTR_CP_MATCH:
      // Accepted without effect: SQLGetEnvAttr goes on answering SQL_CP_STRICT_MATCH and SQL_TRUE
      // whatever was set.
      case SQL_ATTR_OUTPUT_NTS:
        return;
      default:
        throw EODBCError(ssHYC00);
    }
  });
}

namespace {

// The functions that SQLGetFunctions answers for, as ranges of their numbers.
constexpr struct {
  // Both ends belong to the range, so a single function has the same number twice. The list must
  // be kept in step with the exported functions, since nothing derives it from them.
  SQLUSMALLINT First, Last;
} kFunctions[] = {{4, 9},   {11, 13}, {16, 21}, {24, 24}, {40, 41}, {43, 45},     {47, 49},     {52, 54},
                  {56, 56}, {58, 63}, {65, 68}, {70, 70}, {72, 72}, {1001, 1012}, {1014, 1014}, {1016, 1021}};

// With the range from 4 to 9, both 4 and 9 are found, while 10 falls into the gap before 11.
bool IsSupported(SQLUSMALLINT function) {
  return std::any_of(std::begin(kFunctions), std::end(kFunctions),
                     [&](const auto& range) { return range.First <= function && function <= range.Last; });
}

}  // namespace

SQLRETURN SQL_API SQLGetFunctions(SQLHDBC handle, SQLUSMALLINT function, SQLUSMALLINT* supported) {
  constexpr SQLUSMALLINT kOdbc2Functions = 100;
  return Call<TODBCConnection>(handle, [&](TODBCConnection&) {
    if (!supported) throw EODBCError(ssHY009);
    // The size of the application's buffer follows from the function number: a bitmap, an array of
    // 100 flags or a single flag.
    if (function == SQL_API_ODBC3_ALL_FUNCTIONS) {
      // The loop below sets bits and clears none, so the map has to start from zero.
      std::fill_n(supported, SQL_API_ODBC3_ALL_FUNCTIONS_SIZE, 0);
      // A function has one bit in an array of 16-bit words. Number 1001 goes to word 1001 / 16 =
      // 62, bit 1001 % 16 = 9.
      for (const auto& range : kFunctions)
        for (SQLUSMALLINT id = range.First; id <= range.Last; ++id)
          // Cursor names are refused: applications that read the whole map learn it here.
          if (id != SQL_API_SQLGETCURSORNAME && id != SQL_API_SQLSETCURSORNAME)
            supported[id / 16] = static_cast<SQLUSMALLINT>(supported[id / 16] | 1 << id % 16);
    } else if (function == SQL_API_ALL_FUNCTIONS) {
      // The older map has one element per function number and ends before 100, so the ranges from
      // 1001 on cannot appear in it. SQL_API_SQLCOLATTRIBUTE is held back in this form alone.
      for (SQLUSMALLINT id = 0; id < kOdbc2Functions; ++id)
        supported[id] = IsSupported(id) && id != SQL_API_SQLCOLATTRIBUTE ? SQL_TRUE : SQL_FALSE;
    } else {
      *supported = IsSupported(function) ? SQL_TRUE : SQL_FALSE;
    }
  });
}

// Data sources are configured by the setup library.
extern "C" __attribute__((visibility("default"))) int ConfigDSNW(void*, SQLUSMALLINT, const SQLWCHAR*,
                                                                 const SQLWCHAR*) {
  // The installer interface reads 0 as FALSE, so a caller learns that nothing was configured.
  return 0;
}
