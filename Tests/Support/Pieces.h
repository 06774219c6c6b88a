#pragma once

#include <deque>
#include <string>
#include <vector>

#include "Transport/Vio.h"

// A transport that delivers these pieces, one at a read. An empty piece is a moment in which nothing has come.
class TPieces : public rynx::TZnVio {
 public:
  explicit TPieces(std::deque<std::string> pieces) : pieces_(std::move(pieces)) {}

  void Connect() override {}
  void Close() override {}
  bool Connected() const override { return true; }
  void Abort() override {}
  size_t Write(std::span<const kelvorn::TByteView> parts) override { return Writes.emplace_back(parts[0].size()); }

  std::vector<size_t> Asked;  // how much each read wanted
  std::vector<size_t> Writes;
  bool EndsInFailure = false;

 private:
  size_t ReadNoWait(void* to, size_t count) override {
    if (!WaitForInput(0)) return ReadNoWait(to, count);
    Asked.push_back(count);
    if (pieces_.empty()) {
      if (EndsInFailure) SetLastError("reset", 104);
      return 0;
    }
    count = pieces_[0].copy(static_cast<char*>(to), count);
    if (pieces_[0].erase(0, count).empty()) pieces_.pop_front();
    return count;
  }
  bool WaitForInput(int) override {
    if (pieces_.empty() || !pieces_[0].empty()) return true;
    pieces_.pop_front();
    return false;
  }

  std::deque<std::string> pieces_;
};
