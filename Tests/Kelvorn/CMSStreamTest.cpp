// Messages whose content stays in a stream.
#include <gtest/gtest.h>

#include <sstream>

#include "CMS/EnvelopedData.h"
#include "CMS/SignedData.h"
#include "Damage.h"
#include "Identity.h"

using namespace kelvorn;

namespace {

constexpr size_t kPiece = TKvCMSContent::kPieceSize;

// The pattern repeats every 251 bytes, a prime, so neighbouring pieces of a power-of-two size
// begin with different bytes and a swapped or repeated piece would show.
std::string ContentOf(size_t size) {
  std::string content(size, 0);
  for (size_t i = 0; i < size; ++i) content[i] = static_cast<char>(i % 251);
  return content;
}

// Holds the text behind something else, and stands at its start.
std::stringstream StreamAt(std::string_view text, std::string_view behind = {}) {
  // The six bytes in front catch code that takes offset 0 of the stream for the start of the
  // content.
  std::stringstream stream("before" + std::string(text) + std::string(behind));
  stream.seekg(6);
  return stream;
}

// Remembers the most that went through it at once, and how much was read.
struct TWatchedBuffer : std::stringbuf {
  using std::stringbuf::stringbuf;
  // Largest covers reads and writes alike. Both fields count what was asked for in block calls, so
  // a short read counts in full, and characters taken one by one do not count.
  std::streamsize Largest = 0, Read = 0;

  std::streamsize xsgetn(char* to, std::streamsize count) override {
    Largest = std::max(Largest, count);
    Read += count;
    return std::stringbuf::xsgetn(to, count);
  }
  std::streamsize xsputn(const char* from, std::streamsize count) override {
    Largest = std::max(Largest, count);
    return std::stringbuf::xsputn(from, count);
  }
};

// The members are static, so the key pair is made once for all the tests here. Their order
// matters: RSA needs Folder, and Key needs the file name in RSA.
struct CMSStream : testing::Test {
  static inline const TFolder Folder;
  static inline const TIdentity RSA{Folder, "rsa", "rsa:1024"};
  static inline const std::string Key = " -inkey " + RSA.KeyFile + " ";

