#include "Transport/Vio.h"

#include <gtest/gtest.h>

#include "Support/Pieces.h"
#include "Support/TcpPair.h"

using namespace rynx;

TEST(Vio, SmallReadsShareOneSystemCall) {
  TPieces vio({"head" + std::string(96, 'b'), ""});
  EXPECT_EQ(Take(vio, 4), "head");
  EXPECT_TRUE(vio.WaitForData(0)) << "what was read ahead counts as data";
  EXPECT_EQ(Take(vio, 96), std::string(96, 'b'));
  EXPECT_EQ(vio.Asked, std::vector<size_t>({32768}));
  EXPECT_FALSE(vio.WaitForData(0));
}

TEST(Vio, LargeReadsGoStraightToTheCaller) {
  TPieces vio({"abc" + std::string(10, 'x'), std::string(3000, 'y'), std::string(2000, 'z')});
  EXPECT_EQ(Take(vio, 3), "abc");
  EXPECT_EQ(Take(vio, 5000), std::string(10, 'x') + std::string(3000, 'y') + std::string(1990, 'z'));
  EXPECT_EQ(vio.Asked, std::vector<size_t>({32768, 4990, 32768}));
  EXPECT_EQ(Take(vio, 10), std::string(10, 'z'));
}

TEST(Vio, ReadGathersPiecesAndStopsAtTheEnd) {
  TPieces vio({"a", "bc", "def"});
  EXPECT_EQ(Take(vio, 5), "abcde");
  EXPECT_EQ(Take(vio, 5), "f");
  EXPECT_EQ(Take(vio, 5), "");
}
