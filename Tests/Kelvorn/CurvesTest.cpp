/*
 * Checks elliptic curve keys, signatures and shared secrets against OpenSSL, against published
 * vectors and at the edges of the valid ranges. PeerKey carries our key over to OpenSSL, and the
 * Peer helpers run its half of each exchange, so a mistake that our signing and verifying have in
 * common still shows. Later tests build curves directly from a table row or from explicit numbers,
 * among them tiny or wrong ones that no table would hold. Refusals are compared by error code,
 * since a wrong format, a bad argument and a point at infinity have to stay distinct.
 */
#include "Crypto/CurvesBI.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/objects.h>
#include <openssl/param_build.h>

#include "Crypto/CurvesX25519.h"
#include "Crypto/SeededRandom.h"
#include "NumberPeer.h"

using namespace kelvorn;

namespace {

// The free function is part of the type, so a TPeerObject is made from the bare pointer alone,
// without a deleter passed along.
template <class T, void (*kFree)(T*)>
struct TFree {
  void operator()(T* object) const { kFree(object); }
};
template <class T, void (*kFree)(T*)>
using TPeerObject = std::unique_ptr<T, TFree<T, kFree>>;
using TPeerKey = TPeerObject<EVP_PKEY, EVP_PKEY_free>;
using TPeerKeyContext = TPeerObject<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;

// The value of the enumeration is the index, so the table has to keep the order of TKvECName.
const TKvECParameters& Row(TKvECName name) {
  return EllipticCurvesParameters[static_cast<size_t>(name)];
}

int CurveNid(const TKvECParameters& row) {
  // OBJ_txt2nid needs a text that ends with a zero; the temporary string provides it and lives
  // until the call is over.
  return OBJ_txt2nid(std::string(row.OID).c_str());
}

// Our key in OpenSSL's hands.
TPeerKey PeerKey(const TKvECParameters& row, const TKvECData& key) {
  const TPeerNumber koef(key.PrivateKoef);
  const TPeerObject<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> builder(OSSL_PARAM_BLD_new());
  // A length of zero lets OpenSSL measure the name itself.
  OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, OBJ_nid2sn(CurveNid(row)), 0);
  OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, key.PublicPoint.data(),
                                   key.PublicPoint.size());
  // The builder keeps only the addresses of what is pushed and copies the contents in
  // OSSL_PARAM_BLD_to_param, so koef and key have to live until then.
  OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, koef);
  const TPeerObject<OSSL_PARAM, OSSL_PARAM_free> parameters(OSSL_PARAM_BLD_to_param(builder.get()));
  const TPeerKeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
  // This stays null unless EVP_PKEY_fromdata succeeds, and AgreesWithPeer asserts that the key is
  // there.
  EVP_PKEY* made = nullptr;
  EVP_PKEY_fromdata_init(context.get());
  EVP_PKEY_fromdata(context.get(), &made, EVP_PKEY_KEYPAIR, parameters.get());
  return TPeerKey(made);
}

TBytes PublicPoint(const TPeerKey& key) {
  uint8_t* octets = nullptr;
  // OpenSSL allocates the octets and leaves it to the caller to free them, so they are copied
  // first.
  const size_t size = EVP_PKEY_get1_encoded_public_key(key.get(), &octets);
  const TBytes point(octets, octets + size);
  OPENSSL_free(octets);
  return point;
}

// The init function selects the operation, such as signing or deriving, and has to run on the
// context before that operation.
TPeerKeyContext Use(const TPeerKey& key, int (*init)(EVP_PKEY_CTX*)) {
  TPeerKeyContext context(EVP_PKEY_CTX_new(key.get(), nullptr));
  EXPECT_EQ(init(context.get()), 1);
  return context;
}

