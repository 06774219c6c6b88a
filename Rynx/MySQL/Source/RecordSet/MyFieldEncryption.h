// The encrypted fields of a result: its stored rows hold their values in the clear, the server never does.
#pragma once

#include <set>

#include "Data/MemData.h"
#include "Engine/MyParamDesc.h"
#include "RecordSet/MySQLGenerator.h"

namespace rynx {

bool IsEncryptableDataType(TDataType type);

// Values that are handed out stay in place until the next call.
class TFieldEncryption {
 public:
  // For those fields that are IsEncrypted; raises an error for one whose type cannot be. The encryptor must stay in
  // place.
  TFieldEncryption(TZnEncryptor& encryptor, const TMySQLFieldDescs& fields);

  // A value that was stored in the clear is taken as it is; one that the encryptor skips becomes NULL.
  TRowValues DecryptRecord(TRowValues row);
  // Names the row that was decrypted last.
  void NoteDecrypted(TItem item);

  TNewValues EncryptValues(TNewValues values);
  // These have been written to that row.
  void NoteEncrypted(TItem item, TNewValues values);

  // Whether the server holds that value of an encrypted field in the clear.
  bool IsPlain(TItem item, size_t field) const { return plain_.contains({item, field}); }

 private:
  struct TField {
    size_t Index;
    TDataType DataType;
    TParamDesc Param;
    std::string Decrypted = {};
    bool WasPlain = false;
  };

  TZnEncryptor& encryptor_;
  std::vector<TField> fields_;
  std::set<std::pair<TItem, size_t>> plain_;
  std::vector<TWireValue> row_;
  std::vector<std::optional<TParamValue>> values_;
};

// Hands a row from the server to `store`, which answers its item; decrypted, unless the encryption is null.
void StoreRecord(TFieldEncryption* encryption, TRowValues row, const auto& store) {
  const TItem item = store(encryption ? encryption->DecryptRecord(row) : row);
  if (encryption) encryption->NoteDecrypted(item);
}

}  // namespace rynx
