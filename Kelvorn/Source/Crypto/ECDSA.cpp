// ECDSA: SEC 1, 4.1.
#include "Base/Errors.h"
#include "Crypto/CurvesBI.h"
#include "Crypto/Primes.h"

namespace kelvorn {

namespace {

constexpr uint8_t kDerInteger = 0x02, kDerSequence = 0x30;

void Append(TBytes& out, TByteView bytes) {
  out.insert(out.end(), bytes.begin(), bytes.end());
}

// Both forms want a zero byte in front of a number whose top bit is set.
TBytes SignedBytes(const TBigInteger& value) {
  return value.GetBytes(value.BitCount() / 8 + 1);
}

// The signatures of the largest curves have some 150 bytes: one byte of length is always enough.
void AppendDer(TBytes& out, uint8_t tag, TByteView content) {
  out.push_back(tag);
  if (content.size() > 0x7F) out.push_back(0x81);
  out.push_back(static_cast<uint8_t>(content.size()));
  Append(out, content);
}

void AppendSSH(TBytes& out, TByteView content) {
  uint8_t size[sizeof(uint32_t)];
  StoreBigEndian<uint32_t>(size, content.size());
  Append(out, size);
  Append(out, content);
}

TByteView Take(TByteView& data, size_t size, TKvErrorCode error) {
  if (size > data.size()) throw EKvError(error);
  const TByteView taken = data.first(size);
  data = data.subspan(size);
  return taken;
}

TByteView TakeDer(TByteView& data, uint8_t tag) {
  if (Take(data, 1, seWrongDataFormat)[0] != tag) throw EKvError(seWrongDataFormat);
  size_t size = Take(data, 1, seWrongDataFormat)[0];
  if (size == 0x81)
    size = Take(data, 1, seWrongDataFormat)[0];
  else if (size > 0x7F)
    throw EKvError(seWrongDataFormat);
  return Take(data, size, seWrongDataFormat);
}

TByteView TakeSSH(TByteView& data) {
  const uint32_t size = LoadBigEndian<uint32_t>(Take(data, sizeof(uint32_t), seUnexpectedEOP).data());
  return Take(data, size, seUnexpectedEOP);
}

struct TSignature {
  TBigInteger r, s;
};

TBytes Encode(const TSignature& signature, TKvECSignatureFormat format) {
  const TBytes r = SignedBytes(signature.r), s = SignedBytes(signature.s);
  TBytes numbers, sequence;
  if (format == sfSSH) {
    AppendSSH(numbers, r);
    AppendSSH(numbers, s);
    return numbers;
  }
  AppendDer(numbers, kDerInteger, r);
  AppendDer(numbers, kDerInteger, s);
  AppendDer(sequence, kDerSequence, numbers);
  return sequence;
}

TSignature Decode(TByteView data, TKvECSignatureFormat format) {
  TByteView numbers = format == sfSSH ? data : TakeDer(data, kDerSequence);
  const auto take = [&] { return format == sfSSH ? TakeSSH(numbers) : TakeDer(numbers, kDerInteger); };
  const TBigInteger r = TBigInteger::FromBytes(take());
  return {r, TBigInteger::FromBytes(take())};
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
  if (d <= 0 || d >= order_) throw EKvError(seInvalidInputArgs);
  while (true) {
    const TBigInteger k = RandomBelow(order_);
    const TBigInteger r = MulPoint(base_, k).X.Mod(order_);
    const TBigInteger s = (k.ModInverse(order_) * (d * r + e)).Mod(order_);
    if (!r.IsZero() && !s.IsZero()) return Encode({r, s}, format);
  }
}

bool TKvECCryptographyBI::VerifyHash(TByteView hash, TByteView signature, TByteView publicPoint,
                                     TKvECSignatureFormat format) const {
  const TBigInteger& n = order_;
  const auto [r, s] = Decode(signature, format);
  if (r.IsZero() || r >= n || s.IsZero() || s >= n) return false;

  const TBigInteger w = s.ModInverse(n);
  const TKvECPointBI first = Multiply(base_, (HashToNumber(hash) * w).Mod(n));
  const TKvECPointBI second = Multiply(DecodePointFromOctetString(publicPoint), (r * w).Mod(n));
  // Without the first product, that of a hash of zero, anyone could make a signature that fits.
  if (first.Z.IsZero() || second.Z.IsZero()) return false;
  const TKvECPointBI sum = AddPoints(first, NormalizePoint(second));
  return !sum.Z.IsZero() && NormalizePoint(sum).X.Mod(n) == r;
}

}  // namespace kelvorn
