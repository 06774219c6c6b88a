// Extensions that say where more is to be had: about the issuer, or about the owner of the certificate.
#pragma once

#include "Certificates/Extensions.h"
#include "Certificates/GeneralNames.h"

namespace kelvorn {

struct TKvInfoAccess {
  TKvOId AccessMethod;
  TKvGeneralName AccessLocation;
};

struct TKvCertAuthorityInfoAccessExtension : TKvCertificateExtension {
  std::vector<TKvInfoAccess> AuthorityInfoAccessList;

  explicit TKvCertAuthorityInfoAccessExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCertSubjectInfoAccessExtension : TKvCertificateExtension {
  std::vector<TKvInfoAccess> SubjectInfoAccessList;

  explicit TKvCertSubjectInfoAccessExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

}  // namespace kelvorn
