// What a converter is given, and what it answers.
//
// A converter reads one value of one type and writes it as another. Bad data is a status, never an exception; the
// caller turns it into an error or a warning.
#pragma once

#include <cstdint>
#include <string_view>

#include "Data/DataTypes.h"
#include "Data/FormatSettings.h"
#include "Data/StringHeap.h"

namespace rynx {

class TTextPieces;

// Source and destination may lie at any address. A value of fixed size lies there itself, as DataTypes.h describes
// it; so do dtAStr, dtWStr, dtBytes, dtGuid and, behind a 16-bit count, dtVarBytes. Of all others there is a pointer:
//   dtExtAStr, dtExtWStr, dtExtBytes  to a buffer like those above; null in a source is an empty value
//   dtExtVarBytes                     to a buffer that begins with the count
//   dtBlob, dtMemo, dtWideMemo        to a TBlob, which must exist
//   dtVariant                         to a Variant, which must exist
//
// Lengths and offsets count characters of 8-bit text, units of UTF-16 text, and else bytes; terminators are not
// counted. They are the destination's units where text goes from one width to the other.
struct TConvertInfo {
  TStringHeap* StringHeap = nullptr;  // for destinations that are buffers of a heap

  const void* Source = nullptr;
  int64_t SourceOffset = 0;  // what earlier calls have delivered of a text or of bytes
  // Kept by the caller with a text that it reads in pieces. Without it each piece costs as much as all before it
  // where UTF-8 becomes UTF-16 or the reverse.
  TTextPieces* Pieces = nullptr;
  // Of a text or of bytes; less than 0 for a text that runs up to its terminator. Afterwards the length of what was
  // there to be delivered, from SourceOffset on, whether it found room or not.
  int64_t SourceLen = 0;
  int32_t SourceScale = 0;  // the least number of digits to write after the point

  void* Dest = nullptr;
  int64_t DestOffset = 0;  // texts and bytes are written from here on; what stands before is kept
  // Room for a text or bytes; of a large object the limit, or 0 for none; of a decimal the digits, or 0 for any
  // number. Afterwards the end of the text or bytes that were written.
  int64_t DestLen = 0;
  int32_t DestScale = 0;  // digits that a decimal may have after the point

  // With a status that tells of a loss, what remains of the value is written all the same: cut, the nearest possible,
  // or else zero. Otherwise the destination then keeps what it had.
  bool IgnoreConvertErrors = false;

  std::string_view Format;  // of dates and times written as text; empty for the form that the settings give
  const TFormatSettings* FormatSettingsPtr = &InvariantFormatSettings;
};

using TConvertProcedure = TConvertStatus (*)(TConvertInfo& info);

}  // namespace rynx
