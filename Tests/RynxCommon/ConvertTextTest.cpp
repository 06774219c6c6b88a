/*
 * Checks conversions from text and memos, and those to and from GUIDs, again with tables that
 * Check runs. The later tests call FindConverter themselves, because they set offsets, keep state
 * between calls or give a memo to a converter of another width. Texts with characters such as ä
 * and € make bytes and characters differ in number, so a mix-up of the two units shows.
 */
#include "Convert/Guids.h"
#include "Convert/TextPieces.h"
#include "TestValue.h"

using namespace rynx;
using namespace std::string_literals;

TEST(ConvertText, IntoTextsBytesAndLargeObjects) {
  // Room counts units of the destination text: "äbc" has four bytes in UTF-8, so a room of 3 holds
  // "äb" in dtAStr, while a room of 2 is enough for it in dtExtWStr. Wide text in a blob is still
  // counted in characters, so a room of 2 leaves four bytes there.
  const TConversion cases[] = {
      {dtAStr, "äbc", dtAStr, csSuccess, "äbc"},
      {dtAStr, "äbc", dtAStr, csStringTruncated, "äb", 3},
      {dtAStr, "äb€", dtWStr, csSuccess, "äb€", 3},
      {dtExtAStr, "äb€", dtExtWStr, csStringTruncated, "äb", 2},
      {dtWStr, "äb€", dtAStr, csSuccess, "äb€", 6},
      {dtExtWStr, "äb€", dtExtAStr, csStringTruncated, "ä", 2},
      {dtWStr, "", dtExtWStr, csSuccess, ""},
      {dtAStr, "äbc", dtMemo, csSuccess, "äbc"},
      {dtWStr, "äbc", dtMemo, csStringTruncated, "äb", 3},
      {dtAStr, "äbc", dtWideMemo, csStringTruncated, "äb", 2},
      {dtAStr, "äbc", dtBlob, csSuccess, "äbc"},
      {dtAStr, "äbc", dtBlob, csStringTruncated, "äb", 3},
      {dtWStr, "äb", dtBlob, csSuccess, "\xE4\0b\0"s},
      {dtWStr, "äbc", dtBlob, csStringTruncated, "\xE4\0b\0"s, 2},
      {dtWStr, "äb", dtBytes, csSuccess, "\xE4\0b\0"s},
      {dtAStr, "äbc", dtExtVarBytes, csBinaryTruncated, "äb", 3},
      {dtMemo, "äbc", dtWStr, csSuccess, "äbc"},
      {dtWideMemo, "äbc", dtAStr, csStringTruncated, "äb", 3},
      {dtWideMemo, "äb", dtExtBytes, csSuccess, "\xE4\0b\0"s},
      {dtMemo, "äbc", dtWideMemo, csSuccess, "äbc"},
      {dtWideMemo, "äbc", dtMemo, csSuccess, "äbc"},
      {dtAStr, "äbc", dtVariant, csSuccess, "äbc"},
      {dtWStr, "ä", dtVariant, csSuccess, "ä"},
  };
  for (const auto& c : cases) Check(c);
}

TEST(ConvertText, ToAndFromGuids) {
  // The mixed case is deliberate input: a GUID read from text keeps its letters as they were,
  // while one made from bytes comes out in capitals. Braces and outer blanks may be absent or
  // present, but the dashes are required. The full form has 36 characters and two braces, hence
  // the room of 38.
  const std::string guid = "{00112233-4455-6677-8899-aaBBccDDeeFF}", zero = "{00000000-0000-0000-0000-000000000000}";
  const std::string bytes = "\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF"s;
  const TConversion cases[] = {
      {dtAStr, guid, dtGuid, csSuccess, guid},
      {dtAStr, guid, dtGuid, csSuccess, guid, 0},
      {dtWStr, " 00112233-4455-6677-8899-aaBBccDDeeFF ", dtGuid, csSuccess, guid},
      {dtExtAStr, "{00112233-4455-6677-8899-aaBBccDDeeFF", dtGuid, csSuccess, guid},
      {dtAStr, "{00112233-4455-6677-8899-aaBBccDDeeFG}", dtGuid, csInvalidGUIDValue, zero},
      {dtAStr, "{00112233+4455-6677-8899-aaBBccDDeeFF}", dtGuid, csInvalidGUIDValue, zero},
      {dtAStr, "00112233445566778899aaBBccDDeeFF", dtGuid, csInvalidGUIDValue, zero},
      {dtAStr, "{", dtGuid, csInvalidGUIDValue, zero},
      {dtGuid, guid, dtAStr, csSuccess, guid, 38},
      {dtGuid, guid, dtExtWStr, csStringTruncated, guid.substr(0, 36), 36},
      {dtGuid, guid, dtBytes, csSuccess, bytes, 16},
      {dtGuid, guid, dtVarBytes, csBinaryTruncated, bytes.substr(0, 8), 8},
      {dtGuid, "{00112233-zz", dtExtBytes, csInvalidGUIDValue, std::string(16, '\0')},
      {dtBytes, bytes, dtGuid, csSuccess, "{00112233-4455-6677-8899-AABBCCDDEEFF}"},
      {dtVarBytes, bytes.substr(1), dtGuid, csInvalidGUIDValue, zero},
  };
  for (const auto& c : cases) Check(c);

  TGuid inOrder;
  EXPECT_EQ(ConvertGuid(guid, inOrder), csSuccess);
  // The swap reverses the bytes in the first field of four and the next two fields of two, and
  // leaves the last eight alone: 00112233 becomes 33221100. Doing it twice therefore gives the
  // start value back.
  const TGuid fields = SwapGuidFields(inOrder);
  EXPECT_EQ(kelvorn::BytesToHex(fields), "33221100554477668899aabbccddeeff");
  EXPECT_EQ(SwapGuidFields(fields), inOrder);
}

