/*
 * Reads certificates made by OpenSSL and checks the fields they report, then checks that other
 * data is refused with one error code.
 */
#include "Certificates/Certificate.h"

#include <gtest/gtest.h>

#include "ErrorOf.h"
#include "Identity.h"

using namespace kelvorn;

TEST(Certificate, TellsWhoseItIsAndWhoIssuedIt) {
  const TFolder folder;
  const TIdentity issuer(folder, "issuer", "ec -pkeyopt ec_paramgen_curve:P-256");
  const TBytes data =
      NewCertificate("-subj /C=US/CN=Host -set_serial 0xC0FFEE -addext subjectKeyIdentifier=0A:0B -CA " +
                     issuer.CertificateFile + " -CAkey " + issuer.KeyFile);
  // The certificate ends where its own length says, so the extra byte does not appear in RawData.
  TBytes withMore = data;
  withMore.push_back(0);
  const TKvCertificate certificate(withMore);
  EXPECT_EQ(certificate.RawData(), data);
  EXPECT_EQ(certificate.SubjectName().ToString(), "C=US; CN=Host");
  EXPECT_EQ(certificate.IssuerName(), issuer.Certificate.SubjectName());
  // C0 has its top bit set, so DER puts a 00 in front to keep the number positive, and the text
  // shows it.
  EXPECT_EQ(certificate.SerialNumber(), "00C0FFEE");
  EXPECT_EQ(certificate.SubjectKeyIdentifier(), "0a0b");
  EXPECT_EQ(certificate.Key().BitCount(), 256);
}

TEST(Certificate, IsNothingElse) {
  // No data at all, an empty sequence and an empty octet string.
  for (const char* data : {"", "3000", "0400"})
    EXPECT_EQ(ErrorOf([&] { TKvCertificate certificate(HexToBytes(data)); }), seNonCertificate) << data;
}
