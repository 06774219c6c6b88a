#include "Data/Blob.h"

#include <gtest/gtest.h>

using namespace rynx;

TEST(Blob, OverwritesAndGrows) {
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
