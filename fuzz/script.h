// What a fuzzer's input says to do, step by step.
#pragma once

#include <cstdint>
#include <string_view>

// Beyond the end there are only zeros.
class Script {
 public:
  explicit Script(std::string_view rest) : rest_(rest) {}

  std::string_view Rest() const { return rest_; }
  bool IsOver() const { return rest_.empty(); }
  std::uint8_t Byte() { return IsOver() ? 0 : static_cast<std::uint8_t>(Bytes(1)[0]); }
  std::string_view Bytes(std::size_t count) {
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
  }

 private:
  std::string_view rest_;
};
