/*
 * Checks the registry that maps pairs of data types to converters, and the low-level routines that
 * put values into destinations. The manager tests look pairs up, add, clone and clear them, and
 * compare the procedures that come back; each test has its own manager, so changes do not reach
 * the others. The rest calls copy procedures, PutText and PutRaw directly and compares the bytes
 * left in a buffer, a heap string or a blob.
 */
#include <gtest/gtest.h>

#include <string>

#include "Convert/ConverterManager.h"
#include "Convert/DataConverters.h"

using namespace rynx;
using namespace std::string_literals;

TEST(ConverterManager, KnowsWhichTypesConvertToWhich) {
  const TConverterManager manager;
  int pairs = 0;
  for (int source = 0; source <= 40; ++source)
    for (int dest = 0; dest <= 40; ++dest)
      pairs += manager.DetectOnDemandConverter(TDataType(source), TDataType(dest)) != nullptr;
  // This number changes with each pair that is added or removed among the types 0 to 40, so a lost
  // or unintended entry shows even if the table below does not name it.
  EXPECT_EQ(pairs, 752);

  // A pair has a direction: dtExtBytes converts to dtInt8 but not back. A type paired with itself
  // has an entry only in some cases, such as dtFMTBCD and dtWStr, but not dtInt32.
  const struct {
    TDataType source, dest;
    bool known;
  } cases[] = {{dtInt8, dtAStr, true},      {dtInt8, dtExtBytes, false},     {dtExtBytes, dtInt8, true},
               {dtInt32, dtInt32, false},   {dtFMTBCD, dtFMTBCD, true},      {dtWStr, dtWStr, true},
               {dtBlob, dtMemo, true},      {dtMemo, dtBlob, false},         {dtMemo, dtExtBytes, true},
               {dtBlob, dtExtBytes, false}, {dtDateTime, dtDateTime, false}, {dtGuid, dtInt32, false}};
  for (const auto& c : cases)
    EXPECT_EQ(manager.DetectOnDemandConverter(c.source, c.dest) != nullptr, c.known)
        << int(c.source) << ' ' << int(c.dest);
}

TEST(ConverterManager, RefusesAPairThatItHas) {
  TConverterManager manager;
  const auto before = manager.DetectOnDemandConverter(dtInt8, dtAStr)->GetDataConverter;
  // The empty converter would be noticed if it replaced the entry, since the procedure is compared
  // with the one taken before.
  EXPECT_THROW(manager.AddOnDemandConverter(dtInt8, dtAStr, {}), EDataTypeMappingError);
  EXPECT_EQ(manager.DetectOnDemandConverter(dtInt8, dtAStr)->GetDataConverter, before);
}

TEST(ConverterManager, DerivesSizesFromTheSources) {
  const TConverterManager manager;
  // Stands for a pair without a function for the size, which differs from a function that returns
  // 0, as for dtBool to dtBCD.
  constexpr int kNone = -1;
  const struct {
    TDataType source, dest;
    int length, scale;  // from 11 and 3
  } cases[] = {{dtBool, dtBCD, 0, 0},           {dtExtBytes, dtFMTBCD, 0, 0},
               {dtBCD, dtFMTBCD, 11, 3},        {dtMemo, dtBCD, kNone, kNone},
               {dtAStr, dtExtWStr, 11, kNone},  {dtWStr, dtExtWStr, 11, kNone},
               {dtWStr, dtAStr, 33, kNone},     {dtWStr, dtVarBytes, 22, kNone},
               {dtBytes, dtWStr, 5, kNone},     {dtBytes, dtExtBytes, 11, kNone},
               {dtBytes, dtGuid, 38, kNone},    {dtGuid, dtWStr, 38, kNone},
               {dtInt32, dtAStr, kNone, kNone}, {dtWideMemo, dtAStr, kNone, kNone}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << int(c.source) << ' ' << int(c.dest));
    const TOnDemandConverter& converter = *manager.DetectOnDemandConverter(c.source, c.dest);
    EXPECT_EQ(converter.CalcLength ? converter.CalcLength(11) : kNone, c.length);
    EXPECT_EQ(converter.CalcScale ? converter.CalcScale(3) : kNone, c.scale);
  }
  // Doubling stops at the largest value instead of overflowing.
  EXPECT_EQ(TSizeConverters::SizeX2(INT32_MAX - 1), INT32_MAX);
}

