// ConfigDSN, ConfigConnectionW, HasDisplay
// What the installer calls to add, change and remove data sources, and the driver to ask for what a connect lacks.
// A parent window only says that the user may be asked: nobody knows which toolkit it is of.
#pragma GCC visibility push(default)
#include <odbcinst.h>
#pragma GCC visibility pop

#include "DataSources.h"
#include "Dialog.h"
#include "Handles/ODBC_DataSource.h"
#include "Handles/ODBC_Installer.h"

using namespace setup;
using kelvorn::Utf16ToUtf8;

namespace {

// Each name=value ends with a terminator, and an empty one ends the list.
template <class TChar>
rynx::TKeywordValues ReadAttributes(const TChar* list, auto toUtf8) {
  rynx::TKeywordValues attributes;
  for (; list && *list; list += std::char_traits<TChar>::length(list) + 1) {
    const std::string pair(toUtf8(list));
    const size_t equals = pair.find('=');
    if (equals == pair.npos) throw EInstallerError(ODBC_ERROR_INVALID_KEYWORD_VALUE, "An attribute has no \"=\"");
    attributes.push_back(
        {std::string(kelvorn::Trim(pair.substr(0, equals))), rynx::UnquoteValue(pair.substr(equals + 1))});
  }
  return attributes;
}

void Edit(TDataSource& source) {
  const TDisplay display;
  if (!display.IsOpen()) throw EInstallerError(ODBC_ERROR_INVALID_HWND, "There is no display to show the dialog on");
  const auto question = [&source]() -> std::string {
    if (!source.ReplacesAnother()) return {};
    return "There is a data source " + source.Form.Get(rynx::propDSN) + " already. Press OK again to replace it.";
  };
  if (!ShowDialog(display, source.Form, {"Quelta MySQL Data Source", true, question, [&source] { source.Save(); }}))
    throw EInstallerError(ODBC_ERROR_USER_CANCELED, "The user cancelled");
}

void Configure(bool mayAsk, WORD request, const std::string& driver, const rynx::TKeywordValues& attributes) {
  if (request == ODBC_REMOVE_DSN) return RemoveDataSource(attributes);
  if (request != ODBC_ADD_DSN && request != ODBC_CONFIG_DSN)
    throw EInstallerError(ODBC_ERROR_INVALID_REQUEST_TYPE, "A data source can be added, changed or removed");
  TDataSource source(driver, attributes, request == ODBC_ADD_DSN);
  mayAsk ? Edit(source) : source.Save();
}

template <class TChar>
BOOL Configure(HWND parent, WORD request, const TChar* driver, const TChar* attributes, auto toUtf8) {
  try {
    if (!driver) throw EInstallerError(ODBC_ERROR_INVALID_NAME, "The driver has no name");
    Configure(parent != nullptr, request, std::string(toUtf8(driver)), ReadAttributes(attributes, toUtf8));
    return true;
  } catch (const EInstallerError& error) {
    odbc::PosDSNError(error.Code(), error.Message());
  } catch (const rynx::EConnectionStringError& error) {
    odbc::PosDSNError(ODBC_ERROR_INVALID_KEYWORD_VALUE, error.Message());
  } catch (const std::exception& error) {
    odbc::PosDSNError(ODBC_ERROR_GENERAL_ERR, error.what());
  }
  return false;
}

}  // namespace

extern "C" {
#pragma GCC visibility push(default)

odbc::TConfigConnectionW ConfigConnectionW;
odbc::THasDisplay HasDisplay;

BOOL INSTAPI ConfigDSNW(HWND parent, WORD request, LPCWSTR driver, LPCWSTR attributes) {
  return Configure(parent, request, reinterpret_cast<const char16_t*>(driver),
                   reinterpret_cast<const char16_t*>(attributes),
                   [](const char16_t* text) { return Utf16ToUtf8(text); });
}
BOOL INSTAPI ConfigDSN(HWND parent, WORD request, LPCSTR driver, LPCSTR attributes) {
  return Configure(parent, request, driver, attributes, std::identity());
}

int ConfigConnectionW(void* parent, const char16_t* connectionString, char16_t* out, int32_t capacity,
                      uint16_t* outLength) {
  *outLength = 0;
  try {
    TForm form(rynx::ParseConnectionString(Utf16ToUtf8(connectionString)));
    if (!parent || !ShowDialog(TDisplay(), form, {"Quelta MySQL Login"})) return false;
    const std::u16string text = kelvorn::Utf8ToUtf16(form.ConnectionString());
    if (std::ssize(text) >= std::min<int32_t>(capacity, UINT16_MAX)) return false;
    std::copy_n(text.c_str(), text.size() + 1, out);
    *outLength = static_cast<uint16_t>(text.size());
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

int HasDisplay() {
  return TDisplay().IsOpen();
}

#pragma GCC visibility pop
}
