#include "core/live/floods.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr double runsShort = 0.9;
constexpr auto untilNextLook = 5s;

// The core gives memory back late.
constexpr auto untilFreed = 2min;

}  // namespace

void Floods::Check(const std::function<CoreLoad()>& load, const Tell& tell) {
  const Moment now = clock_();
  const auto connections = connections_();
  if (!connections || now < mayLookFrom_.load()) return;
  mayLookFrom_ = now + untilNextLook;
  const CoreLoad found = load();
  if (found.Descriptors < runsShort && found.Memory < runsShort) return;
  const Opener greediest = connections->TakeGreediest();
  if (greediest.Name.empty()) return;
  if (found.Descriptors < runsShort) mayLookFrom_ = now + untilFreed;
  connections->End(served_->ConnectionsOf(greediest.Name));
  tell(greediest.Name,
       fmt::format("he had opened {} connections, which used up the core; they were ended", greediest.Flows));
}

}  // namespace core
