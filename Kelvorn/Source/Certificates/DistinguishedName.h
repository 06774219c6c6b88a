// The names of X.509: of those who have certificates, and of those who issue them.
#pragma once

#include <optional>

#include "Certificates/Attributes.h"

namespace kelvorn {

// Where an attribute is asked for, it is by its identifier or friendly name in any letter case: "2.5.4.3", "CN" or
// "cn". The first one answers. Values come as text.

// The attributes that make up one level of a name, nearly always a single one.
struct TKvRelativeDistinguishedName : TKvASN1Attributes {
  TKvRelativeDistinguishedName() = default;
  explicit TKvRelativeDistinguishedName(const TKvLexemInfo& set);

  void Add(std::string_view oid, std::string_view value, TKvASN1DataType type) { emplace_back(oid, value, type); }
  // It is no error when there is no such attribute.
  void Remove(std::string_view oid);
  void RemoveAt(size_t index);

  std::optional<size_t> IndexOfOId(std::string_view oid) const;
  // Fails with seDistinguishedNameNotFound.
  std::string GetValue(std::string_view oid) const;
  const std::string& GetName(size_t index) const;
  std::string GetValueFromIndex(size_t index) const;

  // The order of the attributes does not count.
  bool operator==(const TKvRelativeDistinguishedName& other) const;
  // "CN=Host, E=admin@example.com"
  std::string ToString() const;
  TBytes Encode() const;
};

// Two names are equal when their levels are, in the same order.
struct TKvDistinguishedName : std::vector<TKvRelativeDistinguishedName> {
  TKvDistinguishedName() = default;
  explicit TKvDistinguishedName(const TKvLexemInfo& sequence);

  // Data that are no name leave this one as it was.
  bool Decode(TByteView data);
  TBytes Encode() const;

  // Adds a level with one attribute.
  void Add(std::string_view oid, std::string_view value, TKvASN1DataType type);
  // Removes a level.
  void RemoveAt(size_t index);

  // These count the attributes of all levels as one list.
  size_t ValueCount() const;
  std::optional<size_t> IndexOfOId(std::string_view oid) const;
  const std::string& GetName(size_t index) const;
  std::string GetValueFromIndex(size_t index) const;
  // Fails with seDistinguishedNameNotFound.
  std::string GetValue(std::string_view oid) const;

  // "C=US; O=Example; CN=Host", in the order of the encoding.
  std::string ToString() const;
};

using TKvDistinguishedNameList = std::vector<TKvDistinguishedName>;

}  // namespace kelvorn
