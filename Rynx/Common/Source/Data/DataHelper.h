// Reads and builds rows with variants.
#pragma once

#include "Base/Errors.h"
#include "Base/ListIndex.h"
#include "Base/Text.h"
#include "Data/MemData.h"

namespace rynx {

// Fields are counted from 1. The data outlive it.
class TDataHelper {
 public:
  explicit TDataHelper(TMemData& data) : data_(data), buffer_(data.AllocRecBuf()) {}

  // Whenever the data have got their fields since, by being opened.
  void AllocBuffer() { buffer_ = data_.AllocRecBuf(); }

  void InitRecord() { buffer_.InitRecord(); }
  void SetFieldValue(size_t fieldNo, const Variant& value) { buffer_.PutFieldAsVariant(IndexOf(fieldNo), value); }
  void AppendRecord() { data_.AppendRecord(buffer_); }

  bool NextRecord() { return data_.GetNextRecord() && data_.GetRecord(buffer_); }
  Variant GetFieldValue(size_t fieldNo) const { return buffer_.GetFieldAsVariant(IndexOf(fieldNo)); }

 private:
  size_t IndexOf(size_t fieldNo) const {
    if (fieldNo < 1 || fieldNo > buffer_.Layout().Fields.size()) kelvorn::ThrowListIndexError(fieldNo);
    return fieldNo - 1;
  }

  TMemData& data_;
  TRecordBuffer buffer_;
};

}  // namespace rynx
