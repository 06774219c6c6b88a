/*
 * Grows a blob's byte buffer to take what is written, overwriting in place and leaving no gap
 * behind the end, and tracks null apart from empty.
 */
#include "Data/Blob.h"

#include <algorithm>

namespace rynx {

uint8_t* TBlob::MakeRoom(size_t position, size_t size) {
  isNull_ = false;
  position = std::min(position, bytes_.size());
  bytes_.resize(std::max(bytes_.size(), position + size));
  return bytes_.data() + position;
}

void TBlob::Write(size_t position, kelvorn::TByteView bytes) {
  std::copy(bytes.begin(), bytes.end(), MakeRoom(position, bytes.size()));
}

void TBlob::Clear(bool isUnicode) {
  bytes_.clear();
  isUnicode_ = isUnicode;
  isNull_ = true;
}

}  // namespace rynx
