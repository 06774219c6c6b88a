// The names of hosts, people and places in the extensions of certificates.
#pragma once

#include "Certificates/DistinguishedName.h"

namespace kelvorn {

struct TKvGeneralName {
  std::string Name;   // the kind, as "DNSName", "IPAddress" or "URL"; "Relative Name" belongs to distribution points
  std::string Value;  // the text; addresses are hexadecimal pairs with blanks between them
  TKvDistinguishedName DirectoryName;  // of the kind "DirectoryName"

  TKvGeneralName() = default;
  // From the alternative in use.
  explicit TKvGeneralName(const TKvLexemInfo& element);

  // Directory names are compared as such, all others by their text in any letter case, whatever their kinds.
  bool operator==(const TKvGeneralName& other) const;
  // A name of another kind equals only the empty one.
  bool operator==(const TKvDistinguishedName& name) const { return DirectoryName == name; }
  std::string ToString() const;

 private:
  bool Is(std::string_view kind) const;
};

struct TKvGeneralNames : std::vector<TKvGeneralName> {
  TKvGeneralNames() = default;
  explicit TKvGeneralNames(const TKvLexemInfo& sequence);

  // The first of a kind, in any letter case. Null without one.
  const TKvGeneralName* FindByName(std::string_view name) const;
  bool HasEqual(const TKvDistinguishedName& name) const;
  std::string ToString() const;
};

}  // namespace kelvorn
