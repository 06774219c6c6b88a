// What the dialog shows and gives back, without any window: fields, made from the keyword tables, and their values.
#pragma once

#include <functional>

#include "SQL/ConnectionString.h"

namespace setup {

// pgSource: the name and the description of a data source, which a login prompt does not have.
enum class TPage : uint8_t { pgNone, pgSource, pgGeneral, pgAdvanced, pgSSL, pgSSH, pgHTTP };
using enum TPage;

struct TField : rynx::TConnectionStringParam {
  std::string Label;
  TPage Page;
  // A value as the driver would write it after reading it; for an empty one, the default. Throws
  // EConnectionStringError.
  std::function<std::string(const std::string& value)> Normalize;
};

// One for each keyword, in the order of the pages.
const std::vector<TField>& Fields();
const TField& FieldOf(rynx::TPropertyCode code);

// Holds keywords as they are stored: passwords scrambled. What is not changed stays as it came, also what has no
// field.
class TForm {
 public:
  explicit TForm(const rynx::TKeywordValues& keywords = {});

  // What the field shows: a password in clear, and the default where there is no value or none that converts.
  std::string Get(const TField& field) const;
  std::string Get(rynx::TPropertyCode code) const { return Get(FieldOf(code)); }
  // What the user has left in the field. Throws EConnectionStringError for a value that does not convert.
  void Set(const TField& field, const std::string& value);
  // In the place of the keyword, under whichever of its names it is here; an empty value removes it. Throws like Set.
  void Put(const rynx::TKeywordValue& keyword);

  // Where the keyboard is at first.
  const TField& FirstToFill() const;

  const rynx::TKeywordValues& Keywords() const { return keywords_; }
  std::string ConnectionString() const;

 private:
  rynx::TKeywordValues keywords_;
};

}  // namespace setup
