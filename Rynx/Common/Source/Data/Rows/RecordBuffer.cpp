/*
 * Holds one row in editable form, with a slot for each field of its layout. Load fills the slots
 * from a stored record, the Put and Set methods change them, and ToStoredRow turns them back into
 * a row for the store. A value lives in the slot's text, in a blob that is created on first use,
 * or in an object; child fields have no value of their own and go through the object of their root
 * field. Blob edits can be rolled back until CommitBlobs, which should follow once the row is
 * stored.
 */
#include "Data/RecordBuffer.h"

#include "Base/Errors.h"
#include "Base/ScopedValue.h"
#include "Data/Blobs/CompressedBlob.h"
#include "Data/Expression/Condition.h"
#include "Data/ObjectType.h"

namespace rynx {

TRecordBuffer::TRecordBuffer(std::shared_ptr<const TRecordLayout> layout)
    : layout_(std::move(layout)), slots_(layout_->Fields.size()) {}

void TRecordBuffer::InitRecord() {
  slots_.assign(slots_.size(), {});
}

// Fields beyond the record become null: with 3 values and 5 fields, the last two. Blobs and change
// marks of the former row are dropped.
void TRecordBuffer::Load(const TRecord& record, const TRowObjects& objects) {
  for (size_t field = 0; field < slots_.size(); ++field) {
    const TWireValue value = field < record.Count() ? record[field] : TWireValue{};
    TSlot& slot = slots_[field];
    slot.Value = value.Text();
    slot.IsNull = value.IsNull();
    slot.IsChanged = false;
    slot.Blob = nullptr;
    slot.Object = field < objects.size() ? objects[field] : nullptr;
  }
}

TStoredRow TRecordBuffer::ToStoredRow() const {
  TStoredRow row;
  std::vector<TWireValue> values(slots_.size());
  for (size_t field = 0; field < slots_.size(); ++field) {
    // The list of objects stays empty until a field has one; then it gets a place for each field.
    if (slots_[field].Object) {
      row.Objects.resize(slots_.size());
      row.Objects[field] = slots_[field].Object;
    } else if (Desc(field).IsStored()) {
      // This is a view into the field's own slot, so reading the other fields does not disturb it
      // before the record is built.
      values[field] = GetFieldBuf(field);
    }
  }
  row.Record = TRecord(values);
  return row;
}

// A child field is null when its root has no object. Otherwise the blob, if there is one, takes
// precedence over the object, and that over the slot's own mark.
bool TRecordBuffer::GetNull(size_t field) const {
  const TSlot& slot = slots_.at(field);
  if (Desc(field).ParentField) {
    const auto [root, path] = GetChildFieldPath(layout_->Fields, field);
    return !GetObject(root) || GetObject(root)->GetAttributeIsNull(path);
  }
  return slot.Blob ? slot.Blob->IsNull() : slot.Object ? slot.Object->IsNull() : slot.IsNull;
}

// A blob can be edited directly through GetBlob, without SetChanged, so it is asked as well.
bool TRecordBuffer::GetChanged(size_t field) const {
  const TSlot& slot = slots_.at(field);
  return slot.IsChanged || (slot.Blob && slot.Blob->CanRollback());
}

// Child and blob values are first copied into the slot, even though the method is const. The
// result points there and holds only until that slot is read or set again.
TWireValue TRecordBuffer::GetFieldBuf(size_t field) const {
  if (GetNull(field)) return {};
  const TSlot& slot = slots_[field];
  if (Desc(field).ParentField) {
    const auto [root, path] = GetChildFieldPath(layout_->Fields, field);
    slot.Value = GetObject(root)->GetAttributeValue(path).value_or("");
  } else if (slot.Blob) {
    slot.Value = slot.Blob->AsString();
  }
  return {slot.Value.data(), slot.Value.size()};
}

std::optional<std::string> TRecordBuffer::GetField(size_t field) const {
  const TWireValue value = layout_->Trimmed(field, GetFieldBuf(field));
  if (value.IsNull()) return std::nullopt;
  return layout_->Options.NeedConvertEOL ? ConvertEOL(Desc(field), value.Text()) : std::string(value.Text());
}

Variant TRecordBuffer::GetFieldAsVariant(size_t field, bool useRollback) const {
  std::optional<kelvorn::TScopedValue<bool>> view;
  // The flag is set on the shared blob just for the time of this read; fields without a blob give
  // their present value.
  if (const auto& blob = slots_.at(field).Blob; blob && useRollback) view.emplace(blob->UseRollback, true);
  return rynx::GetFieldAsVariant(Desc(field), layout_->Trimmed(field, GetFieldBuf(field)));
}

// Text is trimmed by the field's rules on both sides, so that padding does not make equal values
// differ. The given value stands on the left.
std::weak_ordering TRecordBuffer::CompareFieldValue(const TWireValue& value, TDataType type, size_t field,
                                                    TCompareOptions options) const {
  return CompareValues(type, IsTextDataType(type) ? layout_->Trimmed(field, value) : value, Desc(field).DataType,
                       layout_->Trimmed(field, GetFieldBuf(field)), options);
}

std::weak_ordering TRecordBuffer::CompareFields(const TRecordBuffer& other, size_t field,
                                                TCompareOptions options) const {
  if (&other == this) return std::weak_ordering::equivalent;
  // This buffer's value is passed as the left side, so the result reads as this compared with
  // other.
  return other.CompareFieldValue(GetFieldBuf(field), Desc(field).DataType, field, options);
}

// Puts the value where GetFieldBuf will look for it, without marking the change; Change adds that.
// For a child field whose root has no object, nothing is stored.
void TRecordBuffer::Set(size_t field, const TWireValue& value) {
  TSlot& slot = slots_.at(field);
  if (Desc(field).ParentField) {
    const auto [root, path] = GetChildFieldPath(layout_->Fields, field);
    if (GetObject(root)) GetObject(root)->SetAttributeValue(path, value);
  } else if (IsBlobDataType(Desc(field).DataType)) {
    value.IsNull() ? GetBlob(field)->Clear() : GetBlob(field)->SetAsString(value.Text());
  } else {
    slot.Value = value.Text();
    slot.IsNull = value.IsNull();
    slot.Object = nullptr;
  }
}

void TRecordBuffer::Change(size_t field, const TWireValue& value) {
  Set(field, value);
  SetChanged(field, true);
}

void TRecordBuffer::PutField(size_t field, const TWireValue& value, bool isDatabaseValue) {
  const TFieldDesc& desc = Desc(field);
  const TDataOptions& options = layout_->Options;
  const bool emptyIsNull =
      (options.SetEmptyStrToNull || options.RequireEmptyStrToNull) && IsTextDataType(desc.DataType);
  std::optional<std::string> fitted;
  // If fitted stays empty, the field becomes null. With SetEmptyStrToNull an empty text therefore
  // turns into null in a text field, while in other fields it still goes through FitToField.
  if (!value.IsNull() && (value.Length > 0 || !emptyIsNull)) fitted = FitToField(desc, value.Text(), isDatabaseValue);
  // Checked before the change, against the value as it was given, so a violation leaves the field
  // untouched. Complex constraints are passed over here.
  if (desc.CustomConstraint && !desc.CustomConstraint->ComplexConstraint()) {
    const TProposedValue proposed{field, value};
    desc.CustomConstraint->CheckConstraint(*this, &proposed);
  }
  Change(field, fitted);
}

void TRecordBuffer::PutFieldAsVariant(size_t field, const Variant& value, bool isDatabaseValue) {
  Change(field, rynx::PutFieldAsVariant(Desc(field), value, isDatabaseValue));
}

// Child fields are refused as well, since their values belong to the object of the root field.
TRecordBuffer::TSlot& TRecordBuffer::BlobSlot(size_t field) {
  if (!IsBlobDataType(Desc(field).DataType) || Desc(field).ParentField) throw kelvorn::Exception("Field is not BLOB");
  return slots_[field];
}

// Once created, the blob replaces the slot's text as the field's value.
const std::shared_ptr<TBlob>& TRecordBuffer::GetBlob(size_t field) {
  TSlot& slot = BlobSlot(field);
  if (!slot.Blob) {
    slot.Blob = std::make_shared<TCompressedBlob>(Desc(field).DataType == dtWideMemo);
    if (!slot.IsNull) slot.Blob->SetAsString(slot.Value);
    // Comes after the first filling, so that a rollback returns to the loaded value and not to an
    // empty blob.
    slot.Blob->EnableRollback();
  }
  return slot.Blob;
}

// Replaces the whole slot, and the blob is shared with the caller, not copied.
void TRecordBuffer::SetBlob(size_t field, std::shared_ptr<TBlob> blob) {
  BlobSlot(field) = {.Value = {}, .IsChanged = true, .Blob = std::move(blob), .Object = {}};
}

void TRecordBuffer::CommitBlobs() {
  for (TSlot& slot : slots_)
    if (slot.Blob) slot.Blob->Commit();
}

void TRecordBuffer::CancelBlobs() {
  for (TSlot& slot : slots_)
    if (slot.Blob) slot.Blob->Cancel();
}

kelvorn::TBytes TRecordBuffer::ReadBlob(size_t field, size_t position, size_t count, bool fromRollback,
                                        bool trueUnicode) {
  return rynx::ReadBlob(*GetBlob(field), position, count, fromRollback, trueUnicode);
}

void TRecordBuffer::WriteBlob(size_t field, size_t position, kelvorn::TByteView bytes, bool trueUnicode) {
  rynx::WriteBlob(*GetBlob(field), position, bytes, trueUnicode);
}

// Cutting to 0 makes the field null, whereas SetBlobSize with 0 leaves it empty but not null.
void TRecordBuffer::TruncateBlob(size_t field, size_t size, bool trueUnicode) {
  rynx::TruncateBlob(*GetBlob(field), size, trueUnicode);
  if (size == 0) SetNull(field);
}

size_t TRecordBuffer::GetBlobSize(size_t field, bool fromRollback, bool trueUnicode) {
  return rynx::GetBlobSize(*GetBlob(field), fromRollback, trueUnicode);
}

void TRecordBuffer::SetBlobSize(size_t field, size_t size, bool trueUnicode) {
  WriteBlob(field, 0, {}, trueUnicode);  // so that it is not NULL, and can be rolled back
  rynx::SetBlobSize(*GetBlob(field), size, trueUnicode);
}

// Replaces the slot's text and blob too, so that no earlier value remains beside the object.
void TRecordBuffer::SetObject(size_t field, std::shared_ptr<TDBObject> object) {
  if (!IsObjectDataType(Desc(field).DataType)) throw kelvorn::EConvertError();
  slots_[field] = {.Value = {}, .IsChanged = true, .Blob = {}, .Object = std::move(object)};
}

}  // namespace rynx
