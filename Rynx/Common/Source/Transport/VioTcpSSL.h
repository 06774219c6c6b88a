// TCP that can be switched to TLS, set up with files as the server's own client programs are.
#pragma once

#include "Certificates/Certificate.h"
#include "Transport/Options.h"
#include "Transport/VioTls.h"

namespace rynx {

class TZnVioTcpSSL : public TZnVioTls {
 public:
  struct TFiles {
    std::string Key{};  // empty: it is in the certificate's file
    std::string Cert{};
    std::string CA{};  // with neither this nor the folder, any server is believed
    std::string CAPath{};
  };

  // Throws for a file or a cipher list that is of no use.
  TZnVioTcpSSL(const std::string& host, int32_t port, const TFiles& files, const std::string& cipher = {},
               TIPVersion version = ivIPv4);

  // There is no way back from TLS.
  void SetIsSecure(bool value) override;
  kelvorn::TKvCertificate GetPeerCertificate() const;
};

}  // namespace rynx
