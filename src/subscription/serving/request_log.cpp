#include "subscription/serving/request_log.h"

#include <atomic>
#include <chrono>

namespace subscription {

// Each message uses up a second, and a hundred of them may be used in advance. Like the log itself, the count
// belongs to the process.
bool MayLogRequest() {
  using namespace std::chrono;
  constexpr std::int64_t inAdvance = 100;
  static std::atomic<std::int64_t> usedUntil = 0;
  const std::int64_t now = duration_cast<seconds>(steady_clock::now().time_since_epoch()).count();
  std::int64_t used = usedUntil;
  do {
    if (used >= now + inAdvance) return false;
  } while (!usedUntil.compare_exchange_weak(used, std::max(used, now) + 1));
  return true;
}

}  // namespace subscription
