// Extensions that name the policies under which a certificate was issued.
#pragma once

#include "Certificates/Extensions.h"

namespace kelvorn {

// Either the address of a statement, or a notice to the user.
struct TKvQualifier {
  std::string QualifierId;
  std::string CpsUri;
  std::string NoticeReferenceOrganization;
  std::string ExplicitText;
};

struct TKvPolicy {
  std::string Identifier;
  std::vector<TKvQualifier> Qualifiers;
};
using TKvPolicyList = std::vector<TKvPolicy>;

struct TKvCertPoliciesExtension : TKvCertificateExtension {
  TKvPolicyList Policies;

  explicit TKvCertPoliciesExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvPolicyMapping {
  TKvOId IssuerDomainPolicy;
  TKvOId SubjectDomainPolicy;
};
using TKvPolicyMappingList = std::vector<TKvPolicyMapping>;

struct TKvCertPolicyMappingsExtension : TKvCertificateExtension {
  TKvPolicyMappingList PolicyMappings;

  explicit TKvCertPolicyMappingsExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

}  // namespace kelvorn
