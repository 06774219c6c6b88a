// Large objects: bytes or text of any length, in one piece.
#pragma once

#include "Base/Bytes.h"

namespace rynx {

class TBlob {
 public:
  explicit TBlob(bool isUnicode = false) : isUnicode_(isUnicode) {}

  // Whether the bytes are UTF-16 text; else they are UTF-8 text or no text at all.
  bool IsUnicode() const { return isUnicode_; }
  // Null until something is written, even if that is nothing: an empty value is not null.
  bool IsNull() const { return isNull_; }

  // Good until the next change.
  kelvorn::TByteView Bytes() const { return bytes_; }

  // Room for bytes that overwrite what stands there and go on behind the end. A position beyond the end is the end.
  uint8_t* MakeRoom(size_t position, size_t size);
  void Write(size_t position, kelvorn::TByteView bytes);

  // Makes it null again, for values of this kind.
  void Clear(bool isUnicode);

 private:
  kelvorn::TBytes bytes_;
  bool isUnicode_;
  bool isNull_ = true;
};

}  // namespace rynx
