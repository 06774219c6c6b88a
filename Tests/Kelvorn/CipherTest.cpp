/*
 * Compares the symmetric ciphers with OpenSSL on random keys and texts, and with fixed values
 * where a scheme such as bcrypt combines many steps. The tests work through TSymmetricAlgorithm,
 * whose objects carry state: mode, key, vector, and the chaining value or counter that one call
 * leaves for the next. A test therefore sets mode and key first and sets or clears the vector
 * whenever a new message begins. PeerEncrypt gives the expected bytes, while Encoded and Decoded
 * run a cipher on a copy of the data.
 */
#include "Crypto/Cipher.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "Base/Errors.h"
#include "Crypto/Ciphers.h"
#include "Crypto/Random.h"
#include "OldAlgorithms.h"
#include "Support/MessageOf.h"

using namespace kelvorn;

namespace {

// Gives each cipher class a factory of the same type, so that tables can hold it as a function
// pointer.
template <class TCipher>
std::unique_ptr<TSymmetricAlgorithm> Make() {
  return std::make_unique<TCipher>();
}

// A message as OpenSSL encrypts it, which knows its ciphers by name and mode.
TBytes PeerEncrypt(const std::string& name, TByteView key, TByteView iv, TByteView message, TByteView aad = {},
                   TAEADTag* tag = nullptr) {
  const std::unique_ptr<EVP_CIPHER, decltype(&EVP_CIPHER_free)> cipher(
      EVP_CIPHER_fetch(nullptr, name.c_str(), nullptr), EVP_CIPHER_free);
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                EVP_CIPHER_CTX_free);
  EVP_CIPHER_CTX* const c = context.get();
  EXPECT_TRUE(cipher) << name;
  // Selects the cipher alone. Key and vector follow in a second call, because the key length, the
  // RC2 bits and the vector length must be known before they are used.
  EXPECT_EQ(EVP_EncryptInit_ex2(c, cipher.get(), nullptr, nullptr, nullptr), 1);
  // Without padding the output is as long as the message, like that of the tested ciphers.
  EVP_CIPHER_CTX_set_padding(c, 0);
  EXPECT_EQ(EVP_CIPHER_CTX_set_key_length(c, static_cast<int>(key.size())), 1) << name;
  // RC2 has an effective key size apart from its key length. It is matched to the key here, 40
  // bits for 5 bytes.
  if (name.starts_with("RC2"))
    EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_SET_RC2_KEY_BITS, static_cast<int>(8 * key.size()), nullptr);
  if (tag) EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_AEAD_SET_IVLEN, static_cast<int>(iv.size()), nullptr);
  EXPECT_EQ(EVP_EncryptInit_ex2(c, nullptr, key.data(), iv.empty() ? nullptr : iv.data(), nullptr), 1) << name;

  // The extra byte gives even an empty message a buffer with a valid address. It is removed at the
  // end.
  TBytes encrypted(message.size() + 1);
  int size = 0;
  // A null output marks the bytes as authenticated but not encrypted. They must come before the
  // message.
  if (!aad.empty()) EVP_EncryptUpdate(c, nullptr, &size, aad.data(), static_cast<int>(aad.size()));
  if (!message.empty())
    EVP_EncryptUpdate(c, encrypted.data(), &size, message.data(), static_cast<int>(message.size()));
  EXPECT_EQ(EVP_EncryptFinal_ex(c, encrypted.data() + message.size(), &size), 1) << name;
  // The tag exists only after the final call.
  if (tag) EVP_CIPHER_CTX_ctrl(c, EVP_CTRL_AEAD_GET_TAG, 16, tag->data());
  encrypted.pop_back();
  return encrypted;
}

// Takes the data by value, so the caller's text stays. The cipher is a reference and moves on with
// each call.
TBytes Encoded(TSymmetricAlgorithm& cipher, TBytes data) {
  cipher.EncodeBuffer(data);
  return data;
}
TBytes Decoded(TSymmetricAlgorithm& cipher, TBytes data) {
  cipher.DecodeBuffer(data);
  return data;
}