bool PeerVerifies(const TPeerKey& key, const TBytes& hash, const TBytes& signature) {
  const auto context = Use(key, EVP_PKEY_verify_init);
  // Only 1 means a valid signature: 0 stands for a mismatch and negative values for errors, which
  // would count as true if converted to bool.
  return EVP_PKEY_verify(context.get(), signature.data(), signature.size(), hash.data(), hash.size()) == 1;
}

TBytes PeerSigns(const TPeerKey& key, const TBytes& hash) {
  const auto context = Use(key, EVP_PKEY_sign_init);
  // This is room and not the expected size. The length of a DER signature varies with the leading
  // bits of its two numbers, so EVP_PKEY_sign reports what it wrote in size.
  TBytes signature(200);
  size_t size = signature.size();
  EXPECT_EQ(EVP_PKEY_sign(context.get(), signature.data(), &size, hash.data(), hash.size()), 1);
  signature.resize(size);
  return signature;
}

TBytes PeerDerives(const TPeerKey& key, const TPeerKey& peer) {
  const auto context = Use(key, EVP_PKEY_derive_init);
  TBytes secret(100);
  size_t size = secret.size();
  EXPECT_EQ(EVP_PKEY_derive_set_peer(context.get(), peer.get()), 1);
  EXPECT_EQ(EVP_PKEY_derive(context.get(), secret.data(), &size), 1);
  secret.resize(size);
  return secret;
}

class EveryCurve : public testing::TestWithParam<TKvECParameters> {};

}  // namespace

TEST_P(EveryCurve, AgreesWithPeer) {
  const TKvECParameters& row = GetParam();
  const TPeerObject<EC_GROUP, EC_GROUP_free> group(EC_GROUP_new_by_curve_name(CurveNid(row)));
  const TPeerNumber p, a, b, x, y;
  EC_GROUP_get_curve(group.get(), p, a, b, PeerContext());
  EC_POINT_get_affine_coordinates(group.get(), EC_GROUP_get0_generator(group.get()), x, y, PeerContext());
  // The table is compared before any key is made, so a wrong digit shows up under its own name and
  // not just as a failed signature.
  EXPECT_EQ(Hex(row.p), p.Value());
  EXPECT_EQ(Hex(row.a), a.Value());
  EXPECT_EQ(Hex(row.b), b.Value());
  EXPECT_EQ(Hex(row.Gx), x.Value());
  EXPECT_EQ(Hex(row.Gy), y.Value());

  const TKvCustomECCryptography& curve = ECCryptography(row.ECName);
  const TKvECData ours = curve.GenerateKeyPair();
  const TPeerKey peerOurs = PeerKey(row, ours), other(EVP_EC_gen(OBJ_nid2sn(CurveNid(row))));
  ASSERT_TRUE(peerOurs && other);

  // Longer than the order on most curves, and there seldom cut at a whole byte.
  const TBytes hash = TKvRandom::Random(64);
  // Each side judges the work of the other. For the secret, our number times the other point must
  // equal the other number times our point, as a(bG) = b(aG).
  EXPECT_TRUE(PeerVerifies(peerOurs, hash, curve.SignHash(hash, ours)));
  EXPECT_TRUE(curve.VerifyHash(hash, PeerSigns(peerOurs, hash), ours.PublicPoint));
  EXPECT_EQ(curve.SharedSecret(ours.PrivateKoef, PublicPoint(other)), PeerDerives(other, peerOurs));
}

// The first row of the table is left out. Each row taken must be known to OpenSSL as an EC group,
// and its short name, such as prime256v1 for secp256r1, becomes the name of the test, so names
// must be unique.
INSTANTIATE_TEST_SUITE_P(Curves, EveryCurve,
                         testing::ValuesIn(EllipticCurvesParameters.begin() + 1, EllipticCurvesParameters.end()),
                         [](const auto& row) { return std::string(OBJ_nid2sn(CurveNid(row.param))); });

