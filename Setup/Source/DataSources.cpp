#include "DataSources.h"

#include <odbcinst.h>

#include <algorithm>

#include "Handles/ODBC_Installer.h"

namespace setup {
namespace {

using namespace rynx;
using kelvorn::EqualsNoCase;

void CheckName(const std::string& name) {
  if (name.empty()) throw EInstallerError(ODBC_ERROR_INVALID_NAME, "The data source needs a name");
  if (!odbc::CheckDSN(name) || kelvorn::Trim(name) != name)
    throw EInstallerError(ODBC_ERROR_INVALID_NAME,
                          "The name of a data source has at most 32 characters, and none of []{}(),;?*=!@\\");
}

TKeywordValues ReadStored(const std::string& name) {
  CheckName(name);
  std::optional<TKeywordValues> stored = odbc::GetDSNConnectionString(name);
  if (!stored) throw EInstallerError(ODBC_ERROR_INVALID_DSN, "There is no data source " + name);
  return std::move(*stored);
}

void CheckWritten(bool isWritten, const std::string& name) {
  if (!isWritten) throw EInstallerError(ODBC_ERROR_REQUEST_FAILED, "Cannot write the data source " + name);
}

}  // namespace

TDataSource::TDataSource(const std::string& driver, const TKeywordValues& attributes, bool isNew) {
  if (!isNew) {
    storedName_ = TForm(attributes).Get(propDSN);
    stored_ = ReadStored(storedName_);
  }
  Form = TForm(stored_);
  if (isNew) Form.Put({"Driver", driver});
  for (const TKeywordValue& attribute : attributes)
    if (!FieldOf(propDriver).IsNamed(attribute.Name)) Form.Put(attribute);
}

bool TDataSource::ReplacesAnother() const {
  const std::string name = Form.Get(propDSN);
  return odbc::CheckDSN(name) && !EqualsNoCase(name, storedName_) && odbc::GetDSNConnectionString(name);
}

void TDataSource::Save() const {
  const std::string name = Form.Get(propDSN);
  CheckName(name);
  TKeywordValues keywords = Form.Keywords();
  std::erase_if(keywords, [](const TKeywordValue& keyword) { return FieldOf(propDSN).IsNamed(keyword.Name); });
  for (const TKeywordValue& keyword : keywords)
    if (!odbc::CanStore(keyword))
      throw EInstallerError(ODBC_ERROR_INVALID_KEYWORD_VALUE,
                            "A data source cannot hold this " + keyword.Name + ": it must fit on one line");

  const bool isInPlace = EqualsNoCase(name, storedName_);
  if (!isInPlace) CheckWritten(odbc::CreateDSN(name, Form.Get(propDriver)), name);
  for (const TKeywordValue& keyword : keywords) CheckWritten(odbc::SetDSNConnectionString(name, keyword), name);
  if (!isInPlace) return CheckWritten(storedName_.empty() || odbc::RemoveDSN(storedName_), storedName_);
  for (const TKeywordValue& old : stored_) {
    const auto isKept = [&old](const TKeywordValue& keyword) { return EqualsNoCase(keyword.Name, old.Name); };
    if (std::ranges::none_of(keywords, isKept))
      CheckWritten(odbc::SetDSNConnectionString(name, {old.Name, {}}), name);
  }
}

void RemoveDataSource(const TKeywordValues& attributes) {
  const std::string name = TForm(attributes).Get(propDSN);
  ReadStored(name);
  if (!odbc::RemoveDSN(name))
    throw EInstallerError(ODBC_ERROR_REMOVE_DSN_FAILED, "Cannot remove the data source " + name);
}

}  // namespace setup
