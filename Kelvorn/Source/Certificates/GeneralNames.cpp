/*
 * Turns a decoded name element into a kind and a printable text, and compares, searches and prints
 * such names. The constructor chooses the form of the text by the kind. A list takes one name from
 * each item of its sequence, and its searches and its text rest on what the single names hold.
 */
#include "Certificates/GeneralNames.h"

#include <algorithm>

#include "Base/Text.h"

namespace kelvorn {

TKvGeneralName::TKvGeneralName(const TKvLexemInfo& element) : Name(element.Name()) {
  const auto hexOf = [&element](std::string_view part) { return BytesToHex(element[part].AsBytes(), ' '); };
  if (Is("OtherName")) {
    Value = element["TypeId"].AsOID() + "=" + hexOf("Value");
  } else if (Is("EdiPartyName")) {
    Value = hexOf("NameAssigner") + "=" + hexOf("PartyName");
  } else if (Is("DirectoryName")) {
    // Kept beside the text, since two directory names are compared by their structure.
    DirectoryName = TKvDistinguishedName(element);
    Value = DirectoryName.ToString();
  } else {
    Value = element.AsString();
  }
}

bool TKvGeneralName::Is(std::string_view kind) const {
  return EqualsNoCase(Name, kind);
}

bool TKvGeneralName::operator==(const TKvGeneralName& other) const {
  if (Is("DirectoryName") && other.Is("DirectoryName")) return DirectoryName == other.DirectoryName;
  return EqualsNoCase(Value, other.Value);
}

std::string TKvGeneralName::ToString() const {
  // Issuers from the obsolete authority key identifier have no kind.
  if (Name.empty()) return Value;
  if (Is("DirectoryName")) return "Directory Address: " + Value;
  const bool isComposed = Is("OtherName") || Is("EdiPartyName") || Is("Relative Name");
  // Composed texts may hold a "=" of their own, so a colon sets the kind apart: "DNSName=host",
  // but "OtherName: 1.2.3=04 01".
  return Name + (isComposed ? ": " : "=") + Value;
}

TKvGeneralNames::TKvGeneralNames(const TKvLexemInfo& sequence) {
  for (const TKvLexemInfo& item : sequence.Values()) emplace_back(item["Name"]);
}

const TKvGeneralName* TKvGeneralNames::FindByName(std::string_view name) const {
  const auto found = std::ranges::find_if(*this, [=](const auto& item) { return EqualsNoCase(item.Name, name); });
  return found == end() ? nullptr : &*found;
}

bool TKvGeneralNames::HasEqual(const TKvDistinguishedName& name) const {
  // Compares DirectoryName alone, so an empty `name` is found in any list with a name of another
  // kind.
  return std::find(begin(), end(), name) != end();
}

std::string TKvGeneralNames::ToString() const {
  return Join(*this, "; ", [](const TKvGeneralName& name) { return name.ToString(); });
}

}  // namespace kelvorn
