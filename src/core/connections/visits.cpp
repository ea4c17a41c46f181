#include "core/connections/visits.h"

namespace core {
namespace {

constexpr std::size_t smallestCrowd = 4096;
constexpr std::size_t hiddenKept = 8;  // for each client and inbound
constexpr UnixMs hiddenTime = 24 * 60 * 60 * 1000;

}  // namespace

void Visits::Add(const AccessLine& line, UnixMs now) {
  Key key{std::string(line.Email), std::string(line.InboundTag), {line.From, line.IsDatagram}};
  const std::lock_guard lock(mutex_);
  latest_[std::move(key)] = now;
}

std::map<Visits::Source, UnixMs> Visits::Of(const std::string& email, const std::string& inboundTag) const {
  std::map<Source, UnixMs> sources;
  const std::lock_guard lock(mutex_);
  for (auto visit = latest_.lower_bound({email, inboundTag, {}});
       visit != latest_.end() && visit->first.Email == email && visit->first.InboundTag == inboundTag;
       ++visit)
    sources.emplace(visit->first.Source, visit->second);
  return sources;
}

bool Visits::IsCrowded() const {
  const std::lock_guard lock(mutex_);
  return latest_.size() >= std::max(crowd_, smallestCrowd);
}

void Visits::Forget(const std::set<net::Endpoint>& open, UnixMs then,
                    const std::function<bool(const std::string& inboundTag)>& isHidden) {
  const std::lock_guard lock(mutex_);
  std::vector<UnixMs> moments;  // of the hidden sources of one client on one inbound
  for (auto first = latest_.begin(); first != latest_.end();) {
    const auto isSame = [&](const Key& key) {
      return key.Email == first->first.Email && key.InboundTag == first->first.InboundTag;
    };
    const bool areHidden = isHidden(first->first.InboundTag);
    const auto isHiddenAt = [&](const Source& source) {
      return areHidden || source.IsDatagram || source.From.Port == 0;
    };
    moments.clear();
    auto end = first;
    for (; end != latest_.end() && isSame(end->first); ++end)
      if (isHiddenAt(end->first.Source)) moments.push_back(end->second);
    UnixMs oldest = then - hiddenTime;
    if (moments.size() > hiddenKept) {
      const auto last = moments.begin() + hiddenKept - 1;
      std::ranges::nth_element(moments, last, std::greater());
      oldest = std::max(oldest, *last);
    }
    while (first != end) {
      const auto& [key, moment] = *first;
      const bool isGone =
          isHiddenAt(key.Source) ? moment < oldest : moment < then && !open.contains(key.Source.From);
      first = isGone ? latest_.erase(first) : std::next(first);
    }
  }
  crowd_ = 2 * latest_.size();
}

std::size_t Visits::Size() const {
  const std::lock_guard lock(mutex_);
  return latest_.size();
}

}  // namespace core
