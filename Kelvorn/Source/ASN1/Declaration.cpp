#include "ASN1/Declaration.h"

#include <algorithm>
#include <charconv>
#include <mutex>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

std::vector<TKvLexemDeclaration> TakeElements(std::string_view& text);

void Require(bool isSound) {
  if (!isSound) throw EKvError(seWrongDataFormat);
}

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
  Require(end != std::string_view::npos);
  const std::string_view taken = text.substr(0, end);
  text.remove_prefix(end + 1);
  SkipSeparators(text);
  return taken;
}

TKvASN1DataType TakeType(std::string_view& text) {
  const size_t end = std::min(text.find_first_not_of("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"), text.size());
  const auto* type = std::ranges::find(kASN1Types, text.substr(0, end), &TKvASN1TypeInfo::Keyword);
  Require(type != std::end(kASN1Types));
  text.remove_prefix(end);
  return static_cast<TKvASN1DataType>(type - kASN1Types);
}

bool IsOneOf(TKvASN1DataType type, std::initializer_list<TKvASN1DataType> types) {
  return std::ranges::find(types, type) != types.end();
}

// The identifier byte: context-specific, with inner elements.
uint8_t TakeTag(std::string_view& text) {
  const std::string_view digits = TakeUntil(text, ']');
  uint8_t number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
  Require(error == std::errc() && end == digits.end() && number <= 30);
  return 0xA0 | number;
}

void TakeChildren(std::string_view& text, TKvLexemDeclaration& element) {
  const bool needsThem = IsOneOf(element.Type, {dtSequence, dtSet, dtChoice});
  if (!needsThem && !IsOneOf(element.Type, {dtImplicitArray, dtBit, dtOctetString})) return;
  if (Take(text, "{")) {
    element.Children = TakeElements(text);
    Require(Take(text, "}"));
  } else if (Take(text, "<")) {
    element.Children = CompileDescription(StructureText(TakeUntil(text, '>'))).Children;
  } else {
    Require(!needsThem);
  }
}

void SimplifyChoice(TKvLexemDeclaration& choice) {
  const auto isPlainValue = [](const TKvLexemDeclaration& alternative) {
    const TKvASN1DataType type = alternative.Type;
    return alternative.Tag == 0 && (IsOneOf(type, {dtBoolean, dtInteger, dtNull, dtEnumerated}) ||
                                    (type >= dtUTF8String && type <= dtGeneralizedTime));
  };
  if (!std::ranges::all_of(choice.Children, isPlainValue)) return;
  choice.Type = dtSimpleChoice;
  for (const TKvLexemDeclaration& alternative : choice.Children) choice.ChoiceDataTypes.push_back(alternative.Type);
  choice.Children.clear();
}

TKvLexemDeclaration TakeElement(std::string_view& text) {
  TKvLexemDeclaration element;
  if (Take(text, "\"")) element.Name = TakeUntil(text, '"');
  element.IsOptional = Take(text, "OPTIONAL");
  if (Take(text, "[")) element.Tag = TakeTag(text);
  element.IsImplicit = Take(text, "IMPLICIT");
  element.Type = TakeType(text);
  if (element.IsImplicit) {
    // These types are known by nothing but the identifier that an implicit tag would replace.
    Require(element.Tag != 0 && !IsOneOf(element.Type, {dtAny, dtImplicitArray, dtChoice}));
    // The tag says itself whether there are inner elements.
    if (!IsOneOf(element.Type, {dtSequence, dtSet})) element.Tag &= ~0x20;
  }
  element.IsRepeated = text.starts_with('[');
  if (element.IsRepeated) Require(Take(text, "[]"));
  SkipSeparators(text);
  if (element.Type == dtObjectIdentifier && Take(text, "(")) element.FixedOID = TakeUntil(text, ')');
  TakeChildren(text, element);
  if (element.Type == dtChoice) SimplifyChoice(element);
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
  return Tag != 0 ? identifier == Tag : AcceptsUntagged(identifier);
}

bool TKvLexemDeclaration::AcceptsUntagged(uint8_t identifier) const {
  if (Type == dtSimpleChoice) return std::ranges::count(ChoiceDataTypes, identifier, TagOfType) > 0;
  if (Type == dtChoice)
    return std::ranges::any_of(Children, [=](const TKvLexemDeclaration& child) { return child.Accepts(identifier); });
  // Five set bits announce an identifier of several bytes. No description needs one.
  if (Type == dtAny) return (identifier & 0x1F) != 0x1F;
  return identifier == TagOfType(Type);
}

TKvLexemDeclaration CompileDescription(std::string_view text) {
  TKvLexemDeclaration root;
  root.Children = TakeElements(text);
  Require(text.empty());
  return root;
}

const TKvLexemDeclaration& DeclarationOf(TKvASN1Description description) {
  struct TSlot {
    std::once_flag compiled;
    TKvLexemDeclaration root;
  };
  // Never destroyed: other threads may still read certificates while the process ends.
  static TSlot* const slots = new TSlot[kASN1DescriptionCount];
  TSlot& slot = slots[static_cast<size_t>(description)];
  std::call_once(slot.compiled, [&] { slot.root = CompileDescription(DescriptionText(description)); });
  return slot.root;
}

}  // namespace kelvorn
