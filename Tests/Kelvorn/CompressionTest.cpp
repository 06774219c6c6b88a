/*
 * Takes texts through block compression, packet compression and stream compression and back, and
 * checks how data that is damaged, cut or too large for its target is refused. The helpers in the
 * unnamed namespace hide the buffers and callbacks, so that a test can compare plain texts. A
 * sender and a receiver carry history from one packet to the next, so packets have to be unpacked
 * in the order in which they were packed. Failures arrive as a zero or false result in one group
 * of functions and as an exception with a message in the other.
 */
#include "Base/Compression.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include "Support/MessageOf.h"

using namespace kelvorn;

TEST(Compression, RestoresEachBlock) {
  TCompressor compressor;
  for (const std::string& text :
       {std::string(100000, 'x'), std::string("SELECT 1"), std::string(), std::string(70, '\0')}) {
    TBytes packed(text.size() + 20);
    packed.resize(compressor.Compress(AsBytes(text), packed));
    // A size of zero is the answer for a block that did not fit, so even the empty text has to
    // give some bytes.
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

  // The target must have exactly the size of the text: for these 33 letters, rooms of 32 and of 34
  // bytes are both refused.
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
  // Unlike Uncompress, UncompressBlock takes a target larger than the text and returns the size
  // used: 101 bytes of room are cut to 100 here.
  TBytes packed(100), back(101), small(10);
  packed.resize(CompressBlock(block, packed));
  back.resize(UncompressBlock(packed, back));
  EXPECT_EQ(back, block);
  EXPECT_EQ(MessageOf([&] { CompressBlock(block, small); }), "ZLib error: target buffer may be too small");
  EXPECT_EQ(MessageOf([&] { UncompressBlock(packed, small); }), "ZLib error: target buffer may be too small");
  packed.back() ^= 1;
  EXPECT_EQ(MessageOf([&] { UncompressBlock(packed, back); }), "Error");
}

namespace {

const std::string kNoRoom = "ZLib error: target buffer may be too small";

// A new minstd_rand starts from the same seed, so equal sizes give equal texts and a failure can
// be repeated. The bytes hardly compress, which keeps Noise(500) from fitting into 100 bytes.
std::string Noise(size_t size) {
  std::string noise(size, 0);
  std::ranges::generate(noise, std::minstd_rand());
  return noise;
}

// The 1000 spare bytes also have to hold text that an earlier call without flush kept back.
TBytes Pack(TKvZCompression& sender, std::string_view text, bool flush = true) {
  TBytes packed(text.size() + 1000);
  packed.resize(sender.Compress(AsBytes(text), packed, flush));
  return packed;
}

std::string Unpack(TKvZCompression& receiver, TByteView data, size_t room) {
  std::string text;
  TBytes piece(room);
  // The loop ends at IsComplete, and the empty first step makes sure that Decompress runs at least
  // once. Only the first Count bytes of piece are new; the rest may be left from an earlier round.
  for (TKvZCompression::TDecompressed step{}; !step.IsComplete;) {
    step = receiver.Decompress(data, piece);
    text += AsText(piece).substr(0, step.Count);
  }
  return text;
}

std::string PackStream(const std::string& text) {
  std::istringstream from(text);
  std::string packed;
  TKvZCompression::CompressStream(from, [&](TByteView piece) { packed += AsText(piece); });
  return packed;
}

// The callback hands over at most mostAtOnce bytes a call, and its result of zero, once packed is
// used up, tells that no more will come.
std::string UnpackStream(std::string_view packed, size_t mostAtOnce) {
  std::ostringstream to;
  TKvZCompression::DecompressToStream(to, [&](std::span<uint8_t> room) {
    const size_t count = packed.copy(reinterpret_cast<char*>(room.data()), std::min(room.size(), mostAtOnce));
    packed.remove_prefix(count);
    return count;
  });
  return to.str();
}

}  // namespace

TEST(Compression, PacketsBuildOnThoseBefore) {
  const std::string text = Noise(500) + std::string(500, 'x');
  // The text has 1000 bytes, so the rooms are far too small, exactly full and larger than needed.
  for (const size_t room : {1, 7, 1000, 5000}) {
    TKvZCompression sender, receiver;
    const TBytes first = Pack(sender, text), second = Pack(sender, text);
    // Half of the text is noise, so it can shrink this much only by referring back to the first
    // packet.
    EXPECT_LT(second.size(), first.size() / 10);
    EXPECT_EQ(Unpack(receiver, first, room), text);
    EXPECT_EQ(Unpack(receiver, second, room), text);
    EXPECT_EQ(Unpack(receiver, Pack(sender, ""), room), "");
    EXPECT_EQ(Unpack(receiver, Pack(sender, "kept ", false), room), "");
    EXPECT_EQ(Unpack(receiver, Pack(sender, "back"), room), "kept back");
  }
}

TEST(Compression, AFailedPacketBeginsANewStream) {
  TKvZCompression sender, receiver;
  TBytes room(100);
  // The receiver does not get this packet. If the sender kept it as history after its failure, the
  // last packet could refer to text that the receiver lacks.
  Pack(sender, "history");
  EXPECT_EQ(MessageOf([&] { sender.Compress(AsBytes(Noise(500)), room, true); }), kNoRoom);
  EXPECT_EQ(MessageOf([&] { Unpack(receiver, AsBytes("no stream"), 100); }), "Error");
  EXPECT_EQ(Unpack(receiver, Pack(sender, "history"), 100), "history");
}

TEST(Compression, RestoresWholeStreams) {
  for (const std::string& text : {std::string(), std::string(65536, 'x'), Noise(100000)}) {
    const std::string packed = PackStream(text);
    TBytes restored(text.size());
    // Uncompress reads the output of CompressStream too, so streams and blocks share one format.
    EXPECT_TRUE(Uncompress(AsBytes(packed), restored) && AsText(restored) == text);
    for (const size_t atOnce : {size_t{3}, SIZE_MAX}) EXPECT_TRUE(UnpackStream(packed, atOnce) == text);
  }
}

TEST(Compression, RefusesAStreamThatIsCutOrGoesOn) {
  const std::string packed = PackStream("some text");
  for (const std::string& bad : {std::string(), packed.substr(0, packed.size() - 1), packed + "x", "x" + packed})
    for (const size_t atOnce : {1, 1000}) EXPECT_EQ(MessageOf([&] { UnpackStream(bad, atOnce); }), "Error");
  // A packet with a byte after the end of its stream is refused as well.
  TKvZCompression receiver;
  EXPECT_EQ(MessageOf([&] { Unpack(receiver, AsBytes(packed + "x"), 100); }), "Error");
}