TEST(ConverterManager, LetsANewTypeConvertLikeAnother) {
  TConverterManager manager;
  const auto get = [&manager](TDataType source, TDataType dest) {
    const TOnDemandConverter* converter = manager.DetectOnDemandConverter(source, dest);
    return converter ? converter->GetDataConverter : nullptr;
  };
  const auto one = TDataType(500), all = TDataType(501);
  manager.CloneOnDemandSourceConverter(dtInt8, dtAStr, one);
  manager.CloneOnDemandDestConverter(dtInt8, dtWStr, one);
  // There is no converter from dtGuid to dtInt32, so cloning it adds nothing and raises no error.
  manager.CloneOnDemandSourceConverter(dtGuid, dtInt32, one);
  EXPECT_EQ(get(one, dtAStr), get(dtInt8, dtAStr));
  EXPECT_EQ(get(dtInt8, one), get(dtInt8, dtWStr));
  EXPECT_EQ(get(one, dtInt32), nullptr);

  // This clones both directions, but the pair of dtAStr with itself is taken over only with the
  // new type as source.
  manager.CloneOnDemandConverters(dtAStr, all);
  EXPECT_EQ(get(all, dtDate), get(dtAStr, dtDate));
  EXPECT_EQ(get(dtDate, all), get(dtDate, dtAStr));
  EXPECT_EQ(get(all, dtAStr), get(dtAStr, dtAStr));
  EXPECT_EQ(get(dtAStr, all), nullptr);

  manager.ClearOnDemandConverters();
  EXPECT_EQ(get(dtInt8, dtAStr), nullptr);
}

TEST(ConverterManager, FetchesByTheFirstEntryThatFits) {
  TConverterManager manager;
  const auto type = TDBType(301);
  const auto held = [&](uint32_t length, TDataType wanted = dtInt32) {
    const TFetchConverter* converter = manager.DetectFetchConverter(type, length, 0, wanted);
    return converter ? converter->InternalDataType : dtUnknown;
  };
  // The order matters: a length of 5 fits both entries and gets the one added first. The second
  // has no range and takes what is left, such as 20. An unknown length passes the range of the
  // first. The third call is refused because its type, target and range repeat the second entry,
  // although it would be held as dtInt64.
  manager.AddFetchConverter({type, dtInt32, dtInt8, {1, 8}});
  manager.AddFetchConverter({type, dtInt32});
  EXPECT_THROW(manager.AddFetchConverter({type, dtInt32, dtInt64}), EDataTypeMappingError);
  EXPECT_EQ(held(5), dtInt8);
  EXPECT_EQ(held(20), dtInt32);
  EXPECT_EQ(held(TRange::kUnknown), dtInt8);
  EXPECT_EQ(held(5, dtAStr), dtUnknown);
  manager.ClearFetchMappers();
  EXPECT_EQ(held(5), dtUnknown);
}

TEST(DataConverters, CopyExactlyTheirBytesAtAnyAddress) {
  const std::pair<TConvertProcedure, const char*> cases[] = {{TDataConverters::CopyByte, "#1########"},
                                                             {TDataConverters::CopyInt16, "#12#######"},
                                                             {TDataConverters::CopyInt32, "#1234#####"},
                                                             {TDataConverters::CopyInt64, "#12345678#"},
                                                             {TDataConverters::CopyPtr, "#12345678#"}};
  for (const auto& [copy, result] : cases) {
    // The start one byte behind an aligned address is surely unaligned for the wider types, and
    // the # signs on both sides reveal a byte too many.
    alignas(8) char source[] = "0123456789", dest[] = "##########";
    TConvertInfo info;
    info.Source = source + 1;
    info.Dest = dest + 1;
    EXPECT_EQ(copy(info), csSuccess);
    EXPECT_STREQ(dest, result);
  }
}

TEST(DataMappingError, NamesTheFieldAndTheValue) {
  // The value holds a percent sign to show that it is inserted as it is and not taken as a format.
  EXPECT_EQ(EDataMappingError("age", csInvalidIntegerValue, "5%s").Message(),
            "Field: age\r\n5%s is an invalid integer value");
}

