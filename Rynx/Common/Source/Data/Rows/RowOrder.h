// In which order rows stand, and which of them are visible.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace rynx {

// Rows are named by numbers from 1; 0 is none. While they are all visible and stand as 1, 2, 3..., the order is only
// a count: it takes no memory, and every question constant time. After that it is a tree, in which every question and
// every change takes logarithmic time.
class TRowOrder {
 public:
  using TRow = uint32_t;

  // These count visible rows, from 1.
  size_t Count() const { return IsPlain() ? plainCount_ : nodes_[root_].Count; }
  TRow At(size_t number) const { return IsPlain() ? static_cast<TRow>(number) : Select(number); }
  // A hidden row has the number of the visible one before it.
  size_t NumberOf(TRow row) const { return IsPlain() ? row : Rank(row); }
  bool IsVisible(TRow row) const { return IsPlain() || nodes_[row].IsVisible; }

  // These see hidden rows too. None stands before the first and behind the last.
  TRow Next(TRow row) const { return Neighbour(row, kRight); }
  TRow Prior(TRow row) const { return Neighbour(row, kLeft); }
  std::vector<TRow> All() const;
  // The first row that passes a test which all behind it pass too.
  template <class TTest>
  TRow FirstWhere(TTest test);

  void Insert(TRow row, TRow before, bool isVisible);
  void Remove(TRow row);
  void SetVisible(TRow row, bool isVisible);
  // The same rows in another order.
  void Arrange(const std::vector<TRow>& rows);

 private:
  enum TSide { kLeft, kRight };
  // Of a treap: the rows stand from left to right, and below those whose number has a higher hash.
  struct TNode {
    TRow Child[2] = {};
    TRow Parent = 0;
    uint32_t Count = 0;  // visible rows here and below
    bool IsVisible = false;
  };

  bool IsPlain() const { return nodes_.empty(); }
  void MakeTree();
  TRow Select(size_t number) const;
  size_t Rank(TRow row) const;
  TRow Neighbour(TRow row, TSide side) const;
  TRow Outermost(TRow row, TSide side) const;
  TSide SideOf(TRow row) const { return nodes_[nodes_[row].Parent].Child[kRight] == row ? kRight : kLeft; }
  void Link(TRow parent, TSide side, TRow child);
  void RotateUp(TRow row);

  TRow plainCount_ = 0;
  std::vector<TNode> nodes_;  // by row; the first stays empty
  TRow root_ = 0;
};

template <class TTest>
TRowOrder::TRow TRowOrder::FirstWhere(TTest test) {
  MakeTree();
  TRow found = 0;
  for (TRow row = root_; row;) {
    const bool passes = test(row);
    if (passes) found = row;
    row = nodes_[row].Child[passes ? kLeft : kRight];
  }
  return found;
}

}  // namespace rynx
