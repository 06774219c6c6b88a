// A row while it is read field by field, made or changed.
#pragma once

#include "Data/Blob.h"
#include "Data/Compare.h"
#include "Data/FieldValue.h"
#include "Data/Rows/RecordLayout.h"

namespace rynx {

class TDBObject;
using TRowObjects = std::vector<std::shared_ptr<TDBObject>>;  // by field; empty when a row has none

// A row as it is kept. Objects have no form that a record could hold, so they stand beside it.
struct TStoredRow {
  TRecord Record;
  TRowObjects Objects = {};
};

// It holds copies: nothing that is done to it shows in stored rows until it is given to them, except what is done to
// objects. Values have the form that rows hold them in. Fields are named by their indexes.
class TRecordBuffer {
 public:
  // All fields are NULL.
  explicit TRecordBuffer(std::shared_ptr<const TRecordLayout> layout);

  const TRecordLayout& Layout() const { return *layout_; }

  // These two leave no field changed.
  void InitRecord();
  void Load(const TRecord& record, const TRowObjects& objects = {});
  // Calculated fields and the attributes of objects are NULL in it.
  TStoredRow ToStoredRow() const;

  // ---- Reading

  bool GetNull(size_t field) const;
  bool GetChanged(size_t field) const;
  // As it is held. Good until the field is read or changed again.
  TWireValue GetFieldBuf(size_t field) const;
  // These two as the options say. Large objects can be read as they were before they were changed.
  std::optional<std::string> GetField(size_t field) const;
  Variant GetFieldAsVariant(size_t field, bool useRollback = false) const;

  // The value comes first, as the key.
  std::weak_ordering CompareFieldValue(const TWireValue& value, TDataType type, size_t field,
                                       TCompareOptions options) const;
  std::weak_ordering CompareFields(const TRecordBuffer& other, size_t field, TCompareOptions options) const;

  // ---- Writing. After an error the field is as it was.

  void SetNull(size_t field) { Set(field, {}); }
  void SetChanged(size_t field, bool isChanged) { slots_.at(field).IsChanged = isChanged; }
  // Holds the value against the field's constraint, unless that reads other fields too; then as FitToField says.
  void PutField(size_t field, const TWireValue& value, bool isDatabaseValue = false);
  void PutFieldAsVariant(size_t field, const Variant& value, bool isDatabaseValue = false);

  // ---- Large objects and objects. Other fields raise an error.

  // What is written to it is the field's value. Rollback is enabled.
  const std::shared_ptr<TBlob>& GetBlob(size_t field);
  void SetBlob(size_t field, std::shared_ptr<TBlob> blob);
  void CommitBlobs();
  void CancelBlobs();
  // As the functions of these names. Cutting all off makes the field NULL.
  kelvorn::TBytes ReadBlob(size_t field, size_t position, size_t count, bool fromRollback, bool trueUnicode);
  void WriteBlob(size_t field, size_t position, kelvorn::TByteView bytes, bool trueUnicode);
  void TruncateBlob(size_t field, size_t size, bool trueUnicode);
  size_t GetBlobSize(size_t field, bool fromRollback, bool trueUnicode);
  void SetBlobSize(size_t field, size_t size, bool trueUnicode);

  const std::shared_ptr<TDBObject>& GetObject(size_t field) const { return slots_.at(field).Object; }
  void SetObject(size_t field, std::shared_ptr<TDBObject> object);

 private:
  struct TSlot {
    mutable std::string Value;  // of a large object or an attribute: as it was read last
    bool IsNull = true;         // a large object or an object knows that itself
    bool IsChanged = false;
    std::shared_ptr<TBlob> Blob;  // made when it is asked for
    std::shared_ptr<TDBObject> Object;
  };

  const TFieldDesc& Desc(size_t field) const { return layout_->Fields.at(field); }
  void Set(size_t field, const TWireValue& value);
  void Change(size_t field, const TWireValue& value);
  TSlot& BlobSlot(size_t field);

  std::shared_ptr<const TRecordLayout> layout_;
  std::vector<TSlot> slots_;
};

}  // namespace rynx
