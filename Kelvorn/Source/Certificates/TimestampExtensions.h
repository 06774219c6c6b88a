// The proofs that a certificate was published in the logs of Certificate Transparency (RFC 6962).
#pragma once

#include "Certificates/Extensions.h"

namespace kelvorn {

struct TKvSignedCertificateTimestamp {
  int32_t Version = 0;  // 0 is the first. Of later ones nothing else is known.
  TBytes LogID;
  std::chrono::sys_time<std::chrono::milliseconds> TimeStamp;
  TKvHashAlgorithm SignatureHash = haNone;
  TKvAsymmetricAlgorithm SignatureAlgorithm = aaDSA;
  TBytes Signature;

  // One entry of a list, without its length. Fails with seWrongExtensionData.
  static TKvSignedCertificateTimestamp Decode(TByteView data);
  std::string ToString() const;
};

struct TKvSignedCertificateTimestampList : std::vector<TKvSignedCertificateTimestamp> {
  std::string ToString() const;
};

struct TKvCertSignedCertificateTimestampListExtension : TKvCertificateExtension {
  TKvSignedCertificateTimestampList SCTList;

  explicit TKvCertSignedCertificateTimestampListExtension(const TKvCertificateExtension& extension);
  std::string ToString() const override { return SCTList.ToString(); }
};

}  // namespace kelvorn
