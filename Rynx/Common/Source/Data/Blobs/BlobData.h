// The bytes of a large object, which several of them may share.
#pragma once

#include <memory>

#include "Base/Bytes.h"

namespace rynx {

// A place between two characters of a text, in bytes from its beginning.
struct TTextPlace {
  size_t Here = 0;
  size_t There = 0;  // if the text were in the other width
};

class TZnBlobData {
 public:
  virtual ~TZnBlobData() = default;

  bool IsNull = true;
  // Where the last search for a place came by. What follows it may change; any other change forgets it.
  TTextPlace Reached;

  // The bytes as they are meant, to read or to change.
  virtual kelvorn::TBytes& Plain() { return bytes_; }
  virtual size_t Size() const { return bytes_.size(); }
  virtual size_t Read(size_t position, std::span<uint8_t> to);
  virtual void Write(size_t position, kelvorn::TByteView bytes);
  virtual void Truncate(size_t size);
  virtual std::shared_ptr<TZnBlobData> Copy() const { return std::make_shared<TZnBlobData>(*this); }

  uint8_t* MakeRoom(size_t position, size_t size);

 protected:
  kelvorn::TBytes bytes_;
};

}  // namespace rynx
