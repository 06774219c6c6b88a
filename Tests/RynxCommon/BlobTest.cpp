/*
 * Exercises a blob as a run of bytes with its own text width, a null state apart from the empty
 * one, and an optional committed value to fall back on. Helpers such as ReadBlob and WriteBlob let
 * a caller count positions in the other encoding, so a narrow blob can be served in UTF-16 and a
 * wide one in UTF-8. The compressed kind is tested for when it stays packed, when it unpacks and
 * how it meets damaged data.
 */
#include "Data/Blob.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "Data/Blobs/CompressedBlob.h"
#include "Support/Folder.h"
#include "Support/MessageOf.h"
#include "Support/Repeated.h"
#include "Support/Waiting.h"

using namespace rynx;
using namespace std::string_literals;
using kelvorn::AsBytes;
using kelvorn::AsText;
using kelvorn::TBytes;

TEST(Blob, OverwritesAndGrows) {
  // Writing past the end leaves no gap: at 99 the X lands at 6, right behind the f. Writing
  // nothing at 3 cuts nothing off.
  const struct {
    size_t position;
    const char* written;
    const char* result;
  } cases[] = {
      {0, "XY", "XYcdef"}, {4, "XYZ", "abcdXYZ"}, {6, "X", "abcdefX"}, {99, "X", "abcdefX"}, {3, "", "abcdef"}};
  for (const auto& c : cases) {
    TBlob blob;
    blob.Write(0, kelvorn::AsBytes("abcdef"));
    blob.Write(c.position, kelvorn::AsBytes(c.written));
    EXPECT_EQ(kelvorn::AsText(blob.Bytes()), c.result);
  }
}

TEST(Blob, TellsNullFromEmpty) {
  TBlob blob;
  EXPECT_TRUE(blob.IsNull());
  blob.Write(0, {});
  EXPECT_FALSE(blob.IsNull());
  blob.Clear(true);
  EXPECT_TRUE(blob.IsNull() && blob.IsUnicode());
}

TEST(Blob, IsReadAndResized) {
  TBlob blob;
  blob.SetAsString("abcdef");
  TBytes to(4);
  EXPECT_EQ(blob.Read(4, to), 2u);
  EXPECT_EQ(to, (TBytes{'e', 'f', 0, 0}));
  EXPECT_EQ(blob.Read(7, to), 0u);
  blob.Truncate(2);
  blob.Truncate(3);
  blob.SetSize(4);
  EXPECT_EQ(blob.AsString(), "ab\0\0"s);
  blob.Truncate(0);
  EXPECT_TRUE(blob.IsEmpty() && !blob.IsNull());
}

TEST(Blob, RollsBackToTheLastCommit) {
  TBlob blob;
  EXPECT_EQ(MessageOf([&] { blob.SaveRollback(); }), "Blob must be in cached mode");
  blob.EnableRollback();
  blob.SetAsString("gone");
  blob.Cancel();
  EXPECT_TRUE(blob.IsNull());
  blob.SetAsString("old");
  blob.Commit();
  blob.SetIsUnicode(true);
  blob.SetAsString("new");
  // A count of 0 reads on to the end, and the fourth argument picks the committed value over the
  // current one.
  EXPECT_EQ(AsText(ReadBlob(blob, 0, 0, true, false)), "old");
  EXPECT_EQ(blob.Clone(true, false)->AsString(), "old");
  EXPECT_EQ(blob.AsWideString(), u"new");
  blob.Cancel();
  EXPECT_EQ(blob.AsString(), "old");
  EXPECT_FALSE(blob.CanRollback());
}

TEST(Blob, IsSharedOrCopied) {
  TBlob blob(true), copy, twin(true);
  blob.SetAsString("");
  copy.Assign(blob);
  // Both twin and clone see the é written below, whereas copy keeps the empty text it was
  // assigned.
  twin.ShareData(blob);
  const auto clone = blob.Clone(false, true);
  blob.SetAsString("é");
  blob.Assign(blob);
  EXPECT_EQ(twin.AsString() + clone->AsString(), "éé");
  EXPECT_TRUE(copy.IsUnicode() && copy.IsEmpty() && !copy.IsNull());
  EXPECT_TRUE(blob.Clone(false, false)->IsNull());
}

