// Extensions that say where to find more about the issuer or the owner of the certificate.
#pragma once

#include "Certificates/Extensions.h"
#include "Certificates/GeneralNames.h"

namespace kelvorn {

struct TKvInfoAccess {
  TKvOId AccessMethod;
  TKvGeneralName AccessLocation;
};
using TKvInfoAccessList = std::vector<TKvInfoAccess>;

struct TKvCertAuthorityInfoAccessExtension : TKvCertificateExtension {
  TKvInfoAccessList AuthorityInfoAccessList;

  explicit TKvCertAuthorityInfoAccessExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

struct TKvCertSubjectInfoAccessExtension : TKvCertificateExtension {
  TKvInfoAccessList SubjectInfoAccessList;

  explicit TKvCertSubjectInfoAccessExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

}  // namespace kelvorn
