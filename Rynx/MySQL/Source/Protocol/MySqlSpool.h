// Packets kept for a reader that comes later: in memory, and past a limit in a temporary file without a name.
#pragma once

#include <deque>

#include "Protocol/MySqlPacket.h"

namespace rynx {

// First in, first out.
class TSpool {
 public:
  explicit TSpool(size_t memoryLimit = 64 << 20) : memoryLimit_(memoryLimit) {}
  TSpool(const TSpool&) = delete;
  TSpool& operator=(const TSpool&) = delete;
  ~TSpool();

  void Append(const TPacketBuffer& packet);
  // False when there are no more for now. Once it has thrown EMySqlException, the rest is lost.
  bool Read(TPacketBuffer& packet);

 private:
  // A run of packets, each behind its length.
  struct TBlock {
    TPacketBuffer Bytes;
    size_t SizeInFile = 0;
  };

  void Complete(TBlock& block);
  bool WriteToFile(const TPacketBuffer& bytes);
  void ReadFromFile(TBlock& block);

  std::deque<TBlock> blocks_;
  size_t read_ = 0;  // bytes of the first block
  size_t inMemory_ = 0;
  size_t memoryLimit_;
  int file_ = -1;
  off_t fileEnd_ = 0;
  off_t fileRead_ = 0;
};

}  // namespace rynx
