#include "Transport/Vio.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>
#include <vector>

using namespace rynx;

namespace {

// Delivers the given pieces, one a read, and notes how much each read asked for.
class TPieces : public TZnVio {
 public:
  explicit TPieces(std::vector<std::string> pieces) : pieces_(std::move(pieces)) {}

  void Connect() override {}
  void Close() override {}
  bool Connected() const override { return true; }
  void Abort() override {}
  size_t Write(std::span<const TByteView>) override { return 0; }

  std::string Take(size_t count) {
    std::string text(count, '\0');
    text.resize(Read(text.data(), count));
    return text;
  }

  std::vector<size_t> Asked;

 protected:
  size_t ReadNoWait(void* to, size_t count) override {
    Asked.push_back(count);
    if (pieces_.empty()) return 0;
    const size_t length = std::min(count, pieces_.front().size());
    std::memcpy(to, pieces_.front().data(), length);
    pieces_.front().erase(0, length);
    if (pieces_.front().empty()) pieces_.erase(pieces_.begin());
    return length;
  }
  bool WaitForInput(int) override { return !pieces_.empty(); }

 private:
  std::vector<std::string> pieces_;
};

}  // namespace

TEST(Vio, SmallReadsShareOneSystemCall) {
  TPieces vio({"head" + std::string(96, 'b')});
  EXPECT_EQ(vio.Take(4), "head");
  EXPECT_TRUE(vio.WaitForData(0)) << "what was read ahead counts as data";
  EXPECT_EQ(vio.Take(96), std::string(96, 'b'));
  EXPECT_EQ(vio.Asked, std::vector<size_t>({32768}));
  EXPECT_FALSE(vio.WaitForData(0));
}

TEST(Vio, LargeReadsGoStraightToTheCaller) {
  TPieces vio({"abc" + std::string(10, 'x'), std::string(3000, 'y'), std::string(2000, 'z')});
  EXPECT_EQ(vio.Take(3), "abc");
  EXPECT_EQ(vio.Take(5000), std::string(10, 'x') + std::string(3000, 'y') + std::string(1990, 'z'));
  EXPECT_EQ(vio.Asked, std::vector<size_t>({32768, 4990, 32768}));
  EXPECT_EQ(vio.Take(10), std::string(10, 'z'));
}

TEST(Vio, ReadGathersPiecesAndStopsAtTheEnd) {
  TPieces vio({"a", "bc", "def"});
  EXPECT_EQ(vio.Take(5), "abcde");
  EXPECT_EQ(vio.Take(5), "f");
  EXPECT_EQ(vio.Take(5), "");
}
