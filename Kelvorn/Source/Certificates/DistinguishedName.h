// The names of X.509: of those who have certificates, and of those who issue them.
#pragma once

#include "Certificates/Attributes.h"

namespace kelvorn {

// The attributes that make up one level of a name, nearly always a single one.
struct TKvRelativeDistinguishedName : std::vector<TKvASN1Attribute> {
  TKvRelativeDistinguishedName() = default;
  explicit TKvRelativeDistinguishedName(const TKvLexemInfo& set);

  // By identifier or friendly name, in any letter case: "2.5.4.3", "CN" or "cn". Null without one.
  const TKvASN1Attribute* Find(std::string_view oid) const;

  // The order of the attributes does not count.
  bool operator==(const TKvRelativeDistinguishedName& other) const;
  // "CN=Host, E=admin@example.com"
  std::string ToString() const;
  TBytes Encode() const;
};

struct TKvDistinguishedName : std::vector<TKvRelativeDistinguishedName> {
  TKvDistinguishedName() = default;
  explicit TKvDistinguishedName(const TKvLexemInfo& sequence);

  // Data that are no name leave this one as it was.
  bool Decode(TByteView data);
  TBytes Encode() const;

  // Adds a level with one attribute.
  void Add(std::string_view oid, std::string_view value, TKvASN1DataType type);

  const TKvASN1Attribute* Find(std::string_view oid) const;
  // The value as text. Fails with seDistinguishedNameNotFound.
  std::string GetValue(std::string_view oid) const;

  // "C=US; O=Example; CN=Host", in the order of the encoding.
  std::string ToString() const;
};

}  // namespace kelvorn