// The caller keeps TTextPieces; pieces of every size then give the whole text.
TEST(ConvertText, ReadsInPiecesThatPartCharacters) {
  const std::string text = "a€😀 plain text of some length äöü \xFF\xE2\x82 😀";
  for (const auto& [source, dest] :
       {std::pair(dtAStr, dtWStr), {dtMemo, dtWStr}, {dtWStr, dtAStr}, {dtWideMemo, dtAStr}}) {
    TTestValue from(source, text), whole(dest, 200);
    TConvertInfo all = from.To(whole, 200);
    EXPECT_EQ(FindConverter(source, dest)(all), csSuccess);
    for (int64_t room = 1; room <= 60; ++room) {
      // One set of pieces belongs to one reading from start to end, so each room size starts with
      // a new one.
      TTextPieces pieces;
      std::string joined;
      // The offset moves on by what was written, so each call must deliver at least one unit or
      // this loop would not end.
      for (int64_t offset = 0; offset < all.DestLen;) {
        TTestValue to(dest, room);
        TConvertInfo info = from.To(to, room);
        info.SourceOffset = offset;
        info.Pieces = &pieces;
        // A piece that does not fit is expected here. PutText writes nothing for such a text
        // unless errors are ignored.
        info.IgnoreConvertErrors = true;
        const TConvertStatus status = FindConverter(source, dest)(info);
        ASSERT_EQ(info.SourceLen, all.DestLen - offset);
        ASSERT_EQ(status, info.SourceLen > room ? csStringTruncated : csSuccess);
        // Units are joined and not texts, because a piece may end within a character: with a room
        // of 1, the three bytes of € arrive in three calls.
        joined += to.Units(info.DestLen);
        offset += info.DestLen;
      }
      ASSERT_EQ(joined, whole.Units(all.DestLen)) << Describe(source, text, dest) << " in steps of " << room;
    }
  }
}

TEST(ConvertText, ReadsAMemoInTheWidthThatItHas) {
  const std::pair<TDataType, const char*> values[] = {
      {dtAStr, "äb"}, {dtWStr, "äb"}, {dtInt32, "123"}, {dtDate, "2024-02-29"}};
  for (const auto& [held, said] : {std::pair(dtWideMemo, dtMemo), std::pair(dtMemo, dtWideMemo)}) {
    for (const auto& [type, text] : values) {
      TTestValue source(held, text), dest(type, 10);
      TConvertInfo info = source.To(dest, 10);
      // The converter is chosen for the other memo type on purpose. The result is right only if
      // the width comes from the blob itself and not from the type that was named.
      EXPECT_EQ(FindConverter(said, type)(info), csSuccess);
      EXPECT_EQ(dest.Text(info.DestLen), text);
    }
  }
}

TEST(ConvertText, CountsTheOffsetsOfMemosAndWideTextInCharacters) {
  for (const TDataType type : {dtMemo, dtWideMemo}) {
    TTestValue source(type, "x 42"), dest(dtInt32, 0);
    TConvertInfo info = source.To(dest, 0);
    info.SourceOffset = 2;
    EXPECT_EQ(FindConverter(type, dtInt32)(info), csSuccess);
    EXPECT_EQ(dest.Text(0), "42");
  }

  TTestValue source(dtWStr, "abc"), dest(dtBlob, "\0\0"s);
  TConvertInfo info = source.To(dest, 0);
  // Both offsets count characters of two bytes: "a" is skipped in the source, and "bc" lands
  // behind the first two bytes of the blob.
  info.SourceOffset = info.DestOffset = 1;
  EXPECT_EQ(FindConverter(dtWStr, dtBlob)(info), csSuccess);
  EXPECT_EQ(dest.Text(0), "\0\0b\0c\0"s);
}

TEST(ConvertText, LeavesABlobWithTheWidthOfAnEightBitText) {
  TTestValue source(dtAStr, "cd"), wide(dtWideMemo, "ab");
  TConvertInfo info = source.To(wide, 0);
  // The blob was wide before. Had it kept that mark, the two new bytes would be read as one wide
  // character and not as "cd".
  EXPECT_EQ(FindConverter(dtAStr, dtBlob)(info), csSuccess);
  EXPECT_EQ(BlobAt(wide.Address()).AsString(), "cd");
}

TEST(ConvertText, AddsToAMemoOnlyTextOfItsWidth) {
  TTestValue source(dtAStr, "cd"), narrow(dtMemo, "ab"), empty(dtMemo, "");
  const auto append = [&source](TTestValue& dest) {
    TConvertInfo info = source.To(dest, 0);
    // The offset asks for text behind two existing characters. Wide text there would mix two
    // widths in one memo, so the narrow one is refused and stays as it was, while the empty one
    // has no width to clash with.
    info.DestOffset = 2;
    return FindConverter(dtAStr, dtWideMemo)(info);
  };
  EXPECT_THROW(append(narrow), kelvorn::InvalidOperationException);
  EXPECT_EQ(narrow.Text(0), "ab");
  EXPECT_EQ(append(empty), csSuccess);
  EXPECT_EQ(BlobAt(empty.Address()).AsString(), "cd");
}
