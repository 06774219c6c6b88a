// Descriptions of ASN.1 structures, compiled into trees.
#pragma once

#include <vector>

#include "ASN1/DataTypes.h"
#include "ASN1/Descriptions.h"

namespace kelvorn {

// One element as a description declares it. The texts belong to the description.
struct TKvLexemDeclaration {
  std::string_view Name;
  TKvASN1DataType Type = dtAny;
  uint8_t Tag = 0;          // the identifier byte of a tag [n], 0 without one
  bool IsImplicit = false;  // the tag stands in place of the type's own; otherwise it is a wrapper around the element
  bool IsOptional = false;
  bool IsRepeated = false;  // the children are those of one item
  bool IsConstant = false;  // NULL, a fixed object identifier, or a structure around one: present without a value
  std::string_view FixedOID;
  std::vector<TKvLexemDeclaration> Children;
  std::vector<TKvASN1DataType> ChoiceDataTypes;  // of a simple choice, which has no children

  bool HasWrapper() const { return Tag != 0 && !IsImplicit; }
  // Whether an element that begins with this identifier byte can be this one.
  bool Accepts(uint8_t identifier) const;
  // The same for what stands inside the wrapper.
  bool AcceptsUntagged(uint8_t identifier) const;
};

// The top-level elements of a text in the language of Descriptions.inc, as children of a root without a name. The
// text must outlive them. A faulty one fails with seWrongDataFormat.
TKvLexemDeclaration CompileDescription(std::string_view text);

// A built-in description, compiled on first use by one thread while others wait; never changed after that.
const TKvLexemDeclaration& DeclarationOf(TKvASN1Description description);

}  // namespace kelvorn
