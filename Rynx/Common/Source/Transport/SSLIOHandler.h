// From the TLS options of a connection to a transport that can be switched to TLS.
#pragma once

#include <mutex>

#include "Transport/IOHandler.h"
#include "Transport/VioTls.h"

namespace rynx {

// Its handles are TZnVioTls. Several threads may make them at once; files are read once for all that have the same
// options.
class TODBCSSLIOHandler : public TZnIOHandler {
 public:
  explicit TODBCSSLIOHandler(std::unique_ptr<TZnIOHandler> internalIOHandler = nullptr);

  std::string_view HandlerType() const override { return "ssl"; }
  std::unique_ptr<TZnVio> CreateHandle(const TZnRoute& route) override;
  // The same over a link that is given. Throws EKvError for files that cannot be read.
  std::unique_ptr<TZnVioTls> CreateHandleOver(std::unique_ptr<TZnVio> link, const TZnRoute& route);

  // What the options of a connection do not say: cipher suites, versions, a storage with the names of its
  // certificates, and a further check of the server's certificate. To be set before the first handle is made.
  kelvorn::TKvSSLClientOptions Options;

 private:
  std::shared_ptr<const kelvorn::TKvSSLContext> ContextFor(const TSSLOptions& ssl);

  std::mutex lock_;
  TSSLOptions contextOptions_;
  std::shared_ptr<const kelvorn::TKvSSLContext> context_;
};

}  // namespace rynx
