// Log messages that strangers can cause at will, and that would otherwise push out all others.
#pragma once

#include <atomic>
#include <chrono>

#include "base/logging/logger.h"

namespace logger {

// Lets a hundred messages pass, and then one in each interval. Thread-safe.
class Ration {
 public:
  explicit constexpr Ration(std::chrono::seconds interval) : interval_(interval) {}

  // Returns whether another message may be written.
  bool Take();

 private:
  const std::chrono::seconds interval_;
  std::atomic<std::int64_t> usedUntil_ = 0;
};

void WriteAboutStranger(std::string_view message);

// Like Warning, for a failed login and the like. After the first hundred messages it writes one a minute, and
// tells with it how many were left out.
template <class... Args>
void WarnAboutStranger(fmt::format_string<Args...> format, Args&&... args) {
  WriteAboutStranger(fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace logger
