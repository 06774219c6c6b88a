// The values of a result as variants, in the types of their fields.
#pragma once

#include "Columns/MyFieldDesc.h"
#include "Data/Blobs/CompressedBlob.h"
#include "Data/Record.h"
#include "Data/Variant.h"

namespace rynx {

struct TReadOptions {
  bool TrimFixedChar = false;  // else fixed texts are filled up with blanks
  // These two are for dtDate, dtTime and dtDateTime. The structures of the other types hold zeros as they come.
  bool NullForZeroDate = true;         // a date that does not exist is NULL; else it is 0100-01-01
  bool NullForZeroDelphiDate = false;  // so is the value 0: 1899-12-30 00:00, or no time at all
  TCompressBlobMode CompressBlob = cbNone;
};

// Large objects become a TBlob; dtDate, dtTime and dtDateTime a TDateTime. A TIME with a sign or a fraction has no
// place in dtODBCTime and stays a text. Raises an error for what no server writes for such a column.
Variant ReadFieldValue(const TMySQLFieldDesc& field, TWireValue value, const TReadOptions& options = {});

// Whether it holds a date or a timestamp of a day that does not exist; and what the three types have for that.
bool IsZeroDate(const Variant& value);
Variant ZeroDateAsDays(const TReadOptions& options);

// The way back for dtBlob, where the server holds it compressed. All else stays as it is.
Variant CompressedForServer(const TMySQLFieldDesc& field, Variant value, TCompressBlobMode mode);

}  // namespace rynx
