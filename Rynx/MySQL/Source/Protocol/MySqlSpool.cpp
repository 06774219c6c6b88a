#include "Protocol/MySqlSpool.h"

#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <filesystem>

namespace rynx {
namespace {

constexpr size_t kBlockSize = 1 << 20;

int OpenNamelessFile() {
  std::error_code error;
  std::string path = std::filesystem::temp_directory_path(error) / "result-XXXXXX";
  const int file = mkostemp(path.data(), O_CLOEXEC);
  if (file >= 0) unlink(path.c_str());
  return file;
}

}  // namespace

TSpool::~TSpool() {
  if (file_ >= 0) close(file_);
}

void TSpool::Append(const TPacketBuffer& packet) {
  const size_t size = packet.Size();
  if (blocks_.empty() || blocks_.back().Bytes.Size() + sizeof size + size > kBlockSize) {
    if (!blocks_.empty()) Complete(blocks_.back());
    blocks_.emplace_back();
  }
  TPacketBuffer& bytes = blocks_.back().Bytes;
  kelvorn::Store<size_t>(bytes.Extend(sizeof size), size);
  std::memcpy(bytes.Extend(size), packet.Data(), size);
}

bool TSpool::Read(TPacketBuffer& packet) {
  if (!blocks_.empty() && blocks_.front().Bytes.Size() == read_ && blocks_.front().SizeInFile == 0) {
    blocks_.pop_front();
    read_ = 0;
  }
  if (blocks_.empty()) return false;
  TBlock& block = blocks_.front();
  if (block.SizeInFile > 0) ReadFromFile(block);

  const auto size = kelvorn::Load<size_t>(block.Bytes.Data() + read_);
  packet.Clear();
  std::memcpy(packet.Extend(size), block.Bytes.Data() + read_ + sizeof size, size);
  read_ += sizeof size + size;
  return true;
}

void TSpool::Complete(TBlock& block) {
  const size_t size = block.Bytes.Size();
  // A full disk is no reason to fail while there is memory.
  if (inMemory_ + size > memoryLimit_ && WriteToFile(block.Bytes)) {
    block.Bytes = {};
    block.SizeInFile = size;
  } else {
    inMemory_ += size;
  }
}

bool TSpool::WriteToFile(const TPacketBuffer& bytes) {
  if (file_ < 0) file_ = OpenNamelessFile();
  for (size_t written = 0; written < bytes.Size();) {
    const ssize_t count = pwrite(file_, bytes.Data() + written, bytes.Size() - written, fileEnd_ + written);
    if (count <= 0) return false;
    written += count;
  }
  fileEnd_ += bytes.Size();
  return true;
}

void TSpool::ReadFromFile(TBlock& block) {
  char* to = block.Bytes.Extend(block.SizeInFile);
  for (; block.SizeInFile > 0;) {
    const ssize_t count = pread(file_, to, block.SizeInFile, fileRead_);
    if (count <= 0) throw EMySqlException(0, "The rest of the result cannot be read from its temporary file");
    to += count;
    fileRead_ += count;
    block.SizeInFile -= count;
  }
}

}  // namespace rynx
