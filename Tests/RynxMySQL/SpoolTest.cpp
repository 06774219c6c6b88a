#include "Protocol/MySqlSpool.h"

#include <gtest/gtest.h>

using namespace rynx;

TEST(Spool, ReturnsWhatWentIntoMemoryAndFile) {
  constexpr size_t kMemory = 3 << 20;
  const auto size = [](int i) { return i % 400 == 7 ? size_t(2'000'000) : size_t(i) * 37 % 5000; };
  TSpool spool(kMemory);
  TPacketBuffer packet;
  for (int i = 0; i < 2000; ++i) {
    packet.Clear();
    std::memset(packet.Extend(size(i)), i, size(i));
    spool.Append(packet);
  }
  for (int i = 0; i < 2000; ++i) {
    ASSERT_TRUE(spool.Read(packet));
    ASSERT_TRUE(packet.View() == std::string(size(i), static_cast<char>(i))) << i;
  }
  EXPECT_FALSE(spool.Read(packet));
}
