#include "Protocol/MySqlSpool.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <unistd.h>

#include "Base/Process.h"

namespace rynx {
namespace {

constexpr size_t kBlockSize = 1 << 20;

int OpenNamelessFile(const char* folder) {
  if (!folder || !*folder) return -1;
  std::string path = std::string(folder) + "/result-XXXXXX";
  const int file = mkostemp(path.data(), O_CLOEXEC);
  if (file >= 0) unlink(path.c_str());
  return file;
}

// The system ends a process that writes beyond its limit.
bool MayGrowTo(off_t size) {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) == 0 && static_cast<rlim_t>(size) <= limit.rlim_cur;
}

}  // namespace

TSpool::~TSpool() {
  const kelvorn::TUncancellable uncancellable;
  if (file_ >= 0) close(file_);
}

void TSpool::Append(const TPacketBuffer& packet) {
  const size_t size = packet.Size();
  if (blocks_.empty() || blocks_.back().Bytes.Size() + sizeof size + size > kBlockSize) {
    if (!blocks_.empty()) Complete(blocks_.back());
    blocks_.emplace_back();
  }
  char* const to = blocks_.back().Bytes.Extend(sizeof size + size);
  kelvorn::Store<size_t>(to, size);
  std::memcpy(to + sizeof size, packet.Data(), size);
}

bool TSpool::Read(TPacketBuffer& packet) {
  while (!blocks_.empty() && blocks_.front().Bytes.Size() == read_ && blocks_.front().SizeInFile == 0) {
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
  if (!MayGrowTo(fileEnd_ + bytes.Size())) return false;
  if (file_ < 0) file_ = OpenNamelessFile(getenv("TMPDIR"));
  if (file_ < 0) file_ = OpenNamelessFile("/tmp");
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
