// X.509 certificates.
#pragma once

#include "Certificates/DistinguishedName.h"
#include "Certificates/Extensions.h"
#include "Crypto/Key.h"

namespace kelvorn {

class TKvCertificate {
 public:
  // From its DER encoding, with the private key of its owner where that is at hand. Fails with seNonCertificate.
  explicit TKvCertificate(TByteView data, std::optional<TKvKey> privateKey = {});

  // The DER encoding.
  const TBytes& RawData() const { return rawData_; }
  const TKvDistinguishedName& IssuerName() const { return issuerName_; }
  // In upper-case hexadecimal.
  const std::string& SerialNumber() const { return serialNumber_; }

  // What follows is decoded anew each time, so that a certificate with an unknown key or a broken extension can still
  // be read otherwise.

  TKvDistinguishedName SubjectName() const;
  // The private key, else the public one.
  TKvKey Key() const;
  TKvExtensions Extensions() const;
  // In lower-case hexadecimal; empty without one.
  std::string SubjectKeyIdentifier() const;

 private:
  TKvASN1Compiler Elements() const;

  TBytes rawData_;
  TKvDistinguishedName issuerName_;
  std::string serialNumber_;
  std::optional<TKvKey> privateKey_;
};

}  // namespace kelvorn