// RFC 6979, A.2.5 and A.2.8: SHA-256 of "sample".
TEST(Curves, VerifiesPublishedSignatures) {
  const TBytes hash = HexToBytes("AF2BDBE1AA9B6EC1E2ADE1D694F41FC71A831D0268E9891562113D8A62ADD1BF");
  const struct {
    TKvECName curve;
    std::string_view publicPoint, signature;
  } cases[] = {
      {secp256r1,
       "0460FED4BA255A9D31C961EB74C6356D68C049B8923B61FA6CE669622E60F29FB6"
       "7903FE1008B8BC99A41AE9E95628BC64F2F1B20C2D7E9F5177A3C294D4462299",
       "3046022100EFD48B2AACB6A8FD1140DD9CD45E81D69D2C877B56AAF991C34D0EA84EAF3716"
       "022100F7CB1C942D657C41D436C7A1B6E29F65F3E900DBB9AFF4064DC4AB2F843ACDA8"},
      {sect163k1, "04079AEE090DB05EC252D5CB4452F356BE198A4FF96F0782E29634DDC9A31EF40386E896BAA18B53AFA5A3",
       "302E02150113A63990598A3828C407C0F4D2438D990DF99A7F021501313A2E03F5412DDB296A22E2C455335545672D9F"},
  };
  // In the first signature 022100EF announces 0x21 bytes: the number begins with a set bit, so DER
  // puts a zero byte in front to keep it positive.
  for (const auto& c : cases) {
    const TKvCustomECCryptography& curve = ECCryptography(c.curve);
    TBytes changed = hash;
    // The change has to be at the front: of a hash longer than the order only the leading bits
    // count, for sect163k1 163 of these 256, so a change in the last byte would go unnoticed
    // there.
    changed[0] ^= 1;
    EXPECT_TRUE(curve.VerifyHash(hash, HexToBytes(c.signature), HexToBytes(c.publicPoint)));
    EXPECT_FALSE(curve.VerifyHash(changed, HexToBytes(c.signature), HexToBytes(c.publicPoint)));
  }
}

TEST(Curves, MultipliesPointsUpToTheOrder) {
  const TKvECCryptographyFp prime(Row(secp256r1));
  const TKvECCryptographyF2m binary(Row(sect163r1));
  const TKvECPointBI& g = prime.BasePoint();
  const TKvECPointBI& h = binary.BasePoint();
  // One less than the order gives the negative of the point. On a prime curve that is (x, p - y),
  // on a binary curve (x, x + y), where adding is an exclusive or.
  EXPECT_EQ(prime.MulPoint(g, prime.Order() - 1), (TKvECPointBI{g.X, Hex(Row(secp256r1).p) - g.Y, 1}));
  EXPECT_EQ(binary.MulPoint(h, binary.Order() - 1), (TKvECPointBI{h.X, h.X ^ h.Y, 1}));
  // Factors above the order are allowed and wrap around, but the order itself and zero lead to
  // infinity, which is reported as an error.
  EXPECT_EQ(prime.MulPoint(g, prime.Order() + 1), g);
  EXPECT_EQ(ErrorOf([&] { prime.MulPoint(g, prime.Order()); }), sePointInfinitive);
  EXPECT_EQ(ErrorOf([&] { binary.MulPoint(h, 0); }), sePointInfinitive);
  // The point passed in must have 1 as its third coordinate.
  EXPECT_EQ(ErrorOf([&] { prime.MulPoint({g.X, g.Y, 2}, 1); }), seInvalidInputArgs);
}

