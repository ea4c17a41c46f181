#include "core/config/inbound_tags.h"

#include "base/json/json_members.h"
#include "base/maps.h"
#include "base/text/text.h"
#include "core/config/canonical.h"
#include "core/config/users.h"

namespace core {
namespace {

using NextTag = std::function<std::string(const std::string& tag)>;

RawJson renameInLoopbacks(const RawJson& outbounds, const NextTag& next) {
  json::value list = ParseJson(outbounds.Text).value_or(nullptr);
  if (!list.is_array()) return outbounds;
  bool isChanged = false;
  for (json::value& outbound : list.get_array()) {
    json::object* settings = FindObject(outbound, "settings");
    if (!settings || !EqualIgnoringCase(FindText(outbound, "protocol"), "loopback")) continue;
    json::value* const tag = UnifyKey(*settings, "inboundTag");
    const std::string before(TextOf(tag));
    const std::string after = before.empty() ? "" : next(before);
    if (after == before) continue;
    *tag = after;
    isChanged = true;
  }
  return isChanged ? RawJson{CompactJson(list)} : outbounds;
}

// Renames inbounds where rules and loopback outbounds name them.
void renameReferences(Config& config, const NextTag& next) {
  config.RouterConfig = RenameInRules(config.RouterConfig, "inboundTag",
                                      [&](const std::string& tag) { return std::vector{next(tag)}; });
  config.OutboundConfigs = renameInLoopbacks(config.OutboundConfigs, next);
}

}  // namespace

// A tag in the core has an owner from its first inbound on, for good. `aliases_` tells what the inbounds are
// called today. `ruled_` is whom the rules meant when Enter returned them last; FitRules compares that with
// whom they would mean now.

void InboundTags::Enter(Config& config) {
  const LockGuard lock(mutex_);
  for (InboundConfig& inbound : config.InboundConfigs) inbound.Tag = join(inbound);
  if (config.RouterConfig.Text.empty()) return;
  ruled_.clear();
  renameReferences(config,
                   [this](const std::string& tag) REQUIRES(mutex_) { return ruled_[tag] = tagFor(tag); });
}

void InboundTags::Leave(Config& config) const {
  const LockGuard lock(mutex_);
  std::unordered_map<std::string_view, std::string_view> named;
  for (const auto& [tag, inCore] : ruled_) named.emplace(inCore, tag);
  const auto today = [&](const std::string& inCore) REQUIRES(mutex_) {
    const std::string tag = aliases_.TodayOf(inCore);
    return tag.empty() ? inCore : tag;
  };
  for (InboundConfig& inbound : config.InboundConfigs) inbound.Tag = today(inbound.Tag);
  renameReferences(config, [&](const std::string& inCore) REQUIRES(mutex_) {
    const auto tag = named.find(inCore);
    return tag == named.end() ? today(inCore) : std::string(tag->second);
  });
}

std::string InboundTags::join(const InboundConfig& inbound) {
  std::string& inCore = tags_[keyOf(inbound)];
  if (inCore.empty()) {
    inCore = freeTag(inbound.Tag, InOneWord(inbound.Tag));
    owners_.emplace(inCore, inbound.InboundID);
  } else {
    follow(aliases_.TodayOf(inCore), inbound.Tag);
  }
  aliases_.Note(inCore, inbound.Tag);
  return inCore;
}

InboundTags::Key InboundTags::keyOf(const InboundConfig& inbound) {
  return {inbound.InboundID, inbound.InboundID == NoInbound ? inbound.Tag : ""};
}

// The stored rules follow an inbound's tag in the write that changes it. A rule that has waited for the new
// tag has yet to come into the core.
void InboundTags::follow(const std::string& from, const std::string& to) {
  if (from == to || !ruled_.contains(from) || ruled_.contains(to)) return;
  auto rule = ruled_.extract(from);
  rule.key() = to;
  ruled_.insert(std::move(rule));
}

// Returns what rules on this tag must name in the core. If no inbound is called "in-443" now, that is the
// tag that the next one will get there, such as "in-443~2". A tag with spaces stays as it is: rules also name
// what is no inbound, such as the core's DNS.
std::string InboundTags::tagFor(const std::string& tag) const {
  const std::string inCore = aliases_.NameOf(tag);
  return owners_.contains(inCore) && aliases_.TodayOf(inCore) == tag ? inCore : freeTag(tag, tag);
}

std::string InboundTags::freeTag(const std::string& tag, const std::string& wanted) const {
  const auto isTaken = [&](const std::string& inCore) REQUIRES(mutex_) {
    return owners_.contains(inCore) || std::ranges::any_of(ruled_, [&](const auto& rule) {
             return rule.first != tag && rule.second == inCore;
           });
  };
  std::string inCore = wanted;
  for (int number = 2; isTaken(inCore); ++number) inCore = fmt::format("{}~{}", wanted, number);
  return inCore;
}

bool InboundTags::FitRules() const {
  const LockGuard lock(mutex_);
  return std::ranges::all_of(
      ruled_, [this](const auto& rule) REQUIRES(mutex_) { return tagFor(rule.first) == rule.second; });
}

bool InboundTags::AreRuled(const std::string& inCore) const {
  const LockGuard lock(mutex_);
  return std::ranges::any_of(ruled_, [&](const auto& rule) { return rule.second == inCore; });
}

std::string InboundTags::Of(std::int64_t inboundId) const {
  const LockGuard lock(mutex_);
  const auto tag = tags_.find({inboundId, ""});
  return tag == tags_.end() ? "" : tag->second;
}

std::string InboundTags::Of(const std::string& tag) const {
  const LockGuard lock(mutex_);
  return aliases_.NameOf(tag);
}

std::string InboundTags::TodayOf(const std::string& inCore) const {
  const LockGuard lock(mutex_);
  return aliases_.TodayOf(inCore);
}

Aliases::Map InboundTags::Today() const {
  const LockGuard lock(mutex_);
  return aliases_.ByName();
}

std::optional<std::int64_t> InboundTags::OwnerOf(const std::string& inCore) const {
  const LockGuard lock(mutex_);
  return ValueIn(owners_, inCore);
}

std::uint64_t InboundTags::Edition() const {
  const LockGuard lock(mutex_);
  return owners_.size();
}

}  // namespace core
