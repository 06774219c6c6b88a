/*
 * Reads, searches, compares and writes names, which are lists of levels that each hold a set of
 * attributes. A level searches its own attributes; the whole name asks its levels in turn and
 * counts their attributes as one list. IndexOfOId and GetValueFromIndex must agree on that count,
 * because ValueOf feeds the result of one to the other.
 */
#include "Certificates/DistinguishedName.h"

#include <algorithm>

#include "ASN1/Compiler.h"
#include "Base/Errors.h"
#include "Base/ListIndex.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

template <class TName>
std::string ValueOf(const TName& name, std::string_view oid) {
  const auto index = name.IndexOfOId(oid);
  if (!index) throw EKvError::Filled(seDistinguishedNameNotFound, oid);
  return name.GetValueFromIndex(*index);
}

// Takes the size of each level off the index until it falls within one. With levels of 1, 2 and 1
// attributes, index 2 becomes 1 in the second level, its last attribute. An index past the last
// attribute throws.
const TKvASN1Attribute& AttributeAt(const TKvDistinguishedName& name, size_t index) {
  for (const TKvRelativeDistinguishedName& level : name) {
    if (index < level.size()) return level[index];
    index -= level.size();
  }
  ThrowListIndexError(static_cast<int64_t>(index));
}

}  // namespace

TKvRelativeDistinguishedName::TKvRelativeDistinguishedName(const TKvLexemInfo& set) {
  for (const TKvLexemInfo& item : set.Values()) emplace_back(item);
}

void TKvRelativeDistinguishedName::Remove(std::string_view oid) {
  // Only the first match goes; a second attribute of the same kind stays.
  if (const auto index = IndexOfOId(oid)) RemoveAt(*index);
}

void TKvRelativeDistinguishedName::RemoveAt(size_t index) {
  EraseAt(*this, index);
}

std::optional<size_t> TKvRelativeDistinguishedName::IndexOfOId(std::string_view oid) const {
  const auto found = std::ranges::find_if(*this, [oid](const TKvASN1Attribute& attribute) {
    return EqualsNoCase(attribute.OId.Value(), oid) || EqualsNoCase(attribute.OId.FriendlyName(), oid);
  });
  if (found == end()) return std::nullopt;
  return found - begin();
}

std::string TKvRelativeDistinguishedName::GetValue(std::string_view oid) const {
  return ValueOf(*this, oid);
}

const std::string& TKvRelativeDistinguishedName::GetName(size_t index) const {
  return ItemAt(*this, index).OId.FriendlyName();
}

std::string TKvRelativeDistinguishedName::GetValueFromIndex(size_t index) const {
  return ItemAt(*this, index).AsString();
}

bool TKvRelativeDistinguishedName::operator==(const TKvRelativeDistinguishedName& other) const {
  // Each attribute needs its own partner, so the counts must agree, repeated ones included. The
  // identifiers are compared here because Equals leaves them out.
  return std::ranges::is_permutation(*this, other, [](const TKvASN1Attribute& a, const TKvASN1Attribute& b) {
    return a.OId.Value() == b.OId.Value() && a.Equals(b);
  });
}

std::string TKvRelativeDistinguishedName::ToString() const {
  return Join(*this, ", ", [](const TKvASN1Attribute& attribute) {
    return attribute.OId.FriendlyName() + "=" + attribute.AsString();
  });
}

TBytes TKvRelativeDistinguishedName::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_RDN_FORMAT);
  // The encoded attribute has no sequence around it, so it is set as the content of "Attr".
  for (const TKvASN1Attribute& attribute : *this) compiler.Root().AddValue()["Attr"].SetAsBytes(attribute.Encode());
  return compiler.Build();
}

TKvDistinguishedName::TKvDistinguishedName(const TKvLexemInfo& sequence) {
  for (const TKvLexemInfo& item : sequence.Values()) emplace_back(item["Attrs"]);
}

// The new name is built completely before it replaces this one.
bool TKvDistinguishedName::Decode(TByteView data) {
  TKvASN1Compiler compiler;
  if (!compiler.Parse(asn1_DISTINGUISHED_NAMES, data)) return false;
  *this = TKvDistinguishedName(compiler["Names"]);
  return true;
}

TBytes TKvDistinguishedName::Encode() const {
  TKvASN1Compiler compiler;
  compiler.Parse(asn1_DISTINGUISHED_NAME_FORMAT);
  // A level encodes to a complete set, so it goes in as an encoded element and not as content.
  for (const TKvRelativeDistinguishedName& level : *this) compiler.Root().AddValue().SetEncodedData(level.Encode());
  return compiler.Build();
}

void TKvDistinguishedName::Add(std::string_view oid, std::string_view value, TKvASN1DataType type) {
  TKvRelativeDistinguishedName level;
  level.Add(oid, value, type);
  push_back(std::move(level));
}

// The index counts levels, unlike that of GetName: with levels of 2 and 1 attributes, the last
// attribute is 2 there, and its level is 1 here.
void TKvDistinguishedName::RemoveAt(size_t index) {
  EraseAt(*this, index);
}

size_t TKvDistinguishedName::ValueCount() const {
  size_t count = 0;
  for (const TKvRelativeDistinguishedName& level : *this) count += level.size();
  return count;
}

// The sizes of the levels passed are added to the index within the level: after a level of 1, the
// second attribute of the next gives 1 + 1 = 2, which AttributeAt resolves to the same attribute.
std::optional<size_t> TKvDistinguishedName::IndexOfOId(std::string_view oid) const {
  size_t before = 0;
  for (const TKvRelativeDistinguishedName& level : *this) {
    if (const auto index = level.IndexOfOId(oid)) return before + *index;
    before += level.size();
  }
  return std::nullopt;
}

const std::string& TKvDistinguishedName::GetName(size_t index) const {
  return AttributeAt(*this, index).OId.FriendlyName();
}

std::string TKvDistinguishedName::GetValueFromIndex(size_t index) const {
  return AttributeAt(*this, index).AsString();
}

std::string TKvDistinguishedName::GetValue(std::string_view oid) const {
  return ValueOf(*this, oid);
}

std::string TKvDistinguishedName::ToString() const {
  // Levels are parted by "; " and the attributes within a level by ", ", so the text shows which
  // attributes belong together.
  return Join(*this, "; ", [](const TKvRelativeDistinguishedName& level) { return level.ToString(); });
}

}  // namespace kelvorn
