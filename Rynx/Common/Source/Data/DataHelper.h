// Reads and builds rows with variants.
#pragma once

#include "Data/MemData.h"

namespace rynx {

// Fields are counted from 1. The data outlive it.
class TDataHelper {
 public:
  explicit TDataHelper(TMemData& data) : data_(data), buffer_(data.AllocRecBuf()) {}

  // Again after the data were opened anew.
  void AllocBuffer() { buffer_ = data_.AllocRecBuf(); }

  void InitRecord() { buffer_.InitRecord(); }
  void SetFieldValue(size_t fieldNo, const Variant& value) { buffer_.PutFieldAsVariant(fieldNo - 1, value); }
  void AppendRecord() { data_.AppendRecord(buffer_); }

  bool NextRecord() { return data_.GetNextRecord() && data_.GetRecord(buffer_); }
  Variant GetFieldValue(size_t fieldNo) const { return buffer_.GetFieldAsVariant(fieldNo - 1); }

 private:
  TMemData& data_;
  TRecordBuffer buffer_;
};

}  // namespace rynx