TEST(Curves, ReadsOnlyPointsOfTheCurve) {
  const TKvECCryptographyFp curve(Row(secp521r1));
  const TBytes good = curve.EncodePointToOctetString(curve.BasePoint());
  // 521 bits need 66 bytes, so the prefix and two coordinates make 1 + 2 * 66 = 133.
  EXPECT_EQ(good.size(), 133u);
  EXPECT_EQ(curve.DecodePointFromOctetString(good), curve.BasePoint());
  // A single zero byte stands for infinity in both directions.
  EXPECT_EQ(curve.DecodePointFromOctetString(TBytes{0}), TKvECPointBI{});
  EXPECT_EQ(curve.EncodePointToOctetString({}), TBytes{0});

  TBytes moved = good, nullPoint(good.size());
  // This moves y by one bit and so takes the point off the curve. The null point has a proper
  // prefix and size, but (0, 0) does not solve the equation either.
  moved.back() ^= 1;
  nullPoint[0] = 4;
  // The prefix 2 and one coordinate, 67 bytes, are the standard compressed form, which is refused
  // as well.
  TBytes compressed(good.begin(), good.begin() + 67);
  compressed[0] = 2;
  for (const TBytes& bad :
       {TBytes{}, TBytes{4}, TBytes(good.begin(), good.end() - 1), moved, nullPoint, compressed}) {
    EXPECT_EQ(ErrorOf([&] { curve.DecodePointFromOctetString(bad); }), seWrongECPointFormat) << BytesToHex(bad);
    EXPECT_EQ(ErrorOf([&] { curve.SharedSecret(5, bad); }), seWrongECPointFormat);
  }
  // Infinity is well formed, so decoding accepts it and SharedSecret itself has to refuse it, with
  // a different error.
  EXPECT_EQ(ErrorOf([&] { curve.SharedSecret(5, TBytes{0}); }), seInvalidInputArgs);
}

TEST(Curves, ReadsSignaturesInTheirFormat) {
  const TKvCustomECCryptography& curve = ECCryptography(secp160r1);
  const TKvECData key = curve.GenerateKeyPair();
  const TBytes hash(20, 7);
  const TBytes der = curve.SignHash(hash, key), ssh = curve.SignHash(hash, key, sfSSH);
  EXPECT_TRUE(curve.VerifyHash(hash, ssh, key.PublicPoint, sfSSH));
  // The SSH format begins each number with a length of four bytes. The DER header read that way,
  // 30 xx 02 xx, announces some 800 million bytes, so the data ends too early.
  EXPECT_EQ(ErrorOf([&] { curve.VerifyHash(hash, der, key.PublicPoint, sfSSH); }), seUnexpectedEOP);
  EXPECT_EQ(ErrorOf([&] { curve.VerifyHash(hash, ssh, key.PublicPoint); }), seWrongDataFormat);
  // A signature cut anywhere, even to nothing, is an error of format and not just a mismatch.
  for (size_t size = 0; size < der.size(); ++size)
    EXPECT_EQ(ErrorOf([&] { curve.VerifyHash(hash, TByteView(der).first(size), key.PublicPoint); }),
              seWrongDataFormat);
}

TEST(Curves, RefusesNumbersThatProveNothing) {
  const TKvECCryptographyFp curve(Row(secp160r1));
  const TBytes publicPoint = curve.EncodePointToOctetString(curve.MulPoint(curve.BasePoint(), 1234567));
  // The subspan skips the prefix byte and takes x of the public point Q. With r = s = x and a hash
  // of zero, verifying works out 0 * G + (r / s) * Q = Q, whose x is r again. The formula alone
  // would accept this without any private key, so VerifyHash has to refuse it separately.
  const TBigInteger n = curve.Order(), r = TBigInteger::FromBytes(TByteView(publicPoint).subspan(1, 20)).Mod(n);
  const struct {
    TBigInteger r, s;
    const char* why;
  } cases[] = {
      {0, 1, "r is zero"},
      {1, 0, "s is zero"},
      {n, 1, "r is the order"},
      {1, n, "s is the order"},
      {r, r, "anyone can make this signature of a hash of zero"},
  };
  for (const auto& c : cases) {
    TBytes signature;
    for (const TBigInteger& number : {c.r, c.s}) {
      // The order of secp160r1 has 161 bits, so n needs 21 bytes although the field needs only 20.
      const TBytes bytes = number.GetBytes(21);
      signature.insert(signature.end(), {0, 0, 0, 21});
      signature.insert(signature.end(), bytes.begin(), bytes.end());
    }
    EXPECT_FALSE(curve.VerifyHash(TBytes(20), signature, publicPoint, sfSSH)) << c.why;
  }
  // A private number has to be below the order, and signing checks that too.
  EXPECT_EQ(ErrorOf([&] { curve.SignHash(TBytes(20), {publicPoint, n}, sfDER); }), seInvalidInputArgs);
}

