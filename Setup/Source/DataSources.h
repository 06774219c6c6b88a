// Adding, changing and removing the data sources of odbc.ini.
#pragma once

#include "Form.h"

namespace setup {

// What is posted as an installer error.
class EInstallerError : public kelvorn::Exception {
 public:
  EInstallerError(uint32_t code, std::string message) : Exception(std::move(message)), code_(code) {}

  uint32_t Code() const { return code_; }

 private:
  uint32_t code_;
};

// A data source on its way to the file, which does not change before Save.
class TDataSource {
 public:
  // A new one, or the stored one that the attributes name, with the attributes laid over it.
  TDataSource(const std::string& driver, const rynx::TKeywordValues& attributes, bool isNew);

  // Whether Save would put it in the place of another data source.
  bool ReplacesAnother() const;
  // Checks all before it writes anything. Under another name than it had, the data source is renamed.
  void Save() const;

  TForm Form;  // with name and driver

 private:
  std::string storedName_;  // empty for a new one
  rynx::TKeywordValues stored_;
};

void RemoveDataSource(const rynx::TKeywordValues& attributes);

}  // namespace setup
