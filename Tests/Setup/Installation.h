// The driver and its setup library, known to a driver manager whose files lie in a folder of the test's own.
#pragma once

#include <gtest/gtest.h>
#include <odbcinst.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "Handles/ODBC_Installer.h"
#include "Support/Folder.h"
#include "Support/TestServer.h"

class Installation : public testing::Test {
 protected:
  static constexpr char kDriver[] = "Quelta MySQL";

  static void SetUpTestSuite() {
    std::filesystem::copy(std::string(getenv("ODBCSYSINI")) + "/odbcinst.ini", folder_.Path());
    setenv("ODBCSYSINI", folder_.Path().c_str(), 1);
    setenv("ODBCINI", (folder_ / "user.ini").c_str(), 1);
    unsetenv("DISPLAY");
  }

  Installation() {
    for (const char* name : {"user.ini", "odbc.ini"}) std::ofstream(folder_ / name);
  }

  static std::string PathOf(const char* name) { return folder_ / name; }
  static std::string File(const char* name = "user.ini") {
    return (std::ostringstream() << std::ifstream(folder_ / name).rdbuf()).str();
  }

  // What the setup library has posted; 0 when it succeeded.
  static uint32_t Configure(uint16_t request, std::string_view attributes, void* window = nullptr) {
    if (odbc::ConfigDSN(window, request, kDriver, rynx::ParseConnectionString(attributes))) return 0;
    uint32_t code = UINT32_MAX;
    std::string message;
    odbc::GetDSNError(1, code, message);
    return code;
  }

  // The keywords of a data source, with its passwords in clear.
  static std::string Stored(const std::string& name) {
    std::string text;
    for (const auto& [key, value] : odbc::GetDSNConnectionString(name).value_or(rynx::TKeywordValues()))
      text += key + '=' + rynx::UnscramblePassword(value) + '|';
    return text;
  }

  // Lets the application's window be there, which nobody may look into.
  static void* Window() { return reinterpret_cast<void*>(1); }

  struct TConnected {
    SQLRETURN Code;
    std::string State;  // of the first record
    std::string Out;
  };
  static TConnected Connect(std::string text, SQLUSMALLINT completion, void* window = Window()) {
    SQLHANDLE environment, connection;
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
    SQLCHAR out[1000] = "";
    SQLCHAR state[6] = "";
    SQLSMALLINT length = 0;
    const SQLRETURN code = SQLDriverConnect(connection, window, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, out,
                                            sizeof out, &length, completion);
    SQLGetDiagRec(SQL_HANDLE_DBC, connection, 1, state, nullptr, nullptr, 0, nullptr);
    SQLDisconnect(connection);
    SQLFreeHandle(SQL_HANDLE_DBC, connection);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
    return {code, reinterpret_cast<char*>(state), reinterpret_cast<char*>(out)};
  }

  // All that a connect needs but the password.
  static std::string WithoutPassword() {
    const TTestServer& server = TestServer();
    return "Driver=Quelta MySQL;Server=" + server.Host + ";Port=" + std::to_string(server.Port) +
           ";UID=" + server.User;
  }

 private:
  static inline const TFolder folder_;
};
