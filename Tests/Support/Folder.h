#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <span>

// A new folder that no other test knows, and that goes with this object. Its path is short enough for a socket's.
class TFolder {
 public:
  TFolder() : path_(testing::TempDir() + "XXXXXX") { EXPECT_NE(mkdtemp(path_.data()), nullptr); }
  TFolder(const TFolder&) = delete;
  ~TFolder() { std::filesystem::remove_all(path_); }

  const std::string& Path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }

  // These answer the path.
  std::string Write(const std::string& name, std::string_view text) const {
    std::ofstream(*this / name, std::ios::binary) << text;
    return *this / name;
  }
  std::string Write(const std::string& name, std::span<const uint8_t> bytes) const {
    return Write(name, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
  }

 private:
  std::string path_;
};
