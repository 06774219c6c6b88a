// People with certificates, who write to each other with the openssl program and with ours.
#pragma once

#include "Certificates/Certificate.h"
#include "OpenSSL.h"
#include "Support/Folder.h"

// A certificate signed by itself and its private key, also as files. The key is one that "openssl req -newkey" knows.
struct TIdentity {
  std::string CertificateFile, KeyFile;
  kelvorn::TKvCertificate Certificate;

  TIdentity(const TFolder& folder, const std::string& name, const std::string& key)
      : CertificateFile(folder / (name + ".crt")), KeyFile(folder / (name + ".key")), Certificate(Make(name, key)) {}

 private:
  kelvorn::TKvCertificate Make(const std::string& name, const std::string& key) const {
    OpenSSL("req -x509 -nodes -subj /O=Example/CN=" + name + " -newkey " + key + " -keyout " + KeyFile + " -out " +
            CertificateFile);
    return kelvorn::TKvCertificate(OpenSSL("x509 -outform DER -in " + CertificateFile),
                                   kelvorn::TKvKey::Private(OpenSSL("pkey -in " + KeyFile)));
  }
};
