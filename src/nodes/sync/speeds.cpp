#include "nodes/sync/speeds.h"

#include "db/expressions.h"

namespace nodes {
namespace {

constexpr UnixMs period = 5000;

std::int64_t speedOf(std::int64_t bytes, UnixMs elapsed) {
  constexpr std::int64_t most = std::numeric_limits<std::int64_t>::max() / period;
  return std::clamp<std::int64_t>(bytes, 0, most) * period / std::max(elapsed, period);
}

}  // namespace

// A counter that rests keeps its sample, so that its next speed covers the whole quiet time.
std::vector<core::Traffic> InboundSpeeds::Update(const std::vector<store::InboundTotals>& totals,
                                                 UnixMs now) {
  std::vector<core::Traffic> speeds;
  std::map<std::string, Sample> samples;
  for (const auto& [tag, up, down] : totals) {
    Sample& next = samples[tag] = {up, down, now};
    const auto known = samples_.find(tag);
    if (known == samples_.end()) continue;
    const auto& [upBefore, downBefore, at] = known->second;
    if (up == upBefore && down == downBefore) next.At = at;
    if (up <= upBefore && down <= downBefore) continue;
    core::Traffic speed{.IsInbound = true,
                        .Tag = tag,
                        .Up = speedOf(up - upBefore, now - at),
                        .Down = speedOf(down - downBefore, now - at)};
    if (speed.Up || speed.Down) speeds.push_back(std::move(speed));
  }
  samples_ = std::move(samples);
  return speeds;
}

}  // namespace nodes
