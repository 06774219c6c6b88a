#include "ASN1/Declaration.h"

#include <algorithm>
#include <charconv>
#include <mutex>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

std::vector<TKvLexemDeclaration> TakeElements(std::string_view& text);

void SkipSeparators(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \n,"), text.size()));
}

bool Take(std::string_view& text, std::string_view token) {
  if (!text.starts_with(token)) return false;
  text.remove_prefix(token.size());
  SkipSeparators(text);
  return true;
}

std::string_view TakeUntil(std::string_view& text, char closer) {
  const size_t end = text.find(closer);
  if (end == std::string_view::npos) throw EKvError(seWrongDataFormat);
  const std::string_view taken = text.substr(0, end);
  text.remove_prefix(end + 1);
  SkipSeparators(text);
  return taken;
}

TKvASN1DataType TakeType(std::string_view& text) {
  const size_t end = std::min(text.find_first_not_of("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"), text.size());
  const auto* type = std::ranges::find(kASN1Types, text.substr(0, end), &TKvASN1TypeInfo::Keyword);
  if (type == std::end(kASN1Types)) throw EKvError(seWrongDataFormat);
  Take(text, type->Keyword);
  return static_cast<TKvASN1DataType>(type - kASN1Types);
}

TKvLexemDeclaration TakeElement(std::string_view& text) {
  TKvLexemDeclaration element;
  if (Take(text, "\"")) element.Name = TakeUntil(text, '"');
  element.IsOptional = Take(text, "OPTIONAL");
  if (Take(text, "[")) {
    const std::string_view number = TakeUntil(text, ']');
    std::from_chars(number.data(), number.data() + number.size(), element.Tag);
    element.Tag |= 0xA0;  // context-specific, with inner elements
  }
  element.IsImplicit = Take(text, "IMPLICIT");
  element.Type = TakeType(text);
  // An implicit tag says itself whether there are inner elements, which only these two types have.
  if (element.IsImplicit && element.Type != dtSequence && element.Type != dtSet) element.Tag &= ~0x20;
  element.IsRepeated = Take(text, "[]");
  if (Take(text, "(")) element.FixedOID = TakeUntil(text, ')');
  if (Take(text, "{")) {
    element.Children = TakeElements(text);
    if (!Take(text, "}")) throw EKvError(seWrongDataFormat);
  } else if (Take(text, "<")) {
    std::string_view structure = StructureText(TakeUntil(text, '>'));
    element.Children = TakeElements(structure);
  }
  element.IsConstant = element.Type == dtNull || !element.FixedOID.empty() ||
                       std::ranges::any_of(element.Children, [](const TKvLexemDeclaration& child) {
                         return child.IsConstant && child.Type != dtNull;
                       });
  return element;
}

std::vector<TKvLexemDeclaration> TakeElements(std::string_view& text) {
  std::vector<TKvLexemDeclaration> elements;
  for (SkipSeparators(text); !text.empty() && text[0] != '}';) elements.push_back(TakeElement(text));
  return elements;
}

}  // namespace

bool TKvLexemDeclaration::Accepts(uint8_t identifier) const {
  if (Tag != 0) return identifier == Tag;
  if (Type == dtChoice)
    return std::ranges::any_of(Children, [=](const TKvLexemDeclaration& child) { return child.Accepts(identifier); });
  // Five set bits announce an identifier of several bytes. No description needs one.
  if (Type == dtAny) return (identifier & 0x1F) != 0x1F;
  return identifier == TagOfType(Type);
}

const TKvLexemDeclaration& DeclarationOf(TKvASN1Description description) {
  struct TSlot {
    std::once_flag compiled;
    TKvLexemDeclaration root;
  };
  // Never destroyed: other threads may still read certificates while the process ends.
  static TSlot* const slots = new TSlot[kASN1DescriptionCount];
  TSlot& slot = slots[static_cast<size_t>(description)];
  std::call_once(slot.compiled, [&] {
    std::string_view text = DescriptionText(description);
    slot.root.Children = TakeElements(text);
  });
  return slot.root;
}

}  // namespace kelvorn
