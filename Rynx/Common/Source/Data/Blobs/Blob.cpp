/*
 * Copies, shares, rolls back and streams a blob, all on top of the data object it points to.
 * Writes and cuts made here go through Changing, which saves a copy before the first one once
 * rollback is enabled. Cancel puts that copy in place of the data, so the blob then no longer
 * shares what it had in common with others.
 */
#include "Data/Blob.h"

#include <fstream>

#include "Base/Files.h"
#include "Base/Streams.h"

namespace rynx {

using kelvorn::TBytes;

TBytes TBlob::AsBytes() const {
  TBytes bytes(Size());
  Read(0, bytes);
  return bytes;
}

void TBlob::SetAsBytes(kelvorn::TByteView bytes) {
  Clear();
  Write(0, bytes);
}

void TBlob::Clear() {
  // A null blob is left alone, so clearing it saves no rollback copy.
  if (IsNull()) return;
  Truncate(0);
  data_->IsNull = true;
}

void TBlob::Clear(bool isUnicode) {
  Clear();
  isUnicode_ = isUnicode;
}

void TBlob::Assign(const TBlob& source) {
  // Read out first, because clearing would empty a source that shares this data.
  const TBytes bytes = source.AsBytes();
  const bool isNull = source.IsNull();
  Clear(source.IsUnicode());
  // Writing makes the blob not null even without bytes, so an empty source stays distinct from a
  // null one.
  if (!isNull) Write(0, bytes);
}

void TBlob::ShareData(const TBlob& source) {
  data_ = source.data_;
}

std::shared_ptr<TBlob> TBlob::Clone(bool fromRollback, bool cloneData) const {
  const bool takesCopy = fromRollback && rollback_;
  auto clone = std::make_shared<TBlob>(takesCopy ? rollbackIsUnicode_ : isUnicode_);
  if (fromRollback || cloneData) clone->data_ = takesCopy ? rollback_ : data_;
  return clone;
}

TZnBlobData& TBlob::Changing() {
  if (needRollback_ && !rollback_) SaveRollback();
  return *data_;
}

void TBlob::SaveRollback() {
  if (!needRollback_) throw kelvorn::Exception("Blob must be in cached mode");
  rollback_ = data_->Copy();
  rollbackIsUnicode_ = isUnicode_;
}

void TBlob::Cancel() {
  if (!rollback_) return;
  data_ = std::move(rollback_);
  isUnicode_ = rollbackIsUnicode_;
}

void TBlob::LoadFromStream(std::istream& stream) {
  stream.clear();
  // Reading begins at the start, wherever the stream stood.
  stream.rdbuf()->pubseekpos(0, std::ios::in);
  const TBytes bytes = kelvorn::ReadToEnd(stream);
  bytes.empty() ? Clear() : SetAsBytes(bytes);
}

void TBlob::SaveToStream(std::ostream& stream) const {
  // A stream that cannot seek answers -1 and passes.
  if (stream.rdbuf()->pubseekoff(0, std::ios::end, std::ios::out) > 0)
    throw kelvorn::InvalidOperationException("The stream is not empty");
  kelvorn::WriteBlock(stream, AsBytes());
  kelvorn::Flush(stream);
}

void TBlob::LoadFromFile(const std::string& fileName) {
  std::ifstream file(fileName, std::ios::binary);
  if (!file) throw kelvorn::EFileError("open", fileName, errno);
  LoadFromStream(file);
}

void TBlob::SaveToFile(const std::string& fileName) const {
  std::ofstream file(fileName, std::ios::binary);
  if (!file) throw kelvorn::EFileError("create", fileName, errno);
  SaveToStream(file);
}

}  // namespace rynx
