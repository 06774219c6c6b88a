// What a signature says about the content, and signs in its place.
#pragma once

#include <bitset>

#include "Certificates/Attributes.h"

namespace kelvorn {

// A signature gets the first three by itself, if it is asked to.
enum TKvCMSIncludedAttribute : uint8_t { ciaContentType, ciaMessageDigest, ciaSigningTime, ciaSMIMEAttribute };
using TKvCMSIncludedAttributes = std::bitset<4>;

// The S/MIME capabilities of a signer, each with its parameters.
struct TKvCMSSMIMEAttributes : std::vector<TKvASN1Attribute> {
  TKvCMSSMIMEAttributes() = default;
  // From the content of a signed attribute's value, a SEQUENCE. Fails with seWrongDataFormat.
  explicit TKvCMSSMIMEAttributes(TByteView content);
  TBytes Encode() const;
};

class TKvCMSSignedAttributes : public TKvPKCS7Attributes {
 public:
  TKvCMSSignedAttributes() = default;
  // No data are no attributes. Fails with seWrongDataFormat.
  static TKvCMSSignedAttributes Decode(TByteView data);
  // In the order in which DER has the members of a set.
  TBytes EncodeSorted() const;

  // The first of its kind, or null.
  const TKvPKCS7Attribute* FindSignedAttribute(std::string_view oid) const;
  // Those that are here with a value.
  TKvCMSIncludedAttributes IncludedAttributes() const;
  void Remove(TKvCMSIncludedAttribute attribute);

  // Empty, or the start of 1970, stands for no such attribute.
  std::string ContentType() const;
  TBytes MessageDigest() const;
  std::chrono::sys_seconds SigningTime() const;
  TKvCMSSMIMEAttributes SMIMEAttribute() const;
  void SetContentType(std::string_view oid);
  void SetMessageDigest(TByteView digest);
  void SetSigningTime(std::chrono::sys_seconds time);

 private:
  explicit TKvCMSSignedAttributes(const TKvLexemInfo& set) : TKvPKCS7Attributes(set) {}

  const TKvASN1Attribute* ValueOf(TKvCMSIncludedAttribute attribute) const;
};

}  // namespace kelvorn