// Create makes a new object each time, so no state passes from one round to the next. KeySize is
// in bytes.
struct TCase {
  std::unique_ptr<TSymmetricAlgorithm> (*Create)();
  size_t KeySize;
  std::string PeerName;
};
// Variable-length ciphers appear with short and long keys. CAST5 has 12 rounds for keys up to 80
// bits and 16 above, so 10 and 11 bytes cover both sides of that border.
const TCase kCases[] = {
    {Make<TCipher_Rijndael>, 16, "AES-128"}, {Make<TCipher_Rijndael>, 24, "AES-192"},
    {Make<TCipher_Rijndael>, 32, "AES-256"}, {Make<TCipher_1DES>, 8, "DES"},
    {Make<TCipher_3DES>, 16, "DES-EDE"},     {Make<TCipher_3DES>, 24, "DES-EDE3"},
    {Make<TCipher_Blowfish>, 4, "BF"},       {Make<TCipher_Blowfish>, 16, "BF"},
    {Make<TCipher_Blowfish>, 56, "BF"},      {Make<TCipher_Cast128>, 5, "CAST5"},
    {Make<TCipher_Cast128>, 10, "CAST5"},    {Make<TCipher_Cast128>, 11, "CAST5"},
    {Make<TCipher_Cast128>, 16, "CAST5"},    {Make<TCipher_RC2>, 5, "RC2"},
    {Make<TCipher_RC2>, 16, "RC2"},          {Make<TCipher_RC2>, 128, "RC2"},
};

struct Cipher : testing::Test {
  TOldAlgorithms Old;
};

}  // namespace

TEST_F(Cipher, EncryptsLikeThePeer) {
  for (const auto& c : kCases)
    for (int i = 0; i < 20; ++i) {
      const auto cipher = c.Create();
      const TBytes key = TKvRandom::Random(c.KeySize), iv = TKvRandom::Random(cipher->BlockSize());
      const TBytes text = TKvRandom::Random(5 * cipher->BlockSize());

      cipher->SetMode(cmECB);
      cipher->SetKey(key);
      // OpenSSL calls the ECB form of triple DES by the bare cipher name; the others take a
      // suffix.
      const std::string ecb = c.PeerName == "DES-EDE" || c.PeerName == "DES-EDE3" ? c.PeerName : c.PeerName + "-ECB";
      const TBytes blocks = Encoded(*cipher, text);
      ASSERT_EQ(blocks, PeerEncrypt(ecb, key, {}, text)) << c.PeerName << " " << c.KeySize;
      EXPECT_EQ(Decoded(*cipher, blocks), text) << c.PeerName;

      // The key stays in force when the mode changes.
      cipher->SetMode(cmCBC);
      cipher->SetIV(iv);
      const TBytes chained = Encoded(*cipher, text);
      EXPECT_EQ(chained, PeerEncrypt(c.PeerName + "-CBC", key, iv, text)) << c.PeerName;
      // Encoding moved the chaining value on, so the vector must be set again before the same
      // message is decoded.
      cipher->SetIV(iv);
      EXPECT_EQ(Decoded(*cipher, chained), text) << c.PeerName;
    }
}

TEST_F(Cipher, CountsLikeThePeer) {
  TCipher_Rijndael cipher;
  cipher.SetMode(cmCTR);
  const TBytes key = TKvRandom::Random(16), text = TKvRandom::Random(100);
  TBytes iv(16, 0xff);  // the carry runs through the whole vector
  // The first block uses the counter 7f ff ... ff, the second 80 00 ... 00.
  iv[0] = 0x7f;
  cipher.SetKey(key);
  cipher.SetIV(iv);
  EXPECT_EQ(Encoded(cipher, text), PeerEncrypt("AES-128-CTR", key, iv, text));
}

// With this key, the vector leads to a counter whose last four bytes are all ones. The carry ends with them.
TEST_F(Cipher, CountsInFourBytesWhenItAuthenticates) {
  TCipher_Rijndael cipher;
  cipher.SetMode(cmGCM);
  // GCM hashes a vector that is not 12 bytes long into its first counter, so the 16 bytes here do
  // not serve as the counter themselves. A carry into the fifth byte from the end would give other
  // bytes than the peer.
  const TBytes key(16), iv = HexToBytes("bc78a2555e228889f883b3440e83bd42"), text = TKvRandom::Random(100);
  cipher.SetKey(key);
  cipher.SetIV(iv);
  TAEADTag tag;
  EXPECT_EQ(Encoded(cipher, text), PeerEncrypt("AES-128-GCM", key, iv, text, {}, &tag));
  EXPECT_EQ(cipher.AEADTag(), tag);
}

