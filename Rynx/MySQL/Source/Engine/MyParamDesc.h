// A parameter that takes its value from a variant, and keeps it.
#pragma once

#include "Data/DataTypes.h"
#include "Data/Variant.h"
#include "Engine/MyLiterals.h"

namespace rynx {

class TZnEncryptor;

class TParamDesc {
 public:
  // The type of the column that its values are for. It says what a text or a TDateTime means; a value that does not
  // suit it stays what it is, and is left to the server.
  explicit TParamDesc(TDataType dataType = dtUnknown) : dataType_(dataType) {}

  // For the values that follow, apart from NULL. It must stay in place; null for none.
  void SetEncryptor(TZnEncryptor* encryptor) { encryptor_ = encryptor; }

  // Empty is NULL, and the first moment of the year 100 the zero date. After an error the value is as it was.
  void SetValue(const Variant& value);
  void Clear() { value_ = {}; }
  // Good until this is changed.
  TParamValue GetValue() const;

 private:
  struct TSetter;

  TDataType dataType_;
  TZnEncryptor* encryptor_ = nullptr;
  TParamValue value_;  // without its characters, so that a copy points to nothing of the original
  std::string text_;
};

// A copy of the value.
Variant AsVariant(const TParamValue& value);

}  // namespace rynx
