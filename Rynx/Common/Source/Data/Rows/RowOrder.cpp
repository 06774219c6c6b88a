/*
 * Finds the row at a visible number, or the number of a row, from the counts of visible rows that
 * the tree's nodes carry. Insert and Remove change the tree through Link and RotateUp, which keep
 * links, counts and sequence in step. Index 0 stands for no row and its node stays all zero, so
 * the count and children of a missing child can be read without a test.
 */
#include "Data/Rows/RowOrder.h"

#include <utility>

namespace rynx {
namespace {

// 0 for none, so that every row beats it.
uint32_t Priority(uint32_t row) {
  // Each step can be undone, so different rows get different hashes: there are no ties, and no row
  // but 0 gives 0.
  row = (row ^ row >> 16) * 0x85EBCA6B;
  row = (row ^ row >> 13) * 0xC2B2AE35;
  return row ^ row >> 16;
}

}  // namespace

std::vector<TRowOrder::TRow> TRowOrder::All() const {
  std::vector<TRow> rows;
  rows.reserve(Count());
  for (TRow row = Next(0); row; row = Next(row)) rows.push_back(row);
  return rows;
}

void TRowOrder::Insert(TRow row, TRow before, bool isVisible) {
  if (IsPlain() && row == plainCount_ + 1 && !before && isVisible) {
    plainCount_ = row;
    return;
  }
  MakeTree();
  if (row >= nodes_.size()) nodes_.resize(size_t{row} + 1);
  nodes_[row] = {};
  // If `before` has a left child, the row in front of it ends that subtree and has no right child,
  // so there is room. With 0, Prior gives the last row, or 0 in an empty tree, where Link sets the
  // root.
  if (before && !nodes_[before].Child[kLeft])
    Link(before, kLeft, row);
  else
    Link(Prior(before), kRight, row);
  SetVisible(row, isVisible);
  while (nodes_[row].Parent && Priority(row) > Priority(nodes_[row].Parent)) RotateUp(row);
}

void TRowOrder::Remove(TRow row) {
  // Must come first: it corrects the ancestors' counts while the row is still linked, and makes
  // the tree if the order was plain.
  SetVisible(row, false);
  const TNode& node = nodes_[row];
  while (node.Child[kLeft] || node.Child[kRight])
    RotateUp(node.Child[Priority(node.Child[kLeft]) > Priority(node.Child[kRight]) ? kLeft : kRight]);
  Link(node.Parent, SideOf(row), 0);
}

void TRowOrder::SetVisible(TRow row, bool isVisible) {
  if (isVisible == IsVisible(row)) return;
  MakeTree();
  nodes_[row].IsVisible = isVisible;
  for (; row; row = nodes_[row].Parent) nodes_[row].Count += isVisible ? 1 : -1;
}

void TRowOrder::Arrange(const std::vector<TRow>& rows) {
  TRowOrder order;
  // Built apart, as the visibility is read from the old order. Visible rows 1, 2, 3 in that
  // sequence make it plain again.
  for (const TRow row : rows) order.Insert(row, 0, IsVisible(row));
  *this = std::move(order);
}

void TRowOrder::MakeTree() {
  if (!IsPlain()) return;
  nodes_.resize(size_t{plainCount_} + 1);
  // nodes_ is no longer empty, so these calls build the tree instead of counting.
  for (TRow row = 1; row <= plainCount_; ++row) Insert(row, 0, true);
}

// The number must be from 1 to Count(). With 2 visible rows on the left of a visible row, 3 is
// that row, and 5 becomes 2 in the right subtree.
TRowOrder::TRow TRowOrder::Select(size_t number) const {
  for (TRow row = root_;;) {
    const TNode& node = nodes_[row];
    const size_t left = nodes_[node.Child[kLeft]].Count;
    if (number <= left) {
      row = node.Child[kLeft];
    } else {
      number -= left + node.IsVisible;
      if (number == 0) return row;
      row = node.Child[kRight];
    }
  }
}

size_t TRowOrder::Rank(TRow row) const {
  size_t number = nodes_[nodes_[row].Child[kLeft]].Count + nodes_[row].IsVisible;
  // Coming up from the right, the parent and its left subtree stand before the row: with counts of
  // 5 and 2, that adds 3.
  for (; row != root_; row = nodes_[row].Parent)
    if (SideOf(row) == kRight) number += nodes_[nodes_[row].Parent].Count - nodes_[row].Count;
  return number;
}

TRowOrder::TRow TRowOrder::Neighbour(TRow row, TSide side) const {
  if (IsPlain()) return side == kRight ? (row < plainCount_ ? row + 1 : 0) : row ? row - 1 : plainCount_;
  const TSide back = side == kRight ? kLeft : kRight;
  if (!row) return Outermost(root_, back);
  if (const TRow child = nodes_[row].Child[side]) return Outermost(child, back);
  while (row != root_ && SideOf(row) == side) row = nodes_[row].Parent;
  return nodes_[row].Parent;
}

TRowOrder::TRow TRowOrder::Outermost(TRow row, TSide side) const {
  while (nodes_[row].Child[side]) row = nodes_[row].Child[side];
  return row;
}

void TRowOrder::Link(TRow parent, TSide side, TRow child) {
  (parent ? nodes_[parent].Child[side] : root_) = child;
  if (child) nodes_[child].Parent = parent;
}

// The row takes its parent's place; the order stays.
void TRowOrder::RotateUp(TRow row) {
  const TRow parent = nodes_[row].Parent;
  const TSide side = SideOf(row), inner = side == kRight ? kLeft : kRight;
  const TRow handed = nodes_[row].Child[inner];
  const uint32_t total = nodes_[parent].Count;
  // With counts of 6 for the parent, 4 for the row and 1 for the subtree handed over, the parent
  // keeps 3 and the row gets 6.
  nodes_[parent].Count = total - nodes_[row].Count + nodes_[handed].Count;
  nodes_[row].Count = total;
  Link(nodes_[parent].Parent, SideOf(parent), row);
  Link(parent, side, handed);
  Link(row, inner, parent);
}

}  // namespace rynx
