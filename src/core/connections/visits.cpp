#include "core/connections/visits.h"

namespace core {
namespace {

constexpr std::size_t smallestCrowd = 4096;
constexpr std::size_t hiddenKept = 8;  // for each client and inbound
constexpr UnixMs hiddenTime = 24 * 60 * 60 * 1000;

}  // namespace

// `visitors_` names the latest visitor of each source that has a port, and only while `visits_` has his
// visit. Where it names nobody, whoever has come from that source may still be there.

void Visits::Add(const AccessLine& line, UnixMs now) {
  const Source source{line.From, line.IsDatagram};
  const LockGuard lock(mutex_);
  Visit& visit = visits_[{std::string(line.Name), std::string(line.InboundTag), source}];
  visit.Latest = now;
  ++visit.Flows;
  // Without a port it is everybody's behind an address.
  if (line.From.Port != 0) visitors_[{std::string(line.InboundTag), source}] = line.Name;
}

std::map<Visits::Source, UnixMs> Visits::Of(const std::string& name, const std::string& inboundTag,
                                            Which which) const {
  std::map<Source, UnixMs> sources;
  const LockGuard lock(mutex_);
  for (auto visit = visits_.lower_bound({name, inboundTag, {}});
       visit != visits_.end() && visit->first.Name == name && visit->first.InboundTag == inboundTag;
       ++visit) {
    const Source& source = visit->first.Source;
    const auto latest = visitors_.find({inboundTag, source});
    if (which == Which::All || latest == visitors_.end() || latest->second == name)
      sources.emplace(source, visit->second.Latest);
  }
  return sources;
}

std::set<net::Endpoint> Visits::SourcesOf(const std::string& name) const {
  std::set<net::Endpoint> sources;
  const LockGuard lock(mutex_);
  for (auto visit = visits_.lower_bound({name, "", {}}); visit != visits_.end() && visit->first.Name == name;
       ++visit) {
    const auto latest = visitors_.find({visit->first.InboundTag, visit->first.Source});
    if (latest != visitors_.end() && latest->second == name) sources.insert(visit->first.Source.From);
  }
  return sources;
}

std::set<net::Endpoint> Visits::Sources() const {
  std::set<net::Endpoint> sources;
  const LockGuard lock(mutex_);
  for (const auto& [key, visit] : visits_)
    if (!key.Source.IsDatagram) sources.insert(key.Source.From);
  return sources;
}

FlowCounts Visits::Flows() const {
  FlowCounts flows;
  const LockGuard lock(mutex_);
  for (const auto& [key, visit] : visits_) flows[key.Name] += visit.Flows;
  return flows;
}

void Visits::CountAnew(const std::string& name) {
  const LockGuard lock(mutex_);
  for (auto visit = visits_.lower_bound({name, "", {}}); visit != visits_.end() && visit->first.Name == name;
       ++visit)
    visit->second.Flows = 0;
}

bool Visits::IsCrowded() const {
  const LockGuard lock(mutex_);
  return visits_.size() >= std::max(crowd_, smallestCrowd);
}

void Visits::Forget(const std::set<net::Endpoint>& open, UnixMs then,
                    const std::function<bool(const std::string& inboundTag)>& isHidden) {
  const LockGuard lock(mutex_);
  std::vector<UnixMs> moments;  // of the hidden sources of one client on one inbound
  for (auto first = visits_.begin(); first != visits_.end();) {
    const auto isSame = [&](const Key& key) {
      return key.Name == first->first.Name && key.InboundTag == first->first.InboundTag;
    };
    const bool areHidden = isHidden(first->first.InboundTag);
    const auto isHiddenAt = [&](const Source& source) {
      return areHidden || source.IsDatagram || source.From.Port == 0;
    };
    moments.clear();
    auto end = first;
    for (; end != visits_.end() && isSame(end->first); ++end)
      if (isHiddenAt(end->first.Source)) moments.push_back(end->second.Latest);
    UnixMs oldest = then - hiddenTime;
    if (moments.size() > hiddenKept) {
      const auto last = moments.begin() + hiddenKept - 1;
      std::ranges::nth_element(moments, last, std::greater());
      oldest = std::max(oldest, *last);
    }
    while (first != end) {
      const Key& key = first->first;
      const UnixMs moment = first->second.Latest;
      const bool isGone =
          isHiddenAt(key.Source) ? moment < oldest : moment < then && !open.contains(key.Source.From);
      if (const auto latest = visitors_.find({key.InboundTag, key.Source});
          isGone && latest != visitors_.end() && latest->second == key.Name)
        visitors_.erase(latest);
      first = isGone ? visits_.erase(first) : std::next(first);
    }
  }
  crowd_ = 2 * visits_.size();
}

std::size_t Visits::Size() const {
  const LockGuard lock(mutex_);
  return visits_.size();
}

}  // namespace core