TEST(Blob, ChangesLineEnds) {
  for (const bool isUnicode : {false, true}) {
    TBlob blob(isUnicode);
    blob.SetAsString("\nĊ\r\n\r\r\nb\r");  // in UTF-16, a byte of Ċ is that of a line feed
    blob.AddCR();
    // A \r in front of \r\n stays as it is; a final \r gets its \n only in the narrow blob.
    EXPECT_EQ(blob.AsString(), "\r\nĊ\r\n\r\r\nb\r"s + (isUnicode ? "" : "\n"));
    blob.RemoveCR();
    // Each \r\n loses one \r, so \r\r\n shrinks to \r\n and not to \n.
    EXPECT_EQ(blob.AsString(), "\nĊ\n\r\nb"s + (isUnicode ? "\r" : "\n"));
  }
}

TEST(Blob, ServesCallersOfTheOtherWidth) {
  TBlob narrow, wide(true);
  narrow.SetAsString("aé😀b");
  // The text takes 1 + 2 + 4 + 1 = 8 bytes in UTF-8 but 2 + 2 + 4 + 2 = 10 in UTF-16.
  EXPECT_EQ(GetBlobSize(narrow, false, true), 10u);
  EXPECT_EQ(AsText(ReadBlob(narrow, 2, 6, false, true)), "\xE9\0\x3D\xD8\0\xDE"s);
  EXPECT_EQ(AsText(ReadBlob(narrow, 8, 100, false, true)), "b\0"s);
  // Position 1 splits a UTF-16 unit, 6 falls between the two halves of the emoji, and 12 lies
  // beyond the 10 bytes.
  for (const size_t position : {1, 6, 12})
    EXPECT_EQ(MessageOf([&] { narrow.TranslatePositionToUni(position); }), "Invalid BLOB position");
  // Putting x in place of é, two bytes in UTF-8, shortens the narrow blob; growing from 10 to 14
  // UTF-16 bytes then adds two zero characters.
  WriteBlob(narrow, 2, AsBytes("x\0"s), true);
  SetBlobSize(narrow, 14, true);
  EXPECT_EQ(narrow.AsString(), "ax😀b\0\0"s);

  WriteBlob(wide, 0, AsBytes("aé😀b"), false);
  EXPECT_EQ(wide.AsWideString(), u"aé😀b");
  EXPECT_EQ(AsText(ReadBlob(wide, 3, 0, false, false)), "😀b");
  EXPECT_EQ(MessageOf([&] { TruncateBlob(wide, 2, false); }), "Invalid BLOB position");
  TruncateBlob(wide, 3, false);
  SetBlobSize(wide, 4, false);
  EXPECT_EQ(wide.AsWideString(), u"aé\0"s);
}

TEST(Blob, ServesCallersOfTheOtherWidthPieceByPiece) {
  constexpr int kPieces = 2000;
  for (const bool isUnicode : {false, true}) {
    TBlob piece(!isUnicode);
    piece.SetAsString(Repeated("aé😀, ", 50));
    const size_t size = piece.Size();
    const auto writeAndRead = [&] {
      TBlob blob(isUnicode);
      for (size_t i = 0; i < kPieces; ++i) WriteBlob(blob, i * size, piece.Bytes(), !isUnicode);
      for (size_t i = 0; i < kPieces; ++i)
        if (ReadBlob(blob, i * size, size, false, !isUnicode) != piece.AsBytes()) ADD_FAILURE() << i;
    };
    // Looking for each position from the start of the blob would pass over i pieces for piece i,
    // about two million in 2000 writes, so the time must not grow with the square of the count.
    EXPECT_LT(ProcessorSecondsOf(writeAndRead), 10);
  }
}