TEST_F(Cipher, Chacha20IsAKeystream) {
  TCipher_Chacha20Poly1305 cipher;
  cipher.SetMode(cmCTR);
  const TBytes key = TKvRandom::Random(32), text = TKvRandom::Random(200);
  TBytes iv = TKvRandom::Random(12);
  cipher.SetKey(key);
  cipher.SetIV(iv);
  // The peer takes 16 bytes: a block counter in the first four, lowest byte first, then the
  // 12-byte nonce.
  iv.insert(iv.begin(), 4, 0);  // where the peer counts
  EXPECT_EQ(Encoded(cipher, text), PeerEncrypt("ChaCha20", key, iv, text));

  cipher.SetIV(TBytes(12));
  iv.assign(16, 0);
  // The 200 bytes above used three whole blocks of 64 and 8 bytes of a fourth. The rest of that
  // fourth block is dropped, and the next message starts with block 4.
  iv[0] = 4;  // blocks begun so far
  EXPECT_EQ(Encoded(cipher, text), PeerEncrypt("ChaCha20", key, iv, text)) << "a nonce leaves the counter alone";
}

TEST_F(Cipher, MakesKeysAndVectors) {
  for (const auto& c : kCases) {
    const auto cipher = c.Create(), other = c.Create();
    // Before a key is set, KeySize reports the largest legal size. It is in bytes, the legal sizes
    // are in bits.
    EXPECT_EQ(cipher->KeySize() * 8, cipher->LegalKeySizes().MaxSize);
    EXPECT_FALSE(cipher->Initialized());
    cipher->SetKey(TBytes(c.KeySize));
    EXPECT_TRUE(cipher->Initialized());
    // The new key is as long as the one set before, not as long as the largest allowed. It is also
    // put to use at once, like the vector below, since the other cipher can decode what this one
    // encodes.
    const TSecretBytes key = cipher->GenerateKey();
    const TBytes iv = cipher->GenerateIV(), text(2 * cipher->BlockSize());
    EXPECT_EQ(key.size(), c.KeySize);
    EXPECT_NE(key, TSecretBytes(c.KeySize));
    other->SetKey(key);
    other->SetIV(iv);
    EXPECT_EQ(Decoded(*other, Encoded(*cipher, text)), text) << c.PeerName;
  }
}

TEST_F(Cipher, EncryptsMessagesOfTheirOwn) {
  TCipher_RC4 stream;
  stream.SetMode(cmECB);
  stream.GenerateKey();
  TCipher_Rijndael chain;
  chain.GenerateKey();
  chain.GenerateIV();
  for (TSymmetricAlgorithm* cipher : std::initializer_list<TSymmetricAlgorithm*>{&stream, &chain}) {
    TBytes first(50, 'x'), second = first;
    // CodeBuffer starts each call from the same state, so equal texts give equal results.
    // EncodeBuffer would continue the first message.
    cipher->CodeBuffer(first);
    cipher->CodeBuffer(second);
    EXPECT_EQ(first, second);
    EXPECT_NE(first, TBytes(50, 'x'));
  }
}

TEST_F(Cipher, ContinuesAMessageInTheNextCall) {
  for (const TCipherMode mode : {cmCBC, cmCTR})
    for (const auto& c : kCases) {
      // Neither cipher gets a vector, so both start from the same initial state. The pieces match
      // only if each call hands its chaining value or counter to the next.
      const auto whole = c.Create(), cut = c.Create();
      const TBytes key = TKvRandom::Random(c.KeySize), text = TKvRandom::Random(3 * whole->BlockSize());
      for (auto* cipher : {whole.get(), cut.get()}) {
        cipher->SetMode(mode);
        cipher->SetKey(key);
      }
      TBytes pieces = text;
      for (size_t i = 0; i < pieces.size(); i += cut->BlockSize())
        cut->EncodeBuffer(std::span(pieces).subspan(i, cut->BlockSize()));
      EXPECT_EQ(pieces, Encoded(*whole, text)) << c.PeerName;
    }
}

