/*
 * Unpacks a certificate extension's list of signed timestamps and prints it as text. The
 * extension's constructor opens the ASN.1 value, checks the outer length and hands each counted
 * entry to Decode. Both read by cutting bytes off the front of a view, so the order of the calls
 * is the layout of the data.
 */
#include "Certificates/TimestampExtensions.h"

#include "ASN1/Values.h"
#include "Base/Errors.h"
#include "Base/Text.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {
namespace {

// Shortens the caller's view by what it returns. The result owns no bytes, so Decode copies what
// it keeps.
TByteView Take(TByteView& data, size_t size) {
  if (size > data.size()) throw EKvError(seWrongExtensionData);
  const TByteView taken = data.first(size);
  data = data.subspan(size);
  return taken;
}

// Takes bytes that follow their own length.
TByteView TakeCounted(TByteView& data) {
  // The inner Take runs first and moves past the length: 00 03 AA BB CC DD yields AA BB CC and
  // leaves DD.
  return Take(data, LoadBigEndian<uint16_t>(Take(data, 2).data()));
}

// The codes are those of TLS.
TKvHashAlgorithm HashOfCode(uint8_t code) {
  // Ordered by code, not as in the enumeration: code 4 gives haSHA2_256, whose own value is 2.
  constexpr TKvHashAlgorithm kHashes[] = {haNone, haMD5, haSHA1, haSHA2_224, haSHA2_256, haSHA2_384, haSHA2_512};
  return code < std::size(kHashes) ? kHashes[code] : haNone;
}

TKvAsymmetricAlgorithm SignatureOfCode(uint8_t code) {
  return code == 2 ? aaDSA : code == 3 ? aaEC : aaRSA;
}

}  // namespace

TKvSignedCertificateTimestamp TKvSignedCertificateTimestamp::Decode(TByteView data) {
  TKvSignedCertificateTimestamp result;
  result.Version = Take(data, 1)[0];
  // The other fields keep their defaults, and the rest of the entry goes unread.
  if (result.Version != 0) return result;
  result.LogID = ToBytes(Take(data, 32));
  result.TimeStamp += std::chrono::milliseconds(LoadBigEndian<uint64_t>(Take(data, 8).data()));
  TakeCounted(data);  // extensions, of which none exist
  result.SignatureHash = HashOfCode(Take(data, 1)[0]);
  result.SignatureAlgorithm = SignatureOfCode(Take(data, 1)[0]);
  result.Signature = ToBytes(TakeCounted(data));
  if (result.Signature.empty()) throw EKvError(seWrongExtensionData);
  return result;
}

std::string TKvSignedCertificateTimestamp::ToString() const {
  return Format("v%d\r\n%s\r\n%s\r\n%s\r\n%s\r\n%s\r\n", Version + 1, BytesToHex(LogID),
                LocalTimeText(std::chrono::floor<std::chrono::seconds>(TimeStamp)),
                CipherFactory::HashAlgorithmToName(SignatureHash),
                CipherFactory::PublicKeyAlgorithmToName(SignatureAlgorithm), BytesToHex(Signature));
}

std::string TKvSignedCertificateTimestampList::ToString() const {
  return Join(*this, "",
              [](const TKvSignedCertificateTimestamp& timestamp) { return timestamp.ToString() + "\r\n"; });
}

TKvCertSignedCertificateTimestampListExtension::TKvCertSignedCertificateTimestampListExtension(
    const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension) {
  TByteView data = Decode(asn1_SIGNED_CERTIFICATE_TIMESTAMP_LIST_DESC).Root().AsBytes();
  TByteView list = TakeCounted(data);
  // The length in front must cover the whole value; a byte behind the list is an error.
  if (!data.empty()) throw EKvError(seWrongExtensionData);
  do {
    SCTList.push_back(TKvSignedCertificateTimestamp::Decode(TakeCounted(list)));  // fails for a list without any
  } while (list.size() >= 2);
}

}  // namespace kelvorn
