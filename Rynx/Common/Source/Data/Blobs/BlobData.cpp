/*
 * Reads, overwrites, extends and cuts the bytes of a large object, and forgets the remembered
 * place in its text when a change begins at or before it.
 */
#include "Data/Blobs/BlobData.h"

#include <algorithm>

namespace rynx {

size_t TZnBlobData::Read(size_t position, std::span<uint8_t> to) {
  const kelvorn::TBytes& bytes = Plain();
  if (position >= bytes.size()) return 0;
  const size_t count = std::min(to.size(), bytes.size() - position);
  std::copy_n(bytes.data() + position, count, to.data());
  return count;
}

uint8_t* TZnBlobData::MakeRoom(size_t position, size_t size) {
  kelvorn::TBytes& bytes = Plain();
  position = std::min(position, bytes.size());
  // Reached stays good only while the bytes before it do: with Here at 8, a write at 10 keeps it.
  if (position <= Reached.Here) Reached = {};
  bytes.resize(std::max(bytes.size(), position + size));
  IsNull = false;
  return bytes.data() + position;
}

void TZnBlobData::Write(size_t position, kelvorn::TByteView bytes) {
  std::copy(bytes.begin(), bytes.end(), MakeRoom(position, bytes.size()));
}

void TZnBlobData::Truncate(size_t size) {
  if (size <= Reached.Here) Reached = {};
  if (size < Size()) Plain().resize(size);
}

}  // namespace rynx
