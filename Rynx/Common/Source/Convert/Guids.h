// What becomes of a GUID in another type.
//
// ConvertGuid sets its result to zeros where there is no GUID.
#pragma once

#include <array>
#include <string_view>

#include "Base/Bytes.h"
#include "Data/DataTypes.h"

namespace rynx {

using TGuid = std::array<uint8_t, 16>;   // in the order of the digits
using TGuidText = std::array<char, 38>;  // {00112233-4455-6677-8899-AABBCCDDEEFF}

// Take the text with blanks around it and without a brace, too. The digits keep their letter case.
TConvertStatus ConvertGuid(std::string_view text, TGuid& to);
TConvertStatus ConvertGuid(std::string_view text, TGuidText& to);
// Takes 16 bytes.
TConvertStatus ConvertGuid(kelvorn::TByteView bytes, TGuidText& to);

// To the structure of ODBC, whose first three fields are numbers, and back.
TGuid SwapGuidFields(TGuid guid);

}  // namespace rynx