// What a text of three characters and two bytes each leaves in its destination.
TEST(Store, WritesEveryKindOfDestination) {
  const std::string text = "äbc";
  TStringHeap heap;
  // Runs one write and checks the lengths it reports: SourceLen is the whole text in units of the
  // destination, and DestLen the end of what was written, cut at the room. A room of 0 means no
  // limit, for which 100 stands in. EXPECT is used since ASSERT cannot be used in a function that
  // returns a value.
  const auto put = [&](TDataType dest, void* to, int64_t room, int64_t offset = 0) {
    TConvertInfo info;
    info.StringHeap = &heap;
    info.Dest = to;
    info.DestLen = room;
    info.DestOffset = offset;
    info.IgnoreConvertErrors = true;
    const auto status = IsBytes(dest) ? PutRaw(dest, info, kelvorn::AsBytes(text)) : PutText(dest, info, text);
    EXPECT_EQ(info.SourceLen, IsWide(dest) ? 3 : 4);
    EXPECT_EQ(info.DestLen, std::min<int64_t>(offset + info.SourceLen, room > 0 ? room : 100));
    return status;
  };
  // From the second byte on: no destination needs an aligned address.
  char buffer[24];
  // Cuts off the # signs that were not overwritten, so the result shows terminators and length
  // prefixes too. The terminator comes on top of the room: three wide characters take eight bytes.
  const auto written = [&](TDataType dest, int64_t room, TConvertStatus status) {
    std::fill_n(buffer, sizeof buffer, '#');
    EXPECT_EQ(put(dest, buffer + 1, room), status);
    const std::string all(buffer + 1, sizeof buffer - 1);
    return all.substr(0, all.find_last_not_of('#') + 1);
  };
  EXPECT_EQ(written(dtAStr, 10, csSuccess), "äbc\0"s);
  EXPECT_EQ(written(dtAStr, 3, csStringTruncated), "äb\0"s);
  EXPECT_EQ(written(dtWStr, 3, csSuccess), "\xE4\0b\0c\0\0\0"s);
  EXPECT_EQ(written(dtWStr, 1, csStringTruncated), "\xE4\0\0\0"s);
  EXPECT_EQ(written(dtBytes, 4, csSuccess), "äbc");
  EXPECT_EQ(written(dtVarBytes, 3, csBinaryTruncated), "\3\0äb"s);

  void* slot = nullptr;
  put(dtExtAStr, &slot, 10);
  // Writing at offset 2 keeps the "ä" of the first call and replaces the rest, which gives "ääbc".
  put(dtExtAStr, &slot, 10, 2);
  EXPECT_EQ(static_cast<char*>(slot), "ääbc"s);
  slot = nullptr;
  put(dtExtVarBytes, &slot, 10);
  // The length in front is updated as well: three bytes kept and four added make 7, and with the
  // two bytes of the prefix there are 9 to compare.
  put(dtExtVarBytes, &slot, 10, 3);
  EXPECT_EQ(std::string(static_cast<char*>(slot), 9), "\7\0äbäbc"s);

  TBlob blob;
  slot = &blob;
  EXPECT_EQ(put(dtWideMemo, &slot, 0), csSuccess);
  EXPECT_EQ(kelvorn::AsText(blob.Bytes()), "\xE4\0b\0c\0"s);
  EXPECT_TRUE(blob.IsUnicode());
  EXPECT_EQ(put(dtMemo, &slot, 3), csStringTruncated);
  EXPECT_EQ(kelvorn::AsText(blob.Bytes()), "äb");
  // Cancel goes back to the state of the last Commit, so the full text written in between
  // disappears again.
  blob.Commit();
  put(dtMemo, &slot, 0);
  blob.Cancel();
  EXPECT_EQ(blob.AsString(), "äb");
}

TEST(Store, WritesNothingThatIsRefused) {
  char buffer[8] = "old";
  TConvertInfo info;
  info.Dest = buffer;
  info.DestLen = 3;
  EXPECT_EQ(PutText(dtAStr, info, "four"), csStringTruncated);
  // The full length is reported even when nothing is written, which tells the caller how much room
  // is needed.
  EXPECT_EQ(info.SourceLen, 4);
  EXPECT_STREQ(buffer, "old");

  info.IgnoreConvertErrors = true;
  info.DestLen = -1;  // a buffer without a byte has no room for the terminator either
  // Even an empty text writes a terminator, which would turn "old" into an empty string.
  EXPECT_EQ(PutText(dtAStr, info, ""), csStringTruncated);
  EXPECT_STREQ(buffer, "old");
}
