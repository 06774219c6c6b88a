// The algorithms that certificates and messages name, with their parameters.
#pragma once

#include "ASN1/LexemInfo.h"
#include "Certificates/OId.h"
#include "Certificates/RSAParams.h"
#include "Crypto/Algorithms.h"

namespace kelvorn {

// Every operation that changes it, assignment included, fails with seChangingReadOnlyObject while it is read-only,
// and ends in Changed. Writing to Algorithm itself goes around Changed.
class TKvASN1AlgorithmIdentifier {
 public:
  TKvOId Algorithm;

  TKvASN1AlgorithmIdentifier() = default;
  explicit TKvASN1AlgorithmIdentifier(std::string_view oid, TBytes parameters = {});
  explicit TKvASN1AlgorithmIdentifier(const TKvLexemInfo& element);
  TKvASN1AlgorithmIdentifier(const TKvASN1AlgorithmIdentifier&) = default;
  TKvASN1AlgorithmIdentifier(TKvASN1AlgorithmIdentifier&&) = default;
  TKvASN1AlgorithmIdentifier& operator=(const TKvASN1AlgorithmIdentifier& source);
  virtual ~TKvASN1AlgorithmIdentifier() = default;

  // Keys and encryption of plain RSA.
  static TKvASN1AlgorithmIdentifier RSA();

  // The complete encoded element, or nothing.
  const TBytes& Parameters() const { return parameters_; }

  void SetAlgorithm(const TKvOId& algorithm);
  void SetParameters(TBytes parameters);
  void Clear() { *this = TKvASN1AlgorithmIdentifier(); }
  void InitAsRSA() { *this = RSA(); }

  void SetReadOnly(bool value) { Algorithm.SetReadOnly(value); }
  void CheckReadOnly() const { Algorithm.CheckReadOnly(); }

  // Fills one that is read-only too, and leaves it so.
  void Parse(const TKvLexemInfo& element);
  void WriteTo(TKvLexemInfo& element) const;

 protected:
  virtual void Changed() {}

 private:
  TBytes parameters_;
};

// The algorithm of a certificate's signature, with what follows from it. A change to an algorithm that does not sign
// fails with seUnknownHashAlgorithm; what followed from the algorithm before it then stays.
class TKvSignatureAlgorithmIdentifier final : public TKvASN1AlgorithmIdentifier {
 public:
  TKvSignatureAlgorithmIdentifier() = default;
  explicit TKvSignatureAlgorithmIdentifier(const TKvASN1AlgorithmIdentifier& identifier);
  using TKvASN1AlgorithmIdentifier::operator=;

  // With pmPSS the hash is that of the PSSParams instead.
  TKvHashAlgorithm HashAlgorithm() const { return hashAlgorithm_; }
  TKvPaddingMode PaddingMode() const { return paddingMode_; }
  const TKvPSSParams& PSSParams() const { return pssParams_; }

 private:
  void Changed() override;

  TKvHashAlgorithm hashAlgorithm_ = haNone;
  TKvPaddingMode paddingMode_ = pmPKCS1;
  TKvPSSParams pssParams_;
};

}  // namespace kelvorn
