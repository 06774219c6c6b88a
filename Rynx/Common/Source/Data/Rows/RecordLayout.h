// The fields of rows, and how their values are read and written.
#pragma once

#include "Base/Text.h"
#include "Data/FieldDesc.h"
#include "Data/Record.h"
#include "Data/Rows/SortColumns.h"

namespace rynx {

struct TDataOptions {
  // Texts are read and compared without the blanks and zeros at their end: those of Fixed fields, and the others.
  bool TrimFixedChar = false;
  bool TrimVarChar = false;
  // An empty text that is put into a field makes it NULL: as the user wishes, and as the server demands.
  bool SetEmptyStrToNull = false;
  bool RequireEmptyStrToNull = false;
  // Texts are read with CR LF for their line ends.
  bool NeedConvertEOL = false;
  // For sort columns that name none.
  TSortType DefaultSortType = stCaseSensitive;
  // For expressions. Without partial comparing, only LIKE takes a text as a pattern.
  bool FilterCaseInsensitive = false;
  bool FilterNoPartialCompare = false;
};

struct TRecordLayout {
  TFieldDescs Fields;
  TDataOptions Options;

  TWireValue Trimmed(size_t field, TWireValue value) const {
    const TFieldDesc& desc = Fields[field];
    if ((desc.Fixed ? Options.TrimFixedChar : Options.TrimVarChar) && IsTextDataType(desc.DataType))
      value.Length = kelvorn::RightTrimmedString(value.Text()).size();
    return value;
  }
  // NULL for a field that the record is too short for.
  TWireValue GetField(const TRecord& record, size_t field) const {
    return field < record.Count() ? Trimmed(field, record[field]) : TWireValue{};
  }
};

}  // namespace rynx