// Stored values depend on how a last part of a block is chained.
TEST_F(Cipher, AddsTheEncryptedFeedbackToAPartOfABlock) {
  // The second cipher has the same key but encrypts bare blocks, which makes the inner steps of
  // the first one visible.
  TCipher_Blowfish cipher, blocks;
  const TBytes key = TKvRandom::Random(16), text = TKvRandom::Random(13);
  cipher.SetKey(key);
  blocks.SetMode(cmECB);
  blocks.SetKey(key);

  // Of 13 bytes, 8 form a whole block. The other 5 are combined with the encryption of the first
  // encrypted block.
  const TBytes encrypted = Encoded(cipher, text);
  const TBytes first(encrypted.begin(), encrypted.begin() + 8), added = Encoded(blocks, first);
  for (size_t i = 8; i < 13; ++i) EXPECT_EQ(encrypted[i], text[i] ^ added[i - 8]);

  // The next call starts from both.
  TBytes next(8);
  for (size_t i = 0; i < 8; ++i) next[i] = first[i] ^ added[i];
  // Eight zero bytes leave the chaining value unchanged before it is encrypted, so the result
  // reveals that value.
  EXPECT_EQ(Encoded(cipher, TBytes(8)), Encoded(blocks, next));

  // Goes back to the starting vector, without which the decoding would continue the chain.
  cipher.ClearIV();
  EXPECT_EQ(Decoded(cipher, encrypted), text);
}

TEST_F(Cipher, AuthenticatesLikeThePeer) {
  const struct {
    std::unique_ptr<TSymmetricAlgorithm> (*Create)();
    const char* PeerName;
    size_t KeySize;
    // AES takes vectors of many lengths: 12 bytes are used directly, other lengths are hashed
    // first. ChaCha20-Poly1305 is tested with its fixed 12.
    std::vector<size_t> IVSizes;
  } cases[] = {
      {Make<TCipher_Rijndael>, "AES-128-GCM", 16, {1, 8, 12, 13, 16}},
      {Make<TCipher_Rijndael>, "AES-256-GCM", 32, {12}},
      {Make<TCipher_Chacha20Poly1305>, "ChaCha20-Poly1305", 32, {12}},
  };
  for (const auto& c : cases)
    for (const size_t ivSize : c.IVSizes)
      for (const size_t aadSize : {0, 5, 16, 20})
        for (const size_t size : {0, 1, 16, 64, 65, 300}) {
          const auto cipher = c.Create();
          const TBytes key = TKvRandom::Random(c.KeySize), iv = TKvRandom::Random(ivSize);
          const TBytes aad = TKvRandom::Random(aadSize), text = TKvRandom::Random(size);
          // This mode also selects the authenticated form of ChaCha20.
          cipher->SetMode(cmGCM);
          cipher->SetKey(key);
          cipher->SetIV(iv);
          cipher->SetAAD(aad);
          cipher->EncodeBuffer({});  // an earlier message leaves nothing behind
          cipher->SetIV(iv);
          TAEADTag tag;
          const TBytes encrypted = Encoded(*cipher, text);
          ASSERT_EQ(encrypted, PeerEncrypt(c.PeerName, key, iv, text, aad, &tag)) << c.PeerName << " " << size;
          ASSERT_EQ(cipher->AEADTag(), tag) << c.PeerName << " " << ivSize << " " << aadSize << " " << size;

          // Clears the tag along with the vector but keeps the additional data, which therefore
          // need not be set again for the next message.
          cipher->ClearIV();
          EXPECT_EQ(cipher->AEADTag(), TAEADTag{});
          EXPECT_EQ(cipher->AAD(), aad);
          cipher->SetIV(iv);
          cipher->SetReceivedTag(tag);
          EXPECT_EQ(Decoded(*cipher, encrypted), text);

          // One flipped bit must be enough for a refusal.
          tag[15] ^= 1;
          cipher->SetIV(iv);
          cipher->SetReceivedTag(tag);
          TBytes kept = encrypted;
          EXPECT_THROW(cipher->DecodeBuffer(kept), EKvError);
          EXPECT_EQ(kept, encrypted) << "nothing is decrypted before its tag is checked";
          // Without a received tag nothing is decrypted either.
          cipher->SetReceivedTag({});
          EXPECT_THROW(cipher->DecodeBuffer(kept), EKvError);
        }
}

