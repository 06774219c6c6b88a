#include "TestConnection.h"

#include "Base/Module.h"
#include "Handles/ODBC_DataSource.h"
#include "Handles/ODBC_Platform.h"

namespace setup {
namespace {

constexpr char kManager[] = "libodbc.so.2";

#define MANAGER(function) kelvorn::TSharedLibrary(kManager).Find<decltype(function)>(#function)

class THandle {
 public:
  THandle(SQLSMALLINT type, SQLHANDLE parent) : type_(type) { MANAGER(SQLAllocHandle)(type, parent, &handle_); }
  THandle(const THandle&) = delete;
  ~THandle() { MANAGER(SQLFreeHandle)(type_, handle_); }

  operator SQLHANDLE() const { return handle_; }

  // Each on a line of its own, behind a line break.
  std::string Messages() const {
    std::string messages;
    SQLCHAR state[6];
    char message[1024];
    for (SQLSMALLINT record = 1; SQL_SUCCEEDED(MANAGER(SQLGetDiagRec)(
             type_, handle_, record, state, nullptr, reinterpret_cast<SQLCHAR*>(message), sizeof message, nullptr));
         ++record)
      messages.append("\n").append(message);
    return messages;
  }

 private:
  SQLSMALLINT type_;
  SQLHANDLE handle_ = nullptr;
};

// The driver that loads us lies beside us, and we are named after it.
std::string OwnDriver() {
  std::string name = kelvorn::GetOwnModuleName();
  constexpr std::string_view kSetup = "Setup";
  if (const size_t at = name.rfind(kSetup); at != name.npos) name.erase(at, kSetup.size());
  return kelvorn::GetOwnModuleFolder() + name;
}

}  // namespace

TTestResult TestConnection(TForm form) {
  if (!MANAGER(SQLAllocHandle)) return {false, std::string("Cannot load library: ") + kManager};
  // Only what the form holds counts, not what is stored; and a test stores nothing.
  for (const char* keyword : {"DSN", "FILEDSN", "SAVEFILE"}) form.Put({keyword, {}});
  const std::string driver = form.Get(rynx::propDriver);
  rynx::TKeywordValues keywords = form.Keywords();
  odbc::RemoveManagerKeywords(keywords);
  std::string text = "DRIVER={" + (driver.empty() ? OwnDriver() : driver) + "};" + TForm(keywords).ConnectionString();

  const THandle environment(SQL_HANDLE_ENV, nullptr);
  MANAGER(SQLSetEnvAttr)(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  const THandle connection(SQL_HANDLE_DBC, environment);
  const SQLRETURN code = MANAGER(SQLDriverConnect)(connection, nullptr, reinterpret_cast<SQLCHAR*>(text.data()),
                                                   SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
  const bool isConnected = SQL_SUCCEEDED(code);
  TTestResult result{isConnected,
                     (isConnected ? "The connection works." : "The connection failed.") + connection.Messages()};
  if (isConnected) MANAGER(SQLDisconnect)(connection);
  return result;
}

}  // namespace setup
