// Large objects: bytes or text of any length, in one piece.
#pragma once

#include <iosfwd>

#include "Data/Blobs/BlobData.h"

namespace rynx {

// Positions and sizes count bytes. Belongs to one thread at a time, with all that share its data.
class TBlob {
 public:
  explicit TBlob(bool isUnicode = false) : TBlob(isUnicode, std::make_shared<TZnBlobData>()) {}
  TBlob(const TBlob&) = delete;

  // Whether the bytes are UTF-16 text; else they are UTF-8 text or no text at all.
  bool IsUnicode() const { return UseRollback && rollback_ ? rollbackIsUnicode_ : isUnicode_; }
  // Converts the text.
  void SetIsUnicode(bool isUnicode);
  // Null until something is written, even if that is nothing: an empty value is not null.
  bool IsNull() const { return Shown().IsNull && IsEmpty(); }
  bool IsEmpty() const { return Size() == 0; }
  size_t Size() const { return Shown().Size(); }

  // Good until the next change.
  kelvorn::TByteView Bytes() const { return Shown().Plain(); }
  // Answers how many bytes were there.
  size_t Read(size_t position, std::span<uint8_t> to) const { return Shown().Read(position, to); }
  kelvorn::TBytes AsBytes() const;
  std::string AsString() const;
  std::u16string AsWideString() const;

  // Room for bytes that overwrite what stands there and go on behind the end. A position beyond the end is the end.
  uint8_t* MakeRoom(size_t position, size_t size) { return Changing().MakeRoom(position, size); }
  // The bytes are not its own.
  void Write(size_t position, kelvorn::TByteView bytes) { Changing().Write(position, bytes); }
  void SetAsBytes(kelvorn::TByteView bytes);
  void SetAsString(std::string_view text);
  void SetAsWideString(std::u16string_view text);
  void Truncate(size_t size) { Changing().Truncate(size); }
  // Cuts, or fills up with zeros. It saves no rollback copy.
  void SetSize(size_t size) {
    data_->Truncate(size);
    data_->Plain().resize(size);
  }
  // Makes it null again; the second form for values of this kind.
  void Clear();
  void Clear(bool isUnicode);

  // Line ends become CR LF, or LF.
  void AddCR();
  void RemoveCR();

  // A copy of the other's content and kind.
  void Assign(const TBlob& source);
  // From now on both see what either writes.
  void ShareData(const TBlob& source);
  // Of the same kind. It shares what a rollback would bring back, or the data, or is null.
  std::shared_ptr<TBlob> Clone(bool fromRollback, bool cloneData) const;

  // ---- Rollback: once it is enabled, the first change keeps a copy of what was before

  void EnableRollback() { needRollback_ = true; }
  void SaveRollback();
  bool CanRollback() const { return rollback_ != nullptr; }
  void Commit() { rollback_.reset(); }
  void Cancel();
  // While it is set, reading sees the copy, if there is one.
  bool UseRollback = false;

  // ---- The text in the other width
  // "Ansi" asks a Unicode blob about its text as UTF-8, "Uni" another about its text as UTF-16. Positions there
  // become positions here; one inside a character or beyond the end raises an error. Going through a text in pieces
  // costs no more than going through it once.

  size_t GetSizeAnsi() const;
  size_t GetSizeUni() const;
  size_t TranslatePositionToAnsi(size_t position) const { return TranslatePosition(position, true); }
  size_t TranslatePositionToUni(size_t position) const { return TranslatePosition(position, false); }
  // For callers that have their text in one width, UTF-16 if `trueUnicode`. Beyond the end it is the end.
  size_t OwnPosition(size_t position, bool trueUnicode) const;

  // ---- Streams and files, as a whole. An empty one makes the blob null; a failure raises an error.

  void LoadFromStream(std::istream& stream);
  void SaveToStream(std::ostream& stream) const;
  void LoadFromFile(const std::string& fileName);
  void SaveToFile(const std::string& fileName) const;

 protected:
  TBlob(bool isUnicode, std::shared_ptr<TZnBlobData> data) : data_(std::move(data)), isUnicode_(isUnicode) {}

  std::shared_ptr<TZnBlobData> data_;

 private:
  TZnBlobData& Shown() const { return UseRollback && rollback_ ? *rollback_ : *data_; }
  TZnBlobData& Changing();
  void RequireWidth(bool isUnicode) const;
  size_t TranslatePosition(size_t position, bool isUnicode) const;
  TTextPlace Step(TTextPlace from, size_t mostThere) const;
  TTextPlace PlaceAt(size_t positionThere) const;

  std::shared_ptr<TZnBlobData> rollback_;
  bool isUnicode_;
  bool rollbackIsUnicode_ = false;
  bool needRollback_ = false;
};

// For callers that have their text in one width, UTF-16 if `trueUnicode`, whichever the blob has. Positions and sizes
// count the caller's bytes. A count of 0 reads all the rest. Writing and truncating enable rollback.
kelvorn::TBytes ReadBlob(TBlob& blob, size_t position, size_t count, bool fromRollback, bool trueUnicode);
void WriteBlob(TBlob& blob, size_t position, kelvorn::TByteView bytes, bool trueUnicode);
void TruncateBlob(TBlob& blob, size_t size, bool trueUnicode);
size_t GetBlobSize(TBlob& blob, bool fromRollback, bool trueUnicode);
void SetBlobSize(TBlob& blob, size_t size, bool trueUnicode);

}  // namespace rynx