TEST(Blob, GoesThroughFilesAndStreams) {
  const TFolder folder;
  const std::string file = folder / "blob";
  TBlob blob, back;
  blob.SetAsString("a\0\r\n"s);
  blob.SaveToFile(file);
  back.LoadFromFile(file);
  std::remove(file.c_str());
  EXPECT_EQ(back.AsBytes(), blob.AsBytes());
  EXPECT_TRUE(MessageOf([&] { back.LoadFromFile(file); }).starts_with("Cannot open file"));
  EXPECT_THROW(back.LoadFromFile(folder.Path()), kelvorn::Exception);
  EXPECT_EQ(MessageOf([&] { blob.SaveToFile("/dev/full"); }), "Stream write error");
  std::ostringstream used("longer than the blob");
  EXPECT_EQ(MessageOf([&] { blob.SaveToStream(used); }), "The stream is not empty");
  std::istringstream empty;
  back.LoadFromStream(empty);
  EXPECT_TRUE(back.IsNull());
}

TEST(CompressedBlob, IsCompressedWhereThatPays) {
  std::string noise(200, 0);
  std::ranges::generate(noise, std::mt19937());
  // At 50 equal bytes the blob stays as it is, at 51 it is packed; noise does not shrink, so the
  // request has no effect and raises no error. The generator starts from its default seed, which
  // gives the same noise in every run.
  const std::pair<std::string, bool> cases[] = {
      {std::string(50, 'a'), false}, {std::string(51, 'a'), true}, {noise, false}};
  for (const auto& [text, pays] : cases) {
    TCompressedBlob blob;
    blob.SetAsString(text);
    blob.SetCompressed(true);
    EXPECT_EQ(blob.AsString(), text);
    EXPECT_EQ(blob.Compressed(), pays);
    EXPECT_EQ(MessageOf([&] { EXPECT_LT(blob.CompressedSize(), blob.Size()); }),
              pays ? "" : "Blob is not compressed");
  }
}

TEST(CompressedBlob, StaysSoOnlyAsAWhole) {
  TCompressedBlob blob;
  blob.SetAsString(std::string(100, 'a'));
  blob.SetCompressed(true);
  // Replacing all 100 bytes keeps the blob packed; writing or reading only a part, as happens
  // further on, leaves it unpacked.
  blob.Write(0, AsBytes(std::string(100, 'b')));
  EXPECT_TRUE(blob.Compressed());
  blob.EnableRollback();
  blob.Write(0, AsBytes("c"));
  EXPECT_FALSE(blob.Compressed());
  EXPECT_EQ(blob.AsString(), 'c' + std::string(99, 'b'));
  blob.Cancel();
  EXPECT_TRUE(blob.Compressed());
  EXPECT_EQ(AsText(ReadBlob(blob, 5, 2, false, false)), "bb");
  EXPECT_FALSE(blob.Compressed());
}

TEST(CompressedBlob, TrustsNoHeader) {
  TCompressedBlob blob;
  blob.SetAsString(std::string(100, 'a'));
  blob.SetCompressed(true);
  const TBytes stored = kelvorn::ToBytes(blob.Stored());
  EXPECT_EQ(kelvorn::BytesToHex(std::span(stored).first(21)), "398c9df158554938a65287cee0c6da7e6400000078");
  blob.SetAsBytes(stored);
  EXPECT_EQ(blob.AsBytes(), stored);  // a user's bytes stay what they are

  const struct {
    size_t at;
    uint8_t byte;
    const char* error;
  } cases[] = {{16, 100, ""},
               {16, 101, "Invalid uncompressed blob size"},
               {16, 99, "Invalid compressed blob data"},
               {19, 255, "Invalid compressed blob size"},
               {23, 0, "Invalid compressed blob data"}};
  // The stored length, 100, begins at byte 16: 101 and 99 both contradict what unpacks, and 100
  // itself is the undamaged control. Each case starts from a fresh copy, and the error may come
  // from SetStored or only from reading the text.
  for (const auto& c : cases) {
    TBytes damaged = stored;
    damaged[c.at] = c.byte;
    EXPECT_EQ(MessageOf([&] {
                blob.SetStored(damaged);
                EXPECT_EQ(blob.AsString(), std::string(100, 'a'));
              }),
              c.error);
  }
}
