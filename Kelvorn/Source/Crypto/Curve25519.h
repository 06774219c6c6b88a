// Curve25519: key agreement by X25519 (RFC 7748) and signatures by Ed25519 (RFC 8032).
// What depends on a secret takes the same time and touches the same memory whatever the secret is.
#pragma once

#include <array>

#include "Base/Bytes.h"

namespace kelvorn {

// A scalar, a seed or an encoded point.
using TBytes32 = std::array<uint8_t, 32>;

// The point that both sides of an agreement begin with.
inline constexpr TBytes32 kX25519BasePoint = {9};

// Any 32 bytes are a scalar and a point. Points of small order give zero, which the caller has to refuse.
TBytes32 X25519ScalarMult(const TBytes32& scalar, const TBytes32& point);

TBytes32 Ed25519CalcPublicKey(const TBytes32& seed);
// The public key must be the seed's own: a signature made with another one verifies with neither.
std::array<uint8_t, 64> Ed25519Sign(TByteView message, const TBytes32& seed, const TBytes32& publicKey);
bool Ed25519Verify(TByteView message, TByteView signature, const TBytes32& publicKey);

}  // namespace kelvorn
