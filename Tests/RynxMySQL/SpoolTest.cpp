/*
 * Fills a TSpool with packets and reads them back, once with room in memory and twice with a
 * memory limit of zero. Packets must come back in the order they were appended, after which Read
 * returns false. One TPacketBuffer serves for both writing and reading.
 */
#include "Protocol/MySqlSpool.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>

using namespace rynx;

TEST(Spool, ReturnsWhatWentIntoMemoryAndFile) {
  constexpr size_t kMemory = 3 << 20;
  // Sizes differ widely: i = 0 gives an empty packet, i = 200 gives 7400 % 5000 = 2400 bytes. The
  // five of 2,000,000 bytes (7, 407, 807, 1207, 1607) alone exceed kMemory.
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

TEST(Spool, KeepsWithinTheLimitForFiles) {
  const auto spoolBeyondTheLimit = [] {
    const rlimit limit{3 << 20, 3 << 20};
    setrlimit(RLIMIT_FSIZE, &limit);
    TSpool spool(0);
    TPacketBuffer packet;
    packet.Extend(1 << 20);
    int count = 0;
    for (int i = 0; i < 8; ++i) spool.Append(packet);
    while (spool.Read(packet)) ++count;
    // The count leaves the child process as its exit status.
    _exit(count);
  };
  EXPECT_EXIT(spoolBeyondTheLimit(), testing::ExitedWithCode(8), "");
}

// As the error of an answer, so that its owner does not go on reading.
TEST(Spool, ReportsAFileThatLostItsContent) {
  TSpool spool(0);
  TPacketBuffer packet;
  packet.Extend(1 << 20);
  for (int i = 0; i < 3; ++i) spool.Append(packet);
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code closedByNow;
    const std::string path = std::filesystem::read_symlink(file, closedByNow);
    if (path.find("/result-") != path.npos) std::filesystem::resize_file(file, 0);
  }
  EXPECT_THROW(spool.Read(packet), EMySqlException);
}
