// The types of ASN.1 elements.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace kelvorn {

enum class TKvASN1DataType : uint8_t {
  dtAny,
  dtImplicitArray,  // items that follow one another without a header around them
  dtChoice,
  dtSimpleChoice,  // between plain values: the element itself takes the type that the data have
  dtBoolean,
  dtInteger,
  dtBit,
  dtOctetString,
  dtNull,
  dtObjectIdentifier,
  dtEnumerated,
  dtUTF8String,
  dtNumericString,
  dtPrintableString,
  dtTeletexString,
  dtVideotexString,
  dtIA5String,
  dtGraphicString,
  dtVisibleString,
  dtGeneralString,
  dtUniversalString,
  dtBMPString,
  dtUTCTime,
  dtGeneralizedTime,
  dtSequence,
  dtSet,
};
using enum TKvASN1DataType;

// How descriptions write a type, and its identifier byte in an encoding; 0 where it has none of its own.
struct TKvASN1TypeInfo {
  std::string_view Keyword;
  uint8_t Tag;
};

// In the order of TKvASN1DataType.
inline constexpr TKvASN1TypeInfo kASN1Types[] = {
    {"ANY", 0},
    {"ARRAY", 0},
    {"CHOICE", 0},
    {"CHOICE", 0},
    {"BOOL", 0x01},
    {"INT", 0x02},
    {"BIT", 0x03},
    {"OCTSTR", 0x04},
    {"NULL", 0x05},
    {"OID", 0x06},
    {"ENUM", 0x0A},
    {"UTF8STR", 0x0C},
    {"NUMERICSTR", 0x12},
    {"PRINTABLESTR", 0x13},
    {"TELETEXSTR", 0x14},
    {"VIDEOTEXSTR", 0x15},
    {"IA5STR", 0x16},
    {"GRAPHICSTR", 0x19},
    {"VISIBLESTR", 0x1A},
    {"GENERALSTR", 0x1B},
    {"UNIVERSALSTR", 0x1C},
    {"BMPSTR", 0x1E},
    {"UTCTIME", 0x17},
    {"GENTIME", 0x18},
    {"SEQ", 0x30},
    {"SET", 0x31},
};

constexpr uint8_t TagOfType(TKvASN1DataType type) {
  return kASN1Types[static_cast<size_t>(type)].Tag;
}

}  // namespace kelvorn
