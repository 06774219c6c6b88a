/*
 * Checks the encryption of field values: that known stored values can be read, that whatever is
 * written comes back, and that damage, plain values and missing keys are told apart. The helper
 * With builds an encryptor from a password, an algorithm and a header kind, and the tests send
 * values through EncryptValue and DecryptValue. Character types are stored as hex digits and byte
 * types as raw bytes, which decides how sizes and offsets are counted here.
 */
#include "Data/Encryption.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

using namespace rynx;
using namespace std::string_literals;
using kelvorn::AsBytes;

namespace {

// The password is set before the algorithm, so a change of algorithm has to keep the password in
// force; the stored values below could not be read otherwise.
TZnEncryptor With(std::string_view password, TZnEncryptionAlgorithm algorithm = eaBlowfish,
                  TZnEncDataHeader header = ehTagAndHash) {
  TZnEncryptor encryptor;
  encryptor.DataHeader = header;
  encryptor.SetPassword(password);
  encryptor.SetEncryptionAlgorithm(algorithm);
  return encryptor;
}

}  // namespace

// Put together by hand, with the ciphers and digests of OpenSSL.
TEST(Encryption, ReadsTheStoredForm) {
  // The lengths show the encoding of the text: Grüße aus Köln has 14 characters and takes 17 bytes
  // in the dtAStr rows without a header, as UTF-8, but 28 in the dtWideMemo row, as UTF-16.
  const struct {
    TZnEncryptionAlgorithm Algorithm;
    TZnEncDataHeader Header;
    TDataType Type;
    const char* Stored;
  } cases[] = {
      {eaBlowfish, ehTagAndHash, dtAStr,
       "A263A8414D1E03C0A62BB1630704118701020304050607089B998D9201E5801001E58DB911F79CFADCB3BB7A17FB0301"
       "6FF5CAF65CA85A0B51FAF664D0C29EACFDEA0764981E781F"},
      {eaTripleDES, ehTag, dtWStr,
       "A263A8414D1E03C0A62BB163070411870102030405060708327538D23CA136A0735B145DA0C43B12BF444CF30F06DD87"
       "4EC15E9EC1C2F62EBD7931D93BCDEC6B"},
      {eaAES128, ehTag, dtMemo,
       "A263A8414D1E03C0A62BB1630704118701020304050607081595FC0FBB24DF9C6D8A83C167349500E5CCF24582D45B3B"
       "40D8E7BD8E5917B8"},
      {eaAES192, ehNone, dtWideMemo, "BE6D161744F455CD0F32B636D90DB2324AB05239CC49F5B24DA37E92"},
      {eaAES256, ehNone, dtAStr, "2EB8A9E8867B3B25C12EF92208AF42B5B8"},
      {eaCast128, ehNone, dtAStr, "279D2361DD6E96D6F9E90EFF875DE69475"},
      {eaRC4, ehTag, dtAStr,
       "A263A8414D1E03C0A62BB16307041187010203040506070829CD19357D4A305E67B5A2BCBA738F83303EDFC7ED785D2D"
       "799A97459905F13A"},
  };
  for (const auto& c : cases) {
    const TDecryptedValue result = With("sécret", c.Algorithm, c.Header).DecryptValue(c.Stored, c.Type);
    EXPECT_EQ(result.Type, ddtDecrypted) << c.Stored;
    EXPECT_EQ(result.Value, "Grüße aus Köln") << c.Stored;
    // Only values without a header can be compared after encrypting again, because with one the
    // output differs from call to call.
    if (c.Header != ehNone) continue;
    EXPECT_EQ(With("sécret", c.Algorithm, ehNone).EncryptValue(result.Value, c.Type), c.Stored);
  }
}

TEST(Encryption, GivesBackWhatItWasGiven) {
  for (const auto algorithm : {eaTripleDES, eaBlowfish, eaAES128, eaAES192, eaAES256, eaCast128, eaRC4}) {
    for (const auto header : {ehTagAndHash, ehTag, ehNone}) {
      // Two encryptors, so that reading cannot lean on anything the writer remembers.
      TZnEncryptor writer = With("secret", algorithm, header), reader = With("secret", algorithm, header);
      for (const TDataType type : {dtAStr, dtExtWStr, dtMemo, dtWideMemo, dtVarBytes, dtBlob}) {
        for (const size_t size : {0, 1, 4, 8, 24, 100}) {
          SCOPED_TRACE(testing::Message() << int(algorithm) << ' ' << int(header) << ' ' << int(type) << ' ' << size);
          // The value is two bytes longer than size: é takes two bytes, and a zero byte is added
          // at the end, which must not be lost along with the padding. Size 0 stands for the empty
          // value.
          const std::string value = size ? "é" + std::string(size - 1, 'x') + '\0' : "";
          const std::string stored = writer.EncryptValue(value, type);
          EXPECT_EQ(stored.find("xxxx"), stored.npos);
          // The same value must give different output each time, even when empty, unless there is
          // no header.
          EXPECT_EQ(stored == writer.EncryptValue(value, type), header == ehNone);
          EXPECT_EQ(reader.DecryptValue(stored, type).Value, value);
        }
      }
    }
  }
}