TEST_F(Cipher, Rc4IsAStream) {
  TCipher_RC4 cipher;
  cipher.SetMode(cmECB);
  for (const size_t keySize : {5, 16, 256}) {
    const TBytes key = TKvRandom::Random(keySize), text = TKvRandom::Random(100);
    cipher.SetKey(key);
    // A stream cipher has no vector, so an empty one is accepted here, while AES refuses it.
    cipher.SetIV({});
    TBytes encrypted = text;
    // The second call must go on at byte 33 of the keystream and not start over.
    cipher.EncodeBuffer(std::span(encrypted).first(33));
    cipher.EncodeBuffer(std::span(encrypted).subspan(33));
    EXPECT_EQ(encrypted, PeerEncrypt("RC4", key, {}, text)) << keySize;
  }
}

TEST_F(Cipher, Rc2KeepsItsEffectiveKeySize) {
  TCipher_RC2 kept, set;
  const TBytes key = TKvRandom::Random(16);
  kept.SetMode(cmECB);
  // The first key fixes the effective size at 64 bits, and the longer key that follows does not
  // raise it. The other cipher reaches the same state by setting 64 before its key, because the
  // size takes part in expanding the key.
  kept.SetKey(TKvRandom::Random(8));
  kept.SetKey(key);
  EXPECT_EQ(kept.EffectiveKeySize(), 64);
  set.SetMode(cmECB);
  set.SetEffectiveKeySize(64);
  set.SetKey(key);
  EXPECT_EQ(Encoded(kept, TBytes(8)), Encoded(set, TBytes(8)));

  // RFC 2268, section 5
  set.SetEffectiveKeySize(63);
  set.SetKey(TBytes(8));
  EXPECT_EQ(BytesToHex(Encoded(set, TBytes(8))), "ebb773f993278eff");
  // With 0 the size follows the next key again: 16 bytes give 128 bits.
  set.SetEffectiveKeySize(0);
  set.SetKey(key);
  EXPECT_EQ(set.EffectiveKeySize(), 128);
  EXPECT_THROW(set.SetEffectiveKeySize(1025), EKvError);
}

TEST_F(Cipher, ChecksWhatItIsGiven) {
  TCipher_Rijndael aes;
  // One whole AES block and four bytes more. ECB has no chaining value to combine with the
  // remainder, so it refuses this length.
  TBytes data(20);
  EXPECT_EQ(MessageOf([&] { aes.EncodeBuffer(data); }), "TCipher_Rijndael is not initialized. Set Key first");
  EXPECT_EQ(MessageOf([&] { aes.SetKey(TBytes(20)); }),
            "Length from Encryption key is invalid.\r\nKeysize for TCipher_Rijndael must be 16-32 bytes");
  aes.SetKey(TBytes(24));
  EXPECT_EQ(MessageOf([&] { aes.SetIV({}); }), "Invalid Initialization Vector");
  EXPECT_EQ(MessageOf([&] { aes.SetIV(TBytes(17)); }), "Invalid Initialization Vector");
  EXPECT_EQ(MessageOf([&] { aes.AEADTag(); }), "GCM mode must be used");
  aes.SetMode(cmECB);
  EXPECT_THROW(aes.EncodeBuffer(data), EKvError) << "a part of a block could not be decrypted";

  TCipher_Blowfish blowfish;
  // Blowfish has blocks of 64 bits.
  EXPECT_EQ(MessageOf([&] { blowfish.SetMode(cmGCM); }),
            "GCM supports only symmetric block ciphers whose block size is 128 bits");
  TCipher_1DES des;
  for (size_t bits = 0; bits < 400; ++bits) {
    // Sizes are in bits here, whereas SetKey takes its size from the bytes it gets.
    EXPECT_EQ(aes.ValidKeySize(bits), bits == 128 || bits == 192 || bits == 256) << bits;
    EXPECT_EQ(des.ValidKeySize(bits), bits == 64) << bits;
  }
}

