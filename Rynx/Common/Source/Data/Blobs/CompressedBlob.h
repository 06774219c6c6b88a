// Large objects that can be held compressed.
#pragma once

#include "Data/Blob.h"

namespace rynx {

class TCompressedBlobData;

// Where large objects are held compressed.
enum class TCompressBlobMode : uint8_t { cbNone, cbClient, cbServer, cbClientServer };
using enum TCompressBlobMode;
constexpr TCompressBlobMode LastOf(TCompressBlobMode) {
  return cbClientServer;
}

// It stays compressed while it is read or overwritten as a whole; everything else makes it plain. Damaged data raise
// an error when they are needed, and stay as they are.
class TCompressedBlob : public TBlob {
 public:
  explicit TCompressedBlob(bool isUnicode = false);

  bool Compressed() const;
  // Values of up to 50 bytes, and those that would not shrink, stay plain.
  void SetCompressed(bool compressed);
  // Raises an error for a plain value.
  size_t CompressedSize() const;

  // The value as it is held; compressed, that is a signature of 16 bytes, the plain size in 4, and a zlib stream.
  kelvorn::TByteView Stored() const;
  // Takes what Stored() gave, for values from a server that holds them so. Nothing else is searched for the
  // signature: users' bytes may begin with anything.
  void SetStored(kelvorn::TByteView bytes);

 private:
  TCompressedBlobData& Compressible();
};

}  // namespace rynx
