#include <gtest/gtest.h>

#include <string>

#include "Convert/ConverterManager.h"
#include "Convert/Source.h"
#include "Convert/Store.h"

using namespace rynx;
using namespace std::string_literals;

TEST(ConverterManager, KnowsWhichTypesConvertToWhich) {
  const TConverterManager manager;
  int pairs = 0;
  for (int source = 0; source <= 40; ++source)
    for (int dest = 0; dest <= 40; ++dest)
      pairs += manager.DetectOnDemandConverter(TDataType(source), TDataType(dest)) != nullptr;
  EXPECT_EQ(pairs, 752);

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
  EXPECT_THROW(manager.AddOnDemandConverter(dtInt8, dtAStr, {}), EDataTypeMappingError);
  EXPECT_EQ(manager.DetectOnDemandConverter(dtInt8, dtAStr)->GetDataConverter, before);
}

// What a text of three characters and two bytes each leaves in its destination.
TEST(Store, WritesEveryKindOfDestination) {
  const std::string text = "äbc";
  TStringHeap heap;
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
  put(dtExtAStr, &slot, 10, 2);
  EXPECT_EQ(static_cast<char*>(slot), "ääbc"s);
  slot = nullptr;
  put(dtExtVarBytes, &slot, 10);
  put(dtExtVarBytes, &slot, 10, 3);
  EXPECT_EQ(std::string(static_cast<char*>(slot), 9), "\7\0äbäbc"s);

  TBlob blob;
  slot = &blob;
  EXPECT_EQ(put(dtWideMemo, &slot, 0), csSuccess);
  EXPECT_EQ(kelvorn::AsText(blob.Bytes()), "\xE4\0b\0c\0"s);
  EXPECT_TRUE(blob.IsUnicode());
  EXPECT_EQ(put(dtMemo, &slot, 3), csStringTruncated);
  EXPECT_EQ(kelvorn::AsText(blob.Bytes()), "äb");
}

TEST(Store, WritesNothingThatIsRefused) {
  char buffer[8] = "old";
  TConvertInfo info;
  info.Dest = buffer;
  info.DestLen = 3;
  EXPECT_EQ(PutText(dtAStr, info, "four"), csStringTruncated);
  EXPECT_EQ(info.SourceLen, 4);
  EXPECT_STREQ(buffer, "old");

  info.IgnoreConvertErrors = true;
  info.DestLen = -1;  // a buffer without a byte has no room for the terminator either
  EXPECT_EQ(PutText(dtAStr, info, ""), csStringTruncated);
  EXPECT_STREQ(buffer, "old");
}
