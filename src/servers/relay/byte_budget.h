// Bounds the bytes that wait somewhere, for example those of a client and those of its whole server.
#pragma once

#include <cstddef>

namespace servers {

// It belongs to one thread.
class ByteBudget {
 public:
  // What is taken from it is taken from `whole` too, which must outlive it.
  explicit ByteBudget(std::size_t limit, ByteBudget* whole = nullptr) : left_(limit), whole_(whole) {}
  ByteBudget(const ByteBudget&) = delete;

  // Returns false, and takes nothing, if there is not enough left.
  bool Take(std::size_t bytes) {
    if (bytes > left_ || (whole_ && !whole_->Take(bytes))) return false;
    left_ -= bytes;
    return true;
  }

  void Return(std::size_t bytes) {
    left_ += bytes;
    if (whole_) whole_->Return(bytes);
  }

 private:
  std::size_t left_;
  ByteBudget* const whole_;
};

}  // namespace servers
