// The frame of every exported function.
#pragma once

#include <exception>
#include <type_traits>
#include <utility>

#include "Handles/ODBC_Base.h"
#include "Protocol/MySqlTypes.h"

namespace odbc {

// Runs the body of an exported function on the object behind the handle: answers SQL_INVALID_HANDLE when there is
// none, clears the records of the call before, turns whatever the body throws into a record, and answers the return
// code that follows from the records. A body that returns an SQLRETURN decides for itself.
// `onException` is the state for exceptions that name none.
template <class THandle, class TBody>
SQLRETURN Call(SQLHANDLE handle, TSQLState onException, TBody&& body) {
  THandle* object = TODBCObject::Find<THandle>(handle);
  if (!object) return SQL_INVALID_HANDLE;
  const auto inside = object->Enter();
  if (!inside) return SQL_INVALID_HANDLE;
  TDiagnostics& diagnostics = object->Diagnostics();
  diagnostics.Clear();
  try {
    [[maybe_unused]] const auto descriptors = object->EnterDescriptors();
    if constexpr (std::is_void_v<std::invoke_result_t<TBody, THandle&>>)
      body(*object);
    else
      return body(*object);
  } catch (const EODBCError& e) {
    diagnostics.Add(e.State(), e.Message());
  } catch (const rynx::EMySqlException& e) {
    diagnostics.Add(e.IsTimeout()                         ? ssHYT00
                    : e.ErrorCode() == rynx::kInterrupted ? ssHY008
                                                          : onException,
                    e.Message());
  } catch (const std::exception& e) {
    diagnostics.Add(onException, e.what());
  } catch (...) {
    // No exception of C++: the application cancels its thread, and swallowing that would end the process.
    if (!std::current_exception()) throw;
    diagnostics.Add(onException);
  }
  return diagnostics.ReturnCode();
}

template <class THandle, class TBody>
SQLRETURN Call(SQLHANDLE handle, TBody&& body) {
  return Call<THandle>(handle, ssHY000, std::forward<TBody>(body));
}

// Writes an answer, where the application wants it.
template <class T>
void Answer(T* output, SQLLEN value) {
  if (output) *output = static_cast<T>(value);
}

// Frees a handle. Stands outside the frame of Call, which would still look at the records of the freed one.
template <class THandle, class TFree>
SQLRETURN Free(SQLHANDLE handle, TFree&& free) {
  THandle* object = TODBCObject::Retire<THandle>(handle);
  if (!object) return SQL_INVALID_HANDLE;
  try {
    free(object);
    return SQL_SUCCESS;
  } catch (const std::exception&) {
    return SQL_ERROR;
  }
}

}  // namespace odbc
