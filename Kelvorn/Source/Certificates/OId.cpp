/*
 * Changes the number and the name of an object identifier together. Assignment and both setters
 * first refuse a read-only object, and then leave the work to Change, which calls the handlers
 * around it.
 */
#include "Certificates/OId.h"

#include "ASN1/Oids.h"
#include "Base/Errors.h"

namespace kelvorn {

TKvOId& TKvOId::operator=(const TKvOId& source) {
  CheckReadOnly();
  if (&source != this) Change(source.value_, source.friendlyName_);
  return *this;
}

void TKvOId::SetValue(std::string_view value) {
  CheckReadOnly();
  // Setting the same number again keeps a name given by SetFriendlyName.
  if (value != value_) Change(std::string(value), std::string(OidToFriendlyName(value)));
}

void TKvOId::SetFriendlyName(std::string_view name) {
  CheckReadOnly();
  if (name == friendlyName_) return;
  const std::string_view oid = FriendlyNameToOid(name);
  Change(oid.empty() ? value_ : std::string(oid), std::string(name));
}

void TKvOId::CheckReadOnly() const {
  if (readOnly_) throw EKvError(seChangingReadOnlyObject);
}

// The texts arrive as copies, so a setter may be given a view of this object's own text. An
// exception from the first handler leaves both texts as they were.
void TKvOId::Change(std::string value, std::string friendlyName) {
  if (beforeChange_) beforeChange_(*this);
  value_ = std::move(value);
  friendlyName_ = std::move(friendlyName);
  if (afterChange_) afterChange_(*this);
}

}  // namespace kelvorn
