// Waits for what other threads and processes do in their own time, and never without end.
//
//   ASSERT_TRUE(test::Until([&] { return std::filesystem::exists(file); })) << "nothing was stored";
#pragma once

#include <functional>

#include "base/threads/context.h"

namespace test {

// Returns false if the condition still doesn't hold after 30 seconds.
[[nodiscard]] inline bool Until(const std::function<bool()>& condition) {
  const Context patience = Context().WithTimeout(std::chrono::seconds(30));
  while (!condition())
    if (!patience.Sleep(std::chrono::milliseconds(1))) return false;
  return true;
}

}  // namespace test
