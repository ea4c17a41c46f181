// A queue whose items keep their numbers: the first that was ever added has 0. It holds no memory while it is
// empty.
#pragma once

#include <cstdint>
#include <vector>

namespace net::netstack {

template <class Item>
class NumberedQueue {
 public:
  // The number of the first item.
  std::uint64_t Begin() const { return begin_; }

  // The number that the next item gets.
  std::uint64_t End() const { return end_; }

  bool IsEmpty() const { return begin_ == end_; }
  std::size_t Size() const { return end_ - begin_; }

  // In bytes, which shrink only when the queue is empty.
  std::size_t Memory() const { return ring_.size() * sizeof(Item); }

  Item& operator[](std::uint64_t number) { return ring_[number & (ring_.size() - 1)]; }
  const Item& operator[](std::uint64_t number) const { return ring_[number & (ring_.size() - 1)]; }

  Item& Push(Item item) {
    if (Size() == ring_.size()) grow();
    return (*this)[end_++] = std::move(item);
  }

  void Pop() {
    (*this)[begin_++] = Item();
    if (IsEmpty()) ring_ = std::vector<Item>();
  }

  void Clear() {
    begin_ = end_;
    ring_ = std::vector<Item>();
  }

 private:
  static constexpr std::size_t smallestRing = 8;

  void grow() {
    std::vector<Item> larger(std::max(smallestRing, 2 * ring_.size()));
    for (std::uint64_t number = begin_; number != end_; ++number)
      larger[number & (larger.size() - 1)] = std::move((*this)[number]);
    ring_ = std::move(larger);
  }

  std::vector<Item> ring_;  // its size is a power of two
  std::uint64_t begin_ = 0;
  std::uint64_t end_ = 0;
};

}  // namespace net::netstack
