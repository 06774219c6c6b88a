// The parameters that RSA encryption (OAEP) and RSA signatures (PSS) carry in their algorithm identifiers.
// Decoding fails with seInvalidInputArgs for no data, with seWrongDataFormat for other data, with seUnknownMGFId for
// a mask generation function other than MGF1, and with seUnknownHashAlgorithm.
#pragma once

#include "Base/Bytes.h"
#include "Crypto/Algorithms.h"

namespace kelvorn {

struct TKvOAEPParams {
  TKvHashAlgorithm HashAlgorithm = haSHA1;
  TKvHashAlgorithm MaskGenHashAlgorithm = haSHA1;

  // The label is always taken as empty.
  static TKvOAEPParams Decode(TByteView data);
  TBytes Encode() const;

  // The digest of the empty label.
  TBytes GetEmptyStrHash() const;
};

struct TKvPSSParams {
  TKvHashAlgorithm HashAlgorithm = haSHA1;
  TKvHashAlgorithm MaskGenHashAlgorithm = haSHA1;
  int64_t SaltLength = 20;
  int64_t TrailerField = 0;  // 0 leaves it out, which means 1

  static TKvPSSParams Decode(TByteView data);
  TBytes Encode() const;
};

}  // namespace kelvorn