// bcrypt, as the password "U*U" and the salt "CCCCCCCCCCCCCCCCCCCCC." make it in 32 rounds.
TEST_F(Cipher, BlowfishTakesKeysTheCostlyWay) {
  TCipher_BlowfishLE cipher;
  cipher.SetMode(cmECB);
  // The key is the password with its terminating zero, which bcrypt includes.
  const TBytes key = HexToBytes("552a5500"), salt = HexToBytes("10410410410410410410410410410410");
  EXPECT_THROW(cipher.InitEx(key, TByteView(salt).first(6)), Exception);
  // InitEx without a salt mixes the key into the tables that are already there. The call with key
  // and salt must come first to create them.
  EXPECT_THROW(cipher.InitEx(key), Exception) << "there is nothing to mix the key into";
  cipher.InitEx(key, salt);
  for (int i = 0; i < 32; ++i) {
    cipher.InitEx(key);
    cipher.InitEx(salt);
  }
  const std::string_view text = "OrpheanBeholderScryDoubt";
  TBytes data(text.begin(), text.end());
  // This cipher reads its words with the lowest byte first, bcrypt with the highest, so the bytes
  // of each word are reversed before and after the encryption.
  const auto swapWords = [&data] {
    for (size_t i = 0; i < data.size(); i += 4) std::reverse(data.begin() + i, data.begin() + i + 4);
  };
  swapWords();
  for (int i = 0; i < 64; ++i) cipher.EncodeBuffer(data);
  swapWords();
  // bcrypt keeps 23 of the 24 bytes.
  data.pop_back();
  EXPECT_EQ(BytesToHex(data), "1bb69143f9a8d304c8d23d99ab049a77a68e2ccc744206");
}

TEST_F(Cipher, BlowfishBeginsWithAnEncryptedVectorAfterASalt) {
  TCipher_BlowfishLE cipher;
  cipher.InitEx(AsBytes("key"), AsBytes("salt"));
  const TBytes chained = Encoded(cipher, TBytes(8));
  cipher.SetMode(cmECB);
  // With a zero text, CBC encrypts the vector itself. Encrypting zeros twice gives the same
  // result, so the vector is the encryption of a zero block.
  EXPECT_EQ(chained, Encoded(cipher, Encoded(cipher, TBytes(8))));
}

TEST_F(Cipher, WritesToAnotherBufferAndNeverPads) {
  TCipher_Rijndael cipher;
  EXPECT_EQ(cipher.Padding(), TPaddingMode::pmNone);
  // The padding mode is stored but does not affect the output: 32 bytes give 32 bytes below, and
  // the last 16 of the buffer stay zero.
  cipher.SetPadding(TPaddingMode::pmPKCS7);
  EXPECT_EQ(cipher.Padding(), TPaddingMode::pmPKCS7);
  cipher.SetMode(cmECB);
  const TBytes key = TKvRandom::Random(16), text = TKvRandom::Random(32);
  const TBytes encrypted = PeerEncrypt("AES-128-ECB", key, {}, text);
  cipher.SetKey(key);

  TBytes room(48), out(32);
  cipher.EncodeBuffer(text, room);
  EXPECT_EQ(BytesToHex(room), BytesToHex(encrypted) + std::string(32, '0'));
  // The output starts 16 bytes into the input. Writing the first plain block straight there would
  // destroy the second encrypted block before it is read.
  cipher.DecodeBuffer(TByteView(room).first(32), std::span(room).subspan(16));
  EXPECT_EQ(ToBytes(TByteView(room).subspan(16)), text) << "the buffers may overlap";
  EXPECT_EQ(cipher.CreateEncryptor().TransformBlock(text, out), 32u);
  EXPECT_EQ(out, encrypted);
  // 48 bytes do not fit into 32.
  EXPECT_THROW(cipher.EncodeBuffer(room, out), EKvError);
}

TEST_F(Cipher, TransformsInEitherDirection) {
  TCipher_Rijndael cipher;
  cipher.SetKey(TBytes(16, 1));
  const TBytes plain(48, 2), iv(16, 3);
  TBytes whole = plain, inPieces = plain;
  cipher.SetIV(iv);
  cipher.EncodeBuffer(whole);

  // The second round decrypts what the first one left in the buffer. The pairs are copied because
  // list elements are constant and a transform changes as it works.
  for (auto [transform, expected] : {std::pair(cipher.CreateEncryptor(), whole), {cipher.CreateDecryptor(), plain}}) {
    transform.SetIV(iv);
    transform.TransformBlock(std::span(inPieces).first(transform.GetTransformBlockSize()));
    // Continues the chain from the block before, so two calls give the same bytes as one call over
    // all 48.
    transform.TransformFinalBlock(std::span(inPieces).subspan(16));
    EXPECT_EQ(inPieces, expected);
  }
}
