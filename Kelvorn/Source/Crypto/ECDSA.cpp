// ECDSA: SEC 1, 4.1.
#include "ASN1/Compiler.h"
#include "Base/Errors.h"
#include "Crypto/CurvesBI.h"
#include "Crypto/Primes.h"

namespace kelvorn {
namespace {

struct TSignature {
  TBigInteger r, s;
};

void AppendSSH(TBytes& out, const TBigInteger& number) {
  // A number whose top bit is set needs a zero byte in front.
  const TBytes bytes = number.GetBytes(number.BitCount() / 8 + 1);
  out.resize(out.size() + sizeof(uint32_t));
  StoreBigEndian<uint32_t>(&out[out.size() - sizeof(uint32_t)], bytes.size());
  out.insert(out.end(), bytes.begin(), bytes.end());
}

TBigInteger TakeSSH(TByteView& data) {
  const auto take = [&data](size_t size) {
    if (size > data.size()) throw EKvError(seUnexpectedEOP);
    const TByteView taken = data.first(size);
    data = data.subspan(size);
    return taken;
  };
  return TBigInteger::FromBytes(take(LoadBigEndian<uint32_t>(take(sizeof(uint32_t)).data())));
}

TBytes Encode(const TSignature& signature, TKvECSignatureFormat format) {
  if (format == sfSSH) {
    TBytes numbers;
    AppendSSH(numbers, signature.r);
    AppendSSH(numbers, signature.s);
    return numbers;
  }
  TKvASN1Compiler sequence;
  sequence.Parse(asn1_EC_SIGN_DESC);
  sequence["R"].SetAsBigInteger(signature.r.GetBytes());
  sequence["S"].SetAsBigInteger(signature.s.GetBytes());
  return sequence.Build();
}

TSignature Decode(TByteView data, TKvECSignatureFormat format) {
  if (format == sfSSH) {
    const TBigInteger r = TakeSSH(data);
    return {r, TakeSSH(data)};
  }
  TKvASN1Compiler sequence;
  if (!sequence.Parse(asn1_EC_SIGN_DESC, data)) throw EKvError(seWrongDataFormat);
  return {TBigInteger::FromBytes(sequence["R"].AsBigInteger()), TBigInteger::FromBytes(sequence["S"].AsBigInteger())};
}

}  // namespace

TBigInteger TKvECCryptographyBI::HashToNumber(TByteView hash) const {
  // Of a hash longer than the order, the leftmost bits count.
  const size_t bits = hash.size() * 8, kept = order_.BitCount();
  return TBigInteger::FromBytes(hash) >> (bits > kept ? bits - kept : 0);
}

TBytes TKvECCryptographyBI::SignHash(TByteView hash, const TKvECData& key, TKvECSignatureFormat format) const {
  const TBigInteger e = HashToNumber(hash);
  const TBigInteger& d = key.PrivateKoef;
  if (d.IsNegativeOrZero() || d >= order_) throw EKvError(seInvalidInputArgs);
  // Only on a curve of very few points does a second attempt happen, and there perhaps none succeeds.
  constexpr int kAttempts = 128;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const TBigInteger k = RandomBelow(order_);
    const TBigInteger r = MulPoint(base_, k).X.Mod(order_);
    const TBigInteger s = (k.ModInverse(order_) * (d * r + e)).Mod(order_);
    if (!r.IsZero() && !s.IsZero()) return Encode({r, s}, format);
  }
  throw EKvError(seWrongEllipticCurvesParameters);
}

bool TKvECCryptographyBI::VerifyHash(TByteView hash, TByteView signature, TByteView publicPoint,
                                     TKvECSignatureFormat format) const {
  const TBigInteger& n = order_;
  const auto [r, s] = Decode(signature, format);
  if (r.IsZero() || r >= n || s.IsZero() || s >= n) return false;

  const TBigInteger w = s.ModInverse(n);
  const TKvECPointBI first = Multiply(base_, (HashToNumber(hash) * w).Mod(n));
  const TKvECPointBI second = Multiply(DecodePointFromOctetString(publicPoint), (r * w).Mod(n));
  // A hash of zero makes the first product vanish, and then anyone can compute a signature that fits.
  if (first.Z.IsZero() || second.Z.IsZero()) return false;
  const TKvECPointBI sum = AddPoints(first, NormalizePoint(second));
  return !sum.Z.IsZero() && NormalizePoint(sum).X.Mod(n) == r;
}

}  // namespace kelvorn
