// The proofs that a certificate was published in the logs of Certificate Transparency (RFC 6962).
#pragma once

#include "Certificates/Extensions.h"

namespace kelvorn {

struct TKvSignedCertificateTimestamp {
  int32_t Version;  // 0 is the first. Of later ones nothing else is known.
  TBytes LogID;
  std::chrono::sys_time<std::chrono::milliseconds> TimeStamp;
  TKvHashAlgorithm SignatureHash = haNone;
  TKvAsymmetricAlgorithm SignatureAlgorithm = aaDSA;
  TBytes Signature;

  explicit TKvSignedCertificateTimestamp(TByteView data);
  std::string ToString() const;
};

struct TKvCertSignedCertificateTimestampListExtension : TKvCertificateExtension {
  std::vector<TKvSignedCertificateTimestamp> SCTList;

  explicit TKvCertSignedCertificateTimestampListExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override;
};

}  // namespace kelvorn
