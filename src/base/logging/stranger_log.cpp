#include "base/logging/stranger_log.h"

namespace logger {

// Each message uses up an interval, and a hundred of them may be used in advance.
bool Ration::Take() {
  using namespace std::chrono;
  constexpr std::int64_t inAdvance = 100;
  const std::int64_t now = duration_cast<seconds>(steady_clock::now().time_since_epoch()).count();
  std::int64_t used = usedUntil_;
  do {
    if (used >= now + inAdvance * interval_.count()) return false;
  } while (!usedUntil_.compare_exchange_weak(used, std::max(used, now) + interval_.count()));
  return true;
}

void WriteAboutStranger(std::string_view message) {
  static Ration ration(std::chrono::minutes(1));
  static std::atomic<std::size_t> leftOut = 0;
  if (!ration.Take()) {
    ++leftOut;
    return;
  }
  const std::size_t others = leftOut.exchange(0);
  if (others == 0) return Write(Level::Warning, message);
  Write(Level::Warning, fmt::format("{} ({} such messages were left out before)", message, others));
}

}  // namespace logger