TEST(Curves, Curve25519HasOneKindOfKeyForEachUse) {
  const TKvCustomECCryptography& agreement = ECCryptography(x25519);
  const TKvECData ours = agreement.GenerateKeyPair(), other = agreement.GenerateKeyPair();
  const TBytes secret = agreement.SharedSecret(ours.PrivateKoef, other.PublicPoint);
  EXPECT_EQ(secret.size(), agreement.Size());
  EXPECT_EQ(secret, agreement.SharedSecret(other.PrivateKoef, ours.PublicPoint));
  // A public key of 32 zero bytes has the right size, but its product is zero. SharedSecret turns
  // that into an error, while MulPoint below returns the zeros as they are.
  EXPECT_EQ(ErrorOf([&] { agreement.SharedSecret(ours.PrivateKoef, TBytes(32)); }), sePointInfinitive);
  EXPECT_EQ(ErrorOf([&] { agreement.SharedSecret(ours.PrivateKoef, TBytes(31)); }), seWrongECPointFormat);
  EXPECT_EQ(TKvECCryptographyX25519(phPure).MulPoint(TBytes(32), ours.PrivateKoef), TBytes(32));

  // RFC 8032, 7.1, test 2
  const TKvECCryptographyX25519 ed25519(phHash);
  const TKvCustomECCryptography& signing = ed25519;
  const TKvECData key{
      HexToBytes("3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c"),
      TBigInteger::FromBytesLE(HexToBytes("4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb"))};
  // The single byte is the message itself: SignHash on this curve signs its argument as given,
  // which is why the published signature comes out.
  const TBytes message = {0x72}, signature = signing.SignHash(message, key);
  EXPECT_EQ(BytesToHex(signature),
            "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da"
            "085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00");
  EXPECT_TRUE(signing.VerifyHash(message, signature, key.PublicPoint));
  const TKvECData made = signing.GenerateKeyPair();
  EXPECT_TRUE(signing.VerifyHash(message, signing.SignHash(message, made), made.PublicPoint));
}

TEST(Curves, TheNumbersOfCurve25519AreAPointOfItsTwistedForm) {
  const TKvECParameters& row = Row(x25519);
  const TBigInteger p = Hex(row.p), x = Hex(row.Gx), y = Hex(row.Gy), xx = x * x, yy = y * y;
  // -x^2 + y^2 = 1 + d x^2 y^2 with d = -(a - 2) / (a + 2)
  const TBigInteger a = Hex(row.a);
  // The equation is multiplied by a + 2, so that no division modulo p is needed. With a = 486662,
  // d is -486660 / 486664, which is -121665 / 121666.
  EXPECT_EQ(((yy - xx - 1) * (a + 2) + (a - 2) * xx * yy).Mod(p), TBigInteger());
  EXPECT_EQ(Hex(row.n).BitCount(), 253u);
}

