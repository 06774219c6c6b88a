// Values as the content octets of an ASN.1 element, without its identifier and length.
// A type that cannot hold such a value fails with seCannotConvert, broken content with seWrongDataFormat.
#pragma once

#include <chrono>

#include "ASN1/DataTypes.h"
#include "Base/Bytes.h"

namespace kelvorn {

// The content itself; of a bit string, without the byte that counts its unused bits.
TByteView DecodeBytes(TKvASN1DataType type, TByteView content);
TBytes EncodeBytes(TKvASN1DataType type, TByteView bytes);

bool DecodeBoolean(TKvASN1DataType type, TByteView content);
TBytes EncodeBoolean(TKvASN1DataType type, bool value);

// Up to 8 bytes, read as an unsigned magnitude. A negative value is written as 0.
int64_t DecodeInteger(TKvASN1DataType type, TByteView content);
TBytes EncodeInteger(TKvASN1DataType type, int64_t value);

// Magnitudes of any size.
TByteView DecodeBigInteger(TKvASN1DataType type, TByteView content);
TBytes EncodeBigInteger(TKvASN1DataType type, TByteView magnitude);

// Object identifiers as dotted numbers.
std::string DecodeOID(TKvASN1DataType type, TByteView content);
TBytes EncodeOID(TKvASN1DataType type, std::string_view text);

// Times are UTC, and a UTCTime lies in the years 1950 to 2049. Empty content is the start of 1970.
std::chrono::sys_seconds DecodeTime(TKvASN1DataType type, TByteView content);
TBytes EncodeTime(TKvASN1DataType type, std::chrono::sys_seconds time);

// Every type has a text: strings are themselves, times are LocalTimeText, integers and bit strings upper-case
// hexadecimal; what has no form of its own is lower-case hexadecimal pairs with blanks between them.
std::string DecodeText(TKvASN1DataType type, TByteView content);
TBytes EncodeText(TKvASN1DataType type, std::string_view text);

// "yyyy-mm-dd hh:mm:ss" on the clock of this machine's time zone.
std::string LocalTimeText(std::chrono::sys_seconds time);

}  // namespace kelvorn
