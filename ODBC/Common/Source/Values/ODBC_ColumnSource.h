// The values of a column as conversions start from them.
#pragma once

#include <string>
#include <string_view>

#include "Columns/MyFieldDesc.h"
#include "Data/FormatSettings.h"
#include "Protocol/MySqlApi.h"

namespace odbc {

class TColumnSource {
 public:
  TColumnSource() = default;
  // For conversions into this type. Texts are asked for in the form that the application gets.
  TColumnSource(const rynx::TMySQLFieldDesc& field, rynx::TDataType dest, const rynx::TFormatSettings& formats);

  // The type of the values. All texts are in UTF-8: dtAStr.
  rynx::TDataType Type() const { return type_; }

  // Text, bytes, or the memory of a value of fixed size. Good until the next call or row.
  std::string_view Value(const rynx::TWireValue& value) { return read_ ? read_(value.Text(), *this) : value.Text(); }

 private:
  friend struct TColumnValues;
  using TRead = std::string_view (*)(std::string_view value, TColumnSource& source);

  rynx::TDataType type_ = rynx::dtAStr;
  TRead read_ = nullptr;  // nullptr: as the server sent it
  const rynx::TMySQLFieldDesc* field_ = nullptr;
  const rynx::TFormatSettings* formats_ = nullptr;
  std::string made_;
};

}  // namespace odbc
