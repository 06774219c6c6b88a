/*
 * Decodes the policies of a certificate with their qualifiers, and the mappings between the
 * policies of two domains, and makes texts of both. The constructor for policies leaves each
 * qualifier to ReadQualifier, whose exception ends the decoding of the whole extension. Policies
 * keep their identifiers as dotted numbers, which become names only while the text is made.
 */
#include "Certificates/PolicyExtensions.h"

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr std::string_view kCPS = "1.3.6.1.5.5.7.2.1";
constexpr std::string_view kUserNotice = "1.3.6.1.5.5.7.2.2";

TKvQualifier ReadQualifier(const TKvLexemInfo& element) {
  TKvQualifier qualifier;
  qualifier.QualifierId = element["QualifierId"].AsOID();
  const TKvLexemInfo& value = element["Qualifier"];
  // The identifier and the alternative found in the value must agree. A kCPS with a "UserNotice"
  // behind it is refused, and so is any third kind of qualifier.
  if (qualifier.QualifierId == kCPS && value.Name() == "CPSuri") {
    qualifier.CpsUri = value.AsString();
  } else if (qualifier.QualifierId == kUserNotice && value.Name() == "UserNotice") {
    qualifier.NoticeReferenceOrganization = value["Organization"].AsString();
    qualifier.ExplicitText = value["ExplicitText"].AsString();
  } else {
    throw EKvError(seWrongExtensionData);
  }
  return qualifier;
}

std::string TextOf(const TKvQualifier& qualifier) {
  // ReadQualifier lets only two kinds through, so whatever is not a kCPS is a notice.
  if (qualifier.QualifierId == kCPS) return qualifier.CpsUri;
  const std::string& organization = qualifier.NoticeReferenceOrganization;
  return (organization.empty() ? "" : "Organization=" + organization + "; ") +
         "Explicit Text=" + qualifier.ExplicitText;
}

}  // namespace

TKvCertPoliciesExtension::TKvCertPoliciesExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  TKvASN1Compiler value = Decode(asn1_CERTIFICATE_POLICIES_EXTENSION_DESC);
  for (const TKvLexemInfo& item : value["Policies"].Values()) {
    // The reference holds until Policies grows again; the inner loop adds only to the policy
    // itself.
    TKvPolicy& policy = Policies.emplace_back();
    policy.Identifier = item["Identifier"].AsOID();
    for (const TKvLexemInfo& qualifier : item["Qualifiers"].Values())
      policy.Qualifiers.push_back(ReadQualifier(qualifier));
  }
}

std::string TKvCertPoliciesExtension::ToString() const {
  // The lambda keeps `i` from one policy to the next, while `j` starts anew in each: the second
  // qualifier of the first policy is headed "[1,2]". Every call of ToString makes a new lambda and
  // so begins at 1.
  return Join(Policies, "; \r\n", [i = 0](const TKvPolicy& policy) mutable {
    std::string text =
        Format("[%d]Certificate Policy: \r\nPolicy Identifier=%s", ++i, TKvOId(policy.Identifier).FriendlyName());
    int j = 0;
    for (const TKvQualifier& qualifier : policy.Qualifiers)
      text += Format("; \r\n[%d,%d]Policy Qualifier Info: \r\nPolicy Qualifier Id=%s; Qualifier: %s", i, ++j,
                     TKvOId(qualifier.QualifierId).FriendlyName(), TextOf(qualifier));
    return text;
  });
}

TKvCertPolicyMappingsExtension::TKvCertPolicyMappingsExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  TKvASN1Compiler value = Decode(asn1_POLICY_MAPPINGS_EXTENSION_DESC);
  // The braces fill TKvPolicyMapping by position. Both members have the same type, so the compiler
  // would not notice if they were swapped.
  for (const TKvLexemInfo& item : value["PolicyMappings"].Values())
    PolicyMappings.push_back(
        {TKvOId(item["IssuerDomainPolicy"].AsOID()), TKvOId(item["SubjectDomainPolicy"].AsOID())});
}

std::string TKvCertPolicyMappingsExtension::ToString() const {
  return Join(PolicyMappings, "; \r\n", [](const TKvPolicyMapping& mapping) {
    return "Issuer Domain Policy=" + mapping.IssuerDomainPolicy.FriendlyName() +
           ", Subject Domain Policy=" + mapping.SubjectDomainPolicy.FriendlyName();
  });
}

}  // namespace kelvorn
