// What every converter keeps to, whatever its types.
#include "RynxCommon/TestValue.h"
#include "Values/ODBC_Converters.h"

using namespace rynx;

namespace {

// Gives values in the form that TTestValue takes for the type. The order of the checks matters:
// the types after dtGuid are caught first as raw bytes of their fixed size, so that what reaches
// the last two branches is either text or bytes of free length.
std::vector<std::string> SamplesOf(TDataType type) {
  const std::string moment = "2024-02-29 10:11:12.125", guid = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
  if (IsNumber(type)) return {"0", "100"};
  if (IsDateTime(type)) return {moment};
  if (type == dtGuid) return {guid};
  if (type > dtGuid) return {std::string(FixedSize(type), '\0'), std::string(FixedSize(type), '\1')};
  if (!IsBytes(type) && type != dtBlob) return {"", "42", "-1234.5678", moment, guid, "äöü€😀 " + moment + " ß"};
  std::vector<std::string> bytes;
  // Several lengths are needed because destinations of fixed size refuse bytes that are too few or
  // too many.
  for (const size_t size : {0, 1, 2, 4, 6, 8, 16, 19, 20, 28, 34, 41}) bytes.emplace_back(size, '\1');
  return bytes;
}

// Calls f for every converter with every sample of its source.
template <class TFunction>
void ForEachConversion(const TFunction& f) {
  for (int from = 1; from <= static_cast<int>(dtIntervalMinuteToSecond); ++from)
    for (int to = 1; to <= static_cast<int>(dtIntervalMinuteToSecond); ++to) {
      const auto source = static_cast<TDataType>(from), dest = static_cast<TDataType>(to);
      const TConvertProcedure convert = FindConverter(source, dest, odbc::Converters());
      // Pairs without a converter are skipped, so a new converter is covered here without any
      // change.
      if (!convert) continue;
      for (const auto& sample : SamplesOf(source)) {
        SCOPED_TRACE(Describe(source, sample, dest));
        TTestValue value(source, sample);
        f(convert, value, dest);
      }
    }
}

}  // namespace

TEST(ConvertAll, StaysInsideTheDestinationAndChangesNothingWhenRefused) {
  ForEachConversion([](TConvertProcedure convert, TTestValue& source, TDataType type) {
    const int enough = FixedSize(type) ? 2 : 40;
    // The room runs from an impossible -1 over 0 to more than enough. Types of fixed size need few
    // steps, as they don't grow with the room.
    for (int room = -1; room <= enough; ++room)
      for (const bool ignore : {true, false}) {
        TTestValue dest(type, room);
        const std::string before = dest.Everything();
        TConvertInfo info = source.To(dest, room);
        info.IgnoreConvertErrors = ignore;
        // A failed conversion counts as refused only when errors aren't ignored. With errors
        // ignored it may leave a partial value, but still nothing outside the destination.
        const bool refused = convert(info) != csSuccess && !ignore;
        ASSERT_TRUE(dest.NeighboursAreIntact()) << room;
        ASSERT_TRUE(!refused || dest.Everything() == before) << room;
      }
  });
}

TEST(ConvertAll, GivesLongValuesInPieces) {
  ForEachConversion([](TConvertProcedure convert, TTestValue& source, TDataType type) {
    if (type != dtAStr && type != dtWStr && type != dtBytes) return;
    TTestValue whole(type, 200);
    TConvertInfo info = source.To(whole, 200);
    // What can't be converted as a whole has no result to compare the pieces with.
    if (convert(info) != csSuccess) return;

    for (const int64_t room : {1, 2, 3, 7}) {
      std::string joined;
      int64_t offset = 0;
      // SourceLen returns what was left at the start of the piece, so the last piece is the one
      // where this fits into the room. Ten units with room 3 report 10, 7, 4 and 1, and the loop
      // ends after the fourth piece. INT64_MAX just lets the loop begin.
      for (int64_t left = INT64_MAX; left > room && offset < 200;) {
        TTestValue piece(type, room);
        TConvertInfo part = source.To(piece, room);
        part.SourceOffset = offset;
        // A piece that is cut short is an error by itself and would otherwise be refused without
        // being written.
        part.IgnoreConvertErrors = true;
        convert(part);
        joined += piece.Units(part.DestLen);
        left = part.SourceLen;
        offset += part.DestLen;
      }
      ASSERT_EQ(joined, whole.Units(info.DestLen)) << room;
    }
  });
}