  static std::string Peer(const std::string& options, std::string_view input) {
    return std::string(AsText(OpenSSL("cms -binary " + options, AsBytes(input))));
  }
  // With -nodetach the content lies inside the message. Passing an empty string as options gives a
  // detached signature instead.
  static std::string SignByPeer(std::string_view content, const std::string& options = "-nodetach") {
    return Peer("-sign -outform DER -signer " + RSA.CertificateFile + Key + options, content);
  }
  static std::string EncryptByPeer(std::string_view content, const std::string& options = {}) {
    return Peer("-encrypt -outform DER -aes128 " + options + " " + RSA.CertificateFile, content);
  }
};

TEST_F(CMSStream, IsReadByAPeer) {
  for (const size_t size : {size_t{1}, kPiece, 2 * kPiece + 47}) {
    const std::string content = ContentOf(size);
    for (const auto& [encoding, form] : {std::pair(ceDER, " -inform DER"), std::pair(cePEM, " -inform PEM")}) {
      std::stringstream source = StreamAt(content), signedOut, envelopedOut;
      // Both messages below share this one source. Hashing and encoding each need the content, so
      // this works only if every pass starts again at the position the stream has now, not where
      // the last pass ended.
      const TKvCMSContentInfo info(source);
      TKvCMSSignedData signedData(info);
      signedData.CMSEncoding = encoding;
      signedData.ComputeSignature({.Certificate = RSA.Certificate});
      signedData.Encode(signedOut);
      EXPECT_TRUE(Peer(std::string("-verify -noverify") + form, signedOut.str()) == content) << size << form;

      TKvCMSEnvelopedData enveloped(info, saAES256_cbc);
      enveloped.CMSEncoding = encoding;
      enveloped.Encrypt(RSA.Certificate);
      enveloped.Encode(envelopedOut);
      EXPECT_TRUE(Peer("-decrypt" + Key + form, envelopedOut.str()) == content) << size << form;
    }
  }
}

TEST_F(CMSStream, OfAPeerIsRead) {
  for (const size_t size : {size_t{1}, kPiece - 1, kPiece, 2 * kPiece + 47}) {
    const std::string content = ContentOf(size);
    // Two messages stand back to back. Decoding the first must leave the stream exactly behind it,
    // because the second Decode starts there.
    std::stringstream both = StreamAt(SignByPeer(content), EncryptByPeer(content)), plain;
    const TKvCMSSignedData signedData = TKvCMSSignedData::Decode(both);
    const TKvCMSEnvelopedData enveloped = TKvCMSEnvelopedData::Decode(both);

    EXPECT_EQ(ErrorOf([&] { signedData.CheckSignature(RSA.Certificate); }), seSuccess);
    EXPECT_TRUE(AsText(signedData.ContentInfo().GetContentData()) == content) << size;
    EXPECT_EQ(enveloped.Decrypt(RSA.Certificate, plain), size);
    EXPECT_TRUE(plain.str() == content) << size;
    // Encoding after a decryption still gives the whole message, so the encrypted content can be
    // read more than once.
    EXPECT_TRUE(Peer("-decrypt -inform DER" + Key, AsText(enveloped.Encode())) == content) << size;

    // Overwrites the last content byte in the stream. ContentOf yields at most 250, so 0xFF is a
    // change for each size. The failing check shows that the content is read anew and not kept
    // from Decode.
    both.seekp(signedData.ContentInfo().ContentStream.Position + size - 1).put('\xFF');
    EXPECT_EQ(ErrorOf([&] { signedData.CheckSignature(RSA.Certificate); }), seInvalidMessageDigest);
  }
}

TEST_F(CMSStream, IsNeverHeldWhole) {
  TWatchedBuffer in(EncryptByPeer(ContentOf(5 * kPiece))), out;
  std::iostream source(&in), sink(&out);
  const TKvCMSEnvelopedData message = TKvCMSEnvelopedData::Decode(source);
  // Five pieces lie in the stream, yet decoding asks for little more than the fields around the
  // content.
  EXPECT_LT(in.Read, 1000);
  message.Decrypt(RSA.Certificate, sink);
  message.Encode(sink);
  EXPECT_LE(std::max(in.Largest, out.Largest), std::streamsize{kPiece});
}

TEST_F(CMSStream, IsDecryptedInItsOwnFile) {
  const std::string content = ContentOf(3 * kPiece);
  std::fstream file(Folder.Write("message", AsBytes(EncryptByPeer(content))));
  const TKvCMSEnvelopedData message = TKvCMSEnvelopedData::Decode(file);
  // Plain text written from here would overwrite encrypted bytes that have not been read yet, so
  // the call is refused. The file must stay untouched, since the next call decrypts it.
  file.seekp(kPiece);
  EXPECT_EQ(ErrorOf([&] { message.Decrypt(RSA.Certificate, file); }), seInvalidInputArgs);
  // From the start it works: the fields in front of the encrypted content keep the writing
  // position behind the reading position.
  file.seekp(0);
  std::string plain(message.Decrypt(RSA.Certificate, file), 0);
  file.seekg(0).read(plain.data(), plain.size());
  EXPECT_TRUE(plain == content);
}

TEST_F(CMSStream, IsHashedForADetachedSignature) {
  std::stringstream encoding(SignByPeer("content", "")), content = StreamAt("content", "behind"), whole("content");
  const TKvCMSSignedData message = TKvCMSSignedData::Decode(encoding);
  const TKvCMSSignature& signature = message.Signatures.at(0);
  EXPECT_EQ(message.ContentInfo().Content().Size(), 0u);
  // The length 7 ends the hash before "behind" and leaves the stream there. The same call then
  // finds only six bytes and fails.
  EXPECT_EQ(ErrorOf([&] { signature.CheckHash({content, 7}); }), seSuccess);
  EXPECT_EQ(ErrorOf([&] { signature.CheckHash({content, 7}); }), seStreamReadError);
  EXPECT_EQ(ErrorOf([&] { signature.CheckHash({content, 0}); }), seInvalidMessageDigest);
  // Moves to the end of the stream. The digest still matches, so a length of 0 means the whole
  // stream from its beginning, wherever it stands. That is why the line with 0 above fails: it
  // takes in "before" and "behind" too.
  whole.ignore(100);
  EXPECT_EQ(TKvCMSSignerInfo{RSA.Certificate}.CalcHash({whole, 0}), signature.MessageDigest());
}

TEST_F(CMSStream, MustBeDER) {
  // With -stream the peer writes indefinite lengths, which BER allows and DER does not. Both ways
  // of decoding must refuse them.
  const std::string chunked = EncryptByPeer("content", "-stream");
  std::stringstream stream(chunked);
  EXPECT_EQ(ErrorOf([&] { TKvCMSEnvelopedData::Decode(AsBytes(chunked)); }), seWrongDataFormat);
  EXPECT_EQ(ErrorOf([&] { TKvCMSEnvelopedData::Decode(stream); }), seWrongDataFormat);
}

TEST_F(CMSStream, MayBeDamaged) {
  // Without signed attributes the signature covers the content directly, and without certificates
  // the message is shorter.
  ReadDamaged(ToBytes(AsBytes(SignByPeer("content", "-nodetach -nocerts -noattr"))), [](const TBytes& data) {
    std::stringstream stream{std::string(AsText(data))};
    TKvCMSSignedData::Decode(stream).CheckSignature(RSA.Certificate);
  });
}

}  // namespace