TEST(Curves, AreEqualByTheirNumbers) {
  // The seed and the cofactor belong to neither curve. Equals has to hold all the same, so it must
  // not compare them.
  const auto numbersOf = [](TKvECName name) {
    const TKvECParameters& row = Row(name);
    return TKvECExplicitParameters{{row.p, 16},  {row.a, 16}, {row.b, 16}, {row.Gx, 16},
                                   {row.Gy, 16}, {row.n, 16}, {1, 2, 3},   4};
  };
  const TKvECCryptographyFp prime(numbersOf(secp160r1));
  const TKvECCryptographyF2m binary(numbersOf(sect163k1));
  for (const TKvECParameters& row : EllipticCurvesParameters) {
    const TKvCustomECCryptography& named = ECCryptography(row.ECName);
    EXPECT_EQ(named.IsNamed(), row.ECName != x25519);
    EXPECT_EQ(named.Equals(prime), row.ECName == secp160r1);
    EXPECT_EQ(binary.Equals(named), row.ECName == sect163k1);
    EXPECT_EQ(TKvECCryptographyX25519(phHash).Equals(named), row.ECName == x25519);
  }
  EXPECT_FALSE(prime.IsNamed());
  EXPECT_EQ(prime.Seed(), (TBytes{1, 2, 3}));
  EXPECT_EQ(prime.Cofactor(), 4);

  const TKvECData key = prime.GenerateKeyPair();
  const TBytes hash(20, 7);
  // The curve made from bare numbers has to work together with the named one: a key and signature
  // of the first pass with the second.
  EXPECT_TRUE(ECCryptography(secp160r1).VerifyHash(hash, prime.SignHash(hash, key, sfDER), key.PublicPoint));

  TKvECExplicitParameters changed = numbersOf(secp160r1);
  // One more in y takes the base point off the curve. The constructor accepts this and
  // GenerateKeyPair notices it, whereas empty parameters already fail on construction.
  changed.Gy = changed.Gy + 1;
  EXPECT_FALSE(TKvECCryptographyFp(changed).Equals(prime));
  EXPECT_EQ(ErrorOf([&] { TKvECCryptographyFp(changed).GenerateKeyPair(); }), seWrongEllipticCurvesParameters);
  EXPECT_EQ(ErrorOf([] { TKvECCryptographyFp(TKvECExplicitParameters{}); }), seECCryptographyNotInitialized);
}

TEST(Curves, GiveUpWhereNoSignatureExists) {
  // (2, 0) on y^2 = x^3 + x + 1 modulo 11 has the order 2, so that every r is zero.
  const TKvECCryptographyFp curve(TKvECExplicitParameters{11, 1, 1, 2, 0, 2});
  const TKvECData key = curve.GenerateKeyPair();
  // The order 2 leaves 1 as the only possible key and nonce, and r = 2 mod 2 = 0. Signing normally
  // draws again when r is zero, which would go on forever here, so it has to end with an error.
  EXPECT_EQ(ErrorOf([&] { curve.SignHash(TBytes(20, 7), key, sfDER); }), seWrongEllipticCurvesParameters);
}

TEST(Curves, DrawKeysFromTheGivenSource) {
  TKvRandomLFSR random;
  for (const TKvECName name : {x25519, secp160k1, sect163k1}) {
    const auto draw = [&] { return ECCryptography(name).GenerateKeyPair(&random).PublicPoint; };
    random.Randomize(AsBytes("seed"));
    const TBytes first = draw();
    // A second draw without a new seed must differ, which shows that the key really comes from the
    // source. The same seed then has to bring back the first key, whatever was drawn in between.
    EXPECT_NE(draw(), first);
    random.Randomize(AsBytes("seed"));
    EXPECT_EQ(draw(), first);
  }
  EXPECT_EQ(ErrorOf([] { TKvECCryptographyX25519(phCtx).CalcPublicPoint(1); }), sePreHashTypeNotSupported);
}

TEST(Curves, WritePrivateNumbersInTheSizeOfTheField) {
  const TKvCustomECCryptography& curve = ECCryptography(secp160r1);
  // The field has 160 bits, so 1 is padded to 20 bytes or 40 digits. That size is only a minimum:
  // 2^160 takes 21 bytes and keeps its leading 01, which matters because the order is larger than
  // 2^160.
  EXPECT_EQ(BytesToHex(curve.BigIntegerToOctetString(1)), std::string(39, '0') + '1');
  EXPECT_EQ(BytesToHex(curve.BigIntegerToOctetString(TBigInteger(1) << 160)), "01" + std::string(40, '0'));
}
