#include "Data/Blob.h"

#include <algorithm>

namespace rynx {

void TBlob::Write(size_t position, kelvorn::TByteView bytes) {
  isNull_ = false;
  position = std::min(position, bytes_.size());
  const size_t inside = std::min(bytes.size(), bytes_.size() - position);
  std::copy_n(bytes.begin(), inside, bytes_.begin() + static_cast<ptrdiff_t>(position));
  bytes_.insert(bytes_.end(), bytes.begin() + static_cast<ptrdiff_t>(inside), bytes.end());
}

void TBlob::Clear(bool isUnicode) {
  bytes_.clear();
  isUnicode_ = isUnicode;
  isNull_ = true;
}

}  // namespace rynx
