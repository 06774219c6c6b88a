#include "Base/Compression.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

using namespace kelvorn;

TEST(Compression, RestoresEachBlock) {
  TCompressor compressor;
  for (const std::string& text :
       {std::string(100000, 'x'), std::string("SELECT 1"), std::string(), std::string(70, '\0')}) {
    TBytes packed(text.size() + 20);
    packed.resize(compressor.Compress(AsBytes(text), packed));
    ASSERT_FALSE(packed.empty());
    TBytes plain(text.size());
    EXPECT_TRUE(Uncompress(packed, plain));
    EXPECT_EQ(AsText(plain), text);
  }
}

TEST(Compression, TellsWhatDoesNotFitOrIsBroken) {
  const std::string text = "no two letters of it are the same";
  TCompressor compressor;
  TBytes small(10), packed(100);
  EXPECT_EQ(compressor.Compress(AsBytes(text), small), 0);
  packed.resize(compressor.Compress(AsBytes(text), packed));  // the failure before leaves no trace

  TBytes exact(text.size()), tooSmall(text.size() - 1), tooLarge(text.size() + 1);
  EXPECT_TRUE(Uncompress(packed, exact));
  EXPECT_FALSE(Uncompress(packed, tooSmall));
  EXPECT_FALSE(Uncompress(packed, tooLarge));
  EXPECT_FALSE(Uncompress(TByteView(packed).first(packed.size() - 1), exact));
  packed[packed.size() / 2] ^= 1;
  EXPECT_FALSE(Uncompress(packed, exact));
}

TEST(Compression, SaysWhatIsWrongWithABlock) {
  const TBytes block(100, 'a');
  TBytes packed(100), back(101), small(10);
  packed.resize(CompressBlock(block, packed));
  back.resize(UncompressBlock(packed, back));
  EXPECT_EQ(back, block);
  EXPECT_EQ(MessageOf([&] { CompressBlock(block, small); }), "ZLib error: target buffer may be too small");
  EXPECT_EQ(MessageOf([&] { UncompressBlock(packed, small); }), "ZLib error: target buffer may be too small");
  packed.back() ^= 1;
  EXPECT_EQ(MessageOf([&] { UncompressBlock(packed, back); }), "Error");
}
