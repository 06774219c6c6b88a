#include "Data/Blobs/CompressedBlob.h"

#include <algorithm>

#include "Base/Compression.h"
#include "Base/Errors.h"

namespace rynx {

using kelvorn::TBytes;
using kelvorn::TByteView;

class TCompressedBlobData final : public TZnBlobData {
 public:
  TCompressedBlobData() = default;
  explicit TCompressedBlobData(const TZnBlobData& plain) : TZnBlobData(plain) {}

  bool IsCompressed() const { return isCompressed_; }
  TByteView Stored() const { return bytes_; }

  void Compress() {
    if (isCompressed_ || bytes_.size() <= kTooSmall || bytes_.size() > UINT32_MAX) return;
    TBytes packed(bytes_.size() - 1);
    const size_t size = kelvorn::TCompressor().Compress(bytes_, std::span(packed).subspan(kHeader));
    if (size == 0) return;
    std::ranges::copy(kSignature, packed.begin());
    kelvorn::Store<uint32_t>(&packed[sizeof kSignature], static_cast<uint32_t>(bytes_.size()));
    bytes_ = kelvorn::ToBytes(TByteView(packed).first(kHeader + size));
    isCompressed_ = true;
  }

  static bool HasHeader(TByteView bytes) {
    if (bytes.size() <= kHeader || !std::ranges::equal(bytes.first(sizeof kSignature), kSignature)) return false;
    const size_t size = StatedSize(bytes);
    if (size == 0 || size / kBestRatio > bytes.size()) throw kelvorn::Exception("Invalid compressed blob size");
    return true;
  }
  void TakeAsCompressed() { isCompressed_ = true; }

  TBytes& Plain() override {
    if (isCompressed_) {
      TBytes plain(Size());
      UncompressTo(plain);
      bytes_ = std::move(plain);
      isCompressed_ = false;
    }
    return bytes_;
  }

  size_t Size() const override { return isCompressed_ ? StatedSize(bytes_) : bytes_.size(); }

  size_t Read(size_t position, std::span<uint8_t> to) override {
    if (!isCompressed_ || position > 0 || to.size() < Size()) return TZnBlobData::Read(position, to);
    UncompressTo(to.first(Size()));
    return Size();
  }

  void Write(size_t position, TByteView bytes) override {
    const bool replacesAll = isCompressed_ && position == 0 && bytes.size() == Size();
    if (replacesAll) Truncate(0);
    TZnBlobData::Write(position, bytes);
    if (replacesAll) Compress();
  }

  void Truncate(size_t size) override {
    if (size == 0) isCompressed_ = false;
    TZnBlobData::Truncate(size);
  }

  std::shared_ptr<TZnBlobData> Copy() const override { return std::make_shared<TCompressedBlobData>(*this); }

 private:
  static constexpr uint8_t kSignature[] = {0x39, 0x8C, 0x9D, 0xF1, 0x58, 0x55, 0x49, 0x38,
                                           0xA6, 0x52, 0x87, 0xCE, 0xE0, 0xC6, 0xDA, 0x7E};
  static constexpr size_t kHeader = sizeof kSignature + sizeof(uint32_t);
  static constexpr size_t kTooSmall = 50;
  static constexpr size_t kBestRatio = 1032;  // no zlib stream does better, so no header gets more memory

  static size_t StatedSize(TByteView stored) { return kelvorn::Load<uint32_t>(&stored[sizeof kSignature]); }

  void UncompressTo(std::span<uint8_t> to) const {
    size_t size;
    try {
      size = kelvorn::UncompressBlock(Stored().subspan(kHeader), to);
    } catch (const kelvorn::Exception&) {
      throw kelvorn::Exception("Invalid compressed blob data");
    }
    if (size != to.size()) throw kelvorn::Exception("Invalid uncompressed blob size");
  }

  bool isCompressed_ = false;
};

TCompressedBlob::TCompressedBlob(bool isUnicode) : TBlob(isUnicode, std::make_shared<TCompressedBlobData>()) {}

// Data that came from a plain blob are shared with it no longer.
TCompressedBlobData& TCompressedBlob::Compressible() {
  if (!dynamic_cast<TCompressedBlobData*>(data_.get())) data_ = std::make_shared<TCompressedBlobData>(*data_);
  return static_cast<TCompressedBlobData&>(*data_);
}

bool TCompressedBlob::Compressed() const {
  const auto* data = dynamic_cast<const TCompressedBlobData*>(data_.get());
  return data && data->IsCompressed();
}

void TCompressedBlob::SetCompressed(bool compressed) {
  if (compressed)
    Compressible().Compress();
  else
    data_->Plain();
}

size_t TCompressedBlob::CompressedSize() const {
  if (!Compressed()) throw kelvorn::Exception("Blob is not compressed");
  return Stored().size();
}

TByteView TCompressedBlob::Stored() const {
  return Compressed() ? static_cast<const TCompressedBlobData&>(*data_).Stored() : TByteView(data_->Plain());
}

void TCompressedBlob::SetStored(TByteView bytes) {
  const bool isCompressed = TCompressedBlobData::HasHeader(bytes);
  SetAsBytes(bytes);
  if (isCompressed) Compressible().TakeAsCompressed();
}

}  // namespace rynx
