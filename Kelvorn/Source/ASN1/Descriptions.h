// The ASN.1 structures known here, as texts in a small description language.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace kelvorn {

enum class TKvASN1Description : uint8_t {
#define X(name, text) name,
#include "ASN1/Descriptions.inc"
#undef X
};
using enum TKvASN1Description;

inline constexpr size_t kASN1DescriptionCount = static_cast<size_t>(asn1_SAFE_BAG_VALUE_DESC) + 1;

std::string_view DescriptionText(TKvASN1Description description);
// The inner elements of a structure that descriptions refer to as <Name>.
std::string_view StructureText(std::string_view name);

}  // namespace kelvorn
