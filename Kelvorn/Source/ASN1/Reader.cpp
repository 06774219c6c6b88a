// Matching data against declarations. An element hands its inner elements a view of its own content, so that none can
// read beyond what surrounds it.
#include <algorithm>
#include <optional>
#include <utility>

#include "ASN1/LexemInfo.h"
#include "Base/Errors.h"

namespace kelvorn {

struct TKvASN1Encoding {
  uint8_t Identifier;
  TByteView Whole;
  TByteView Content;
};

namespace {

struct THeader {
  uint8_t Identifier;
  bool IsIndefinite;  // the content ends at a mark of its own
  uint64_t Length;
};

THeader TakeHeader(TByteView& data) {
  if (data.size() < 2) throw EKvError(seWrongDataFormat);
  const uint8_t identifier = data[0], first = data[1];
  data = data.subspan(2);
  if (first < 0x80) return {identifier, false, first};
  const size_t bytes = first & 0x7F;
  if (bytes > 8 || bytes > data.size()) throw EKvError(seWrongDataFormat);
  uint64_t length = 0;
  for (const uint8_t byte : data.first(bytes)) length = length << 8 | byte;
  data = data.subspan(bytes);
  return {identifier, bytes == 0, length};
}

// Goes past the mark that ends content of indefinite length. Inner elements may have such content themselves.
bool SkipToEndOfContents(TByteView& data) {
  for (size_t open = 1; open > 0;) {
    if (data.size() < 2) return false;
    const THeader header = TakeHeader(data);
    if (header.Length > data.size()) return false;
    data = data.subspan(header.Length);
    if (header.IsIndefinite)
      ++open;
    else if (header.Identifier == 0 && header.Length == 0)
      --open;
  }
  return true;
}

// The type of an element whose description leaves it open. Tags without a type of their own count as text.
TKvASN1DataType TypeOfIdentifier(uint8_t identifier) {
  const auto* type = std::ranges::find(kASN1Types, identifier, &TKvASN1TypeInfo::Tag);
  return identifier == 0 || type == std::end(kASN1Types) ? dtPrintableString
                                                         : static_cast<TKvASN1DataType>(type - kASN1Types);
}

// Takes the next element off the data; nothing when it does not end inside them.
std::optional<TKvASN1Encoding> TakeEncoding(TByteView& data) {
  TByteView rest = data;
  THeader header = TakeHeader(rest);
  const TByteView content = rest;
  if (header.IsIndefinite) {
    constexpr uint8_t kConstructed = 0x20;
    if (!(header.Identifier & kConstructed) || !SkipToEndOfContents(rest)) return std::nullopt;
    header.Length = content.size() - rest.size() - 2;
  } else {
    if (header.Length > rest.size()) return std::nullopt;
    rest = rest.subspan(header.Length);
  }
  const TByteView whole = data.first(data.size() - rest.size());
  data = rest;
  return TKvASN1Encoding{header.Identifier, whole, content.first(header.Length)};
}

}  // namespace

bool TKvLexemInfo::MatchChildren(TByteView& data) {
  for (const auto& child : Children()) {
    if (data.size() >= 2) {
      TByteView rest = data;
      // An implicit array has no header: it takes all that is left.
      const auto encoding = child->dataType_ == dtImplicitArray ? TKvASN1Encoding{0, data, std::exchange(rest, {})}
                                                                : TakeEncoding(rest);
      if (!encoding) return false;
      if (child->declaration_.Accepts(encoding->Identifier)) {
        if (!child->Match(*encoding)) return false;
        data = rest;
        continue;
      }
    }
    if (!child->declaration_.IsOptional) return false;
  }
  return true;
}

bool TKvLexemInfo::Match(const TKvASN1Encoding& encoding) {
  TKvASN1Encoding value = encoding;
  // The caller has to decode what is inside an ANY with a tag.
  if (HasWrapper() && dataType_ != dtAny) {
    TByteView inside = encoding.Content;
    const auto inner = TakeEncoding(inside);
    if (!inner || !declaration_.AcceptsUntagged(inner->Identifier)) return false;
    value = *inner;
  }
  isNull_ = false;
  encoded_ = encoding.Whole;
  content_ = value.Content;
  if (dataType_ == dtAny || dataType_ == dtSimpleChoice) dataType_ = TypeOfIdentifier(value.Identifier);
  if (dataType_ != dtChoice) return MatchContent();

  // One of them accepts the identifier, or the choice would not have. The others take no memory.
  size_t alternative = 0;
  while (!declaration_.Children[alternative].Accepts(value.Identifier)) ++alternative;
  chosen_ = &Child(alternative);
  const bool matches = chosen_->Match(value);
  chosen_->encoded_ = encoded_;
  return matches;
}

bool TKvLexemInfo::MatchContent() {
  TByteView content = content_;
  switch (dataType_) {
    case dtBit:
      if (content.empty() && !declaration_.Children.empty()) throw EKvError(seWrongDataFormat);
      if (content.empty()) return false;
      content = content.subspan(1);
      [[fallthrough]];
    case dtSequence:
    case dtSet:
    case dtOctetString:
    case dtImplicitArray:
      return declaration_.IsRepeated ? MatchItems(content) : MatchChildren(content);
    case dtBoolean:
      return content.size() == 1;
    case dtNull:
      return content.empty();
    case dtObjectIdentifier:
      return !content.empty() && (declaration_.FixedOID.empty() || AsOID() == declaration_.FixedOID);
    case dtInteger:
    case dtEnumerated:
    case dtUTCTime:
    case dtGeneralizedTime:
      return !content.empty();
    default:
      return true;
  }
}

bool TKvLexemInfo::MatchItems(TByteView data) {
  while (!data.empty()) {
    TKvLexemInfo& item = AddValue();
    TByteView rest = data;
    if (!item.MatchChildren(rest) || rest.size() == data.size()) return false;
    item.encoded_ = item.content_ = data.first(data.size() - rest.size());
    data = rest;
  }
  return true;
}

}  // namespace kelvorn