TEST(Encryption, KeepsTheBytesOfWhatIsNoText) {
  // Mixes stray bytes, cut-off sequences, a genuine replacement character and an encoded lone
  // surrogate. The wide types pass through UTF-16, where bytes that are not UTF-8 would be lost or
  // confused with such characters if they were simply replaced.
  const std::string value = "\xFF\0\x80é\xE2\x82\xF0\x9F\uFFFD😀\xED\xB2\x80"s;
  for (const TDataType type : {dtAStr, dtWStr, dtMemo, dtWideMemo, dtVarBytes, dtBlob})
    EXPECT_EQ(With("secret").DecryptValue(With("secret").EncryptValue(value, type), type).Value, value);
}

TEST(Encryption, PadsToWholeBlocks) {
  const std::string stored = With("secret").EncryptValue("hello", dtAStr);
  // Twice 64, because a dtAStr value is written as hex digits. EncryptBuffer returns raw bytes,
  // and its four bytes of input fill the same 64 as the five of hello.
  EXPECT_EQ(stored.size(), 2 * 64u);
  EXPECT_TRUE(stored.starts_with("A263A8414D1E03C0A62BB16307041187"));
  EXPECT_TRUE(stored.ends_with("AAF4C61DDCC5E8A2DABEDE0F3B482CD9AEA9434D"));
  EXPECT_EQ(With("secret").EncryptBuffer(AsBytes("four")).size(), 64u);
  EXPECT_EQ(With("secret", eaAES128, ehTag).EncryptBuffer({}).size(), 40u);
}

TEST(Encryption, LeavesPlainValuesAlone) {
  for (const TDataType type : {dtAStr, dtWStr, dtBytes, dtBlob}) {
    // The second value starts like the tag but stops after 8 of its 32 digits, and the third is
    // long enough but starts differently. Both must come back unchanged.
    for (const char* value : {"", "A263A841", "a plain value that is longer than a tag's digits"}) {
      const TDecryptedValue result = With("secret").DecryptValue(value, type);
      EXPECT_EQ(result.Type, ddtNonEncrypted);
      EXPECT_EQ(result.Value, value);
    }
  }
}

TEST(Encryption, NoticesDamage) {
  TZnEncryptor encryptor = With("secret");
  const std::string value(20, 'x'), stored = encryptor.EncryptValue(value, dtBytes);
  // Changes the top bit of one byte in a copy. With dtBytes the offsets count raw bytes, not hex
  // digits.
  const auto flipped = [&stored](size_t at) { return std::string(stored).replace(at, 1, 1, stored[at] ^ 0x80); };
  // Returns a callable for MessageOf. The bytes are captured by copy because the parameter is gone
  // when the callable runs; the encryptor is captured by reference.
  const auto decrypt = [&](std::string bytes) { return [&, bytes] { encryptor.DecryptValue(bytes, dtBytes); }; };

  // Zero bytes behind the stored value do no harm, such as a column of fixed width may add.
  EXPECT_EQ(encryptor.DecryptValue(stored + std::string(13, '\0'), dtBytes).Value, value);
  for (const size_t size : {size_t{16}, size_t{48}, stored.size() - 1})
    EXPECT_EQ(MessageOf(decrypt(stored.substr(0, size))), "Invalid encrypted data size") << size;
  // Byte 23 lies behind the 16-byte tag, so the value still counts as encrypted and the damage is
  // reported.
  EXPECT_EQ(MessageOf<EInvalidEncData>(decrypt(flipped(23))), "Encrypted data is corrupt");

  // Ten bytes from the end is inside the 20-byte digest, so the data itself is intact. That is why
  // ihIgnoreError can still return the full value below, while ihSkipData gives an empty one
  // marked ddtError.
  const std::string otherDigest = flipped(stored.size() - 10);
  EXPECT_EQ(MessageOf<EInvalidHash>(decrypt(otherDigest)), "Encrypted data is corrupt - Invalid hash");
  encryptor.InvalidHashAction = ihSkipData;
  EXPECT_EQ(encryptor.DecryptValue(otherDigest, dtBytes).Type, ddtError);
  EXPECT_EQ(encryptor.DecryptValue(otherDigest, dtBytes).Value, "");
  encryptor.InvalidHashAction = ihIgnoreError;
  EXPECT_EQ(encryptor.DecryptValue(otherDigest, dtBytes).Value, value);
}

TEST(Encryption, NeedsAKeyOrAPassword) {
  const std::string noKey = "Key is invalid. Set Key or Password first";
  TZnEncryptor encryptor;
  EXPECT_EQ(MessageOf([&] { encryptor.EncryptValue("a", dtAStr); }), noKey);
  encryptor.SetPassword("abc");
  const std::string stored = encryptor.EncryptValue("a", dtAStr);
  EXPECT_EQ(MessageOf([&] { encryptor.EncryptValue("1", dtInt32); }), "Data type can't be encrypted: 9");
  EXPECT_EQ(encryptor.EncodePassword(), "9EFF9DFF9CFF");

  // Setting a key drops the password, and what was encrypted under it can no longer be read until
  // DecodePassword brings it back.
  encryptor.SetKey(AsBytes("sixteen bytes..."));
  EXPECT_EQ(encryptor.Password(), "");
  EXPECT_THROW(encryptor.DecryptValue(stored, dtAStr), kelvorn::Exception);
  encryptor.DecodePassword("9EFF9DFF9CFF");
  EXPECT_EQ(encryptor.DecryptValue(stored, dtAStr).Value, "a");

  EXPECT_EQ(MessageOf([&] { encryptor.SetPassword(""); }), noKey);
  encryptor.SetEncryptionAlgorithm(eaAES128);
  // AES-128 takes a key of 16 bytes and this one has five.
  EXPECT_THROW(encryptor.SetKey(AsBytes("short")), kelvorn::Exception);
}
