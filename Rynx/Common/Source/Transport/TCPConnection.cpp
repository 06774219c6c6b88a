/*
 * Puts itself into a transport's close handler: the constructor saves the old handler, Closed
 * calls it last, and the destructor gives it back to a borrowed transport.
 */
#include "Transport/TCPConnection.h"

namespace rynx {

namespace {

// Only the handler decides TSender, so a TZnVioTcp can be passed to a handler that takes a TZnVio.
template <class TSender>
void Notify(const std::function<void(TSender&)>& handler, std::type_identity_t<TSender>& sender) {
  try {
    if (handler) handler(sender);
  } catch (const std::exception&) {
    // The transport would drop it as well.
  }
}

}  // namespace

TKvTCPConnection::TKvTCPConnection(TZnVioTcp* vio, bool isVioOwner) : vio_(vio), isVioOwner_(isVioOwner) {
  if (!vio) throw kelvorn::EKvError(kelvorn::seInvalidInputArgs);
  oldOnClose_ = vio->OnClose();
  vio->SetOnClose([this](TZnVio&) { Closed(); });
}

TKvTCPConnection::~TKvTCPConnection() {
  // After a close there is nothing to give back: the transport has let go of its handler, and the
  // old one has run.
  if (isVioOwner_)
    delete vio_;
  else if (!hasClosed_)
    vio_->SetOnClose(std::move(oldOnClose_));
}

void TKvTCPConnection::Closed() {
  hasClosed_ = true;
  Notify(OnInternalClose, *this);
  Notify(OnClose, *this);
  Notify(oldOnClose_, *vio_);
}

}  // namespace rynx
