// Finished bodies on their way out, for as long as their readers take. Equal ones take the memory of one, so
// that a crowd of slow readers costs little. Thread-safe.
#pragma once

#include <memory>
#include <string>

namespace web {

class Outbox {
 public:
  // The outbox is full once it holds `most` bytes. It still takes what was finished meanwhile.
  explicit Outbox(std::size_t most);

  // Counts until its last copy is destroyed, which may be after the end of the outbox.
  using Body = std::shared_ptr<const std::string>;
  Body Add(std::string body) const;

  bool IsFull() const;

 private:
  struct State;
  const std::shared_ptr<State> state_;
};

}  // namespace web
