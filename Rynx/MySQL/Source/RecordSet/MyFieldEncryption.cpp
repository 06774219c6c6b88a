/*
 * Keeps encrypted fields readable in the stored rows and encrypts them again on the way to the
 * server. DecryptRecord leaves with each field whether its value came in the clear, and
 * NoteDecrypted files that under the row's item, so it has to run before another row is decrypted.
 * NoteEncrypted drops these notes once new values are written.
 */
#include "RecordSet/MyFieldEncryption.h"

#include "Data/Encryption.h"

namespace rynx {

bool IsEncryptableDataType(TDataType type) {
  return IsTextDataType(type) || type == dtVarBytes || type == dtExtVarBytes || IsBlobDataType(type);
}

TFieldEncryption::TFieldEncryption(TZnEncryptor& encryptor, const TMySQLFieldDescs& fields) : encryptor_(encryptor) {
  for (size_t i = 0; i < fields.size(); ++i) {
    const TMySQLFieldDesc& field = fields[i];
    if (!field.IsEncrypted) continue;
    // A number that is only read as a text has no room for more than its digits.
    if (!IsEncryptableDataType(field.DataType) || field.DBType <= dbYear)
      throw kelvorn::Exception(kelvorn::Format("Data type can't be encrypted: %s", FindTypeInfo(field.DBType)->Name));
    fields_.push_back({i, field.DataType, TParamDesc(field.DataType)});
    fields_.back().Param.SetEncryptor(&encryptor);
  }
}

TRowValues TFieldEncryption::DecryptRecord(TRowValues row) {
  row_.assign(row.begin(), row.end());
  for (TField& field : fields_) {
    TWireValue& value = row_[field.Index];
    field.WasPlain = !value.IsNull();
    // NULL and empty values have nothing to decrypt; the line above has already noted an empty one
    // as plain and a NULL as not.
    if (value.Length == 0) continue;
    TDecryptedValue decrypted = encryptor_.DecryptValue(value.Text(), field.DataType);
    field.WasPlain = decrypted.Type == ddtNonEncrypted;
    field.Decrypted = std::move(decrypted.Value);
    // The wire value refers to the text in field.Decrypted, which therefore has to outlive this
    // call.
    value = decrypted.Type == ddtError ? TWireValue() : TWireValue(field.Decrypted.data(), field.Decrypted.size());
  }
  return row_;
}

void TFieldEncryption::NoteDecrypted(TItem item) {
  for (const TField& field : fields_) {
    if (field.WasPlain)
      plain_.insert({item, field.Index});
    else
      plain_.erase({item, field.Index});
  }
}

TNewValues TFieldEncryption::EncryptValues(TNewValues values) {
  values_.assign(values.begin(), values.end());
  for (TField& field : fields_) {
    // The list may be shorter than the fields, and an unset entry is a value that is not being
    // written.
    if (field.Index >= values.size() || !values[field.Index]) continue;
    field.Param.SetValue(AsVariant(*values[field.Index]));
    values_[field.Index] = field.Param.GetValue();
  }
  return values_;
}

void TFieldEncryption::NoteEncrypted(TItem item, TNewValues values) {
  for (size_t i = 0; i < values.size(); ++i)
    if (values[i]) plain_.erase({item, i});
}

}  // namespace rynx
