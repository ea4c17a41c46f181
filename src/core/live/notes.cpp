#include "core/live/notes.h"

#include <set>
#include <unordered_map>

#include "base/text.h"

namespace core {
namespace {

using Users = std::map<std::string, LiveNote>;  // of one inbound, by email

bool isGone(Presence presence) { return presence == Presence::Removed || presence == Presence::Missing; }

std::string_view usersKey(const InboundConfig& inbound) {
  return inbound.Protocol == "wireguard" ? "peers" : "clients";
}

std::unordered_map<std::string, std::string> flowsByEmail(const InboundConfig* inbound) {
  std::unordered_map<std::string, std::string> flows;
  if (!inbound) return flows;
  const Result<json::value> settings = ParseJson(inbound->Settings.Text, OneBlock());
  if (!settings) return flows;
  for (const json::value& user : Elements(*settings, usersKey(*inbound)))
    flows.emplace(FindText(user, "email"), FindText(user, "flow"));
  return flows;
}

// An added user is listed with only its email. That differs from every real account, so the diff replaces it.
void correctUsers(InboundConfig& inbound, const Users& users) {
  json::object settings = ParseJsonObject(inbound.Settings.Text).value_or(json::object());
  json::array list;
  for (json::value& user : Elements(settings, usersKey(inbound)))
    if (!users.contains(std::string(FindText(user, "email")))) list.push_back(std::move(user));
  for (const auto& [email, note] : users)
    if (note.Is == Presence::Added) list.push_back(json::object{{"email", email}});
  settings[usersKey(inbound)] = std::move(list);
  inbound.Settings = {SortedJson(std::move(settings))};
}

void compareUsers(LiveChanges::Drift& drift, const std::string& tag, const Users& users, const Config& next) {
  const auto flows = flowsByEmail(FindInbound(next, tag));
  Users atOdds;
  for (const auto& [email, note] : users) {
    const auto flow = flows.find(Trim(email));
    const bool isListed = flow != flows.end();
    if (note.Is == Presence::Removed && !isListed) drift.DropsClients = true;
    const bool isOutdated = note.Is == Presence::Added && (!isListed || flow->second != note.Flow);
    if (isOutdated || (isListed && isGone(note.Is))) atOdds.emplace(email, note);
  }
  if (atOdds.empty() || !FindInbound(next, tag)) return;
  for (InboundConfig& inbound : drift.Running.InboundConfigs)
    if (inbound.Tag == tag) correctUsers(inbound, atOdds);
}

void correctInbound(Config& running, const std::string& tag, Presence presence, const Config& next) {
  const bool isListed = FindInbound(next, tag);
  if (isListed && isGone(presence))
    std::erase_if(running.InboundConfigs, [&](const InboundConfig& inbound) { return inbound.Tag == tag; });
  if (!isListed && presence == Presence::Added && !FindInbound(running, tag))
    running.InboundConfigs.push_back({.Tag = tag});
}

std::set<LiveSubject> subjectsOf(const HotDiff& plan) {
  std::set<LiveSubject> subjects;
  for (const std::string& tag : plan.RemovedInboundTags) subjects.insert({tag});
  for (const Handler& inbound : plan.AddedInbounds) subjects.insert({inbound.Tag});
  for (const auto* users : {&plan.RemovedUsers, &plan.AddedUsers})
    for (const UserOp& user : *users) subjects.insert({user.Tag, user.Email});
  return subjects;
}

}  // namespace

LiveChanges::Drift LiveChanges::Compare(const Config& recorded, const Config& next) const {
  Drift drift{.Running = recorded};
  std::map<std::string, Users> usersByTag;
  for (const auto& [subject, note] : notes_) {
    if (!subject.Email) correctInbound(drift.Running, subject.Tag, note.Is, next);
    else usersByTag[subject.Tag].emplace(*subject.Email, note);
  }
  for (const auto& [tag, users] : usersByTag) compareUsers(drift, tag, users, next);
  return drift;
}

bool LiveChanges::NeedsRestart(const HotDiff& plan, const Config& next) const {
  const std::set<LiveSubject> planned = subjectsOf(plan);
  const auto isLeftOver = [&](const auto& entry) {
    const auto& [subject, note] = entry;
    if (note.Is != Presence::Unknown || planned.contains(subject)) return false;
    // Adding or removing an inbound also settles its users.
    return !subject.Email || (FindInbound(next, subject.Tag) && !planned.contains({subject.Tag}));
  };
  return lostTrack_ || std::ranges::any_of(notes_, isLeftOver);
}

bool LiveChanges::AddedInbound(const std::string& tag) const {
  const auto note = notes_.find({tag});
  return note != notes_.end() && note->second.Is == Presence::Added;
}

void LiveNotes::Note(const LiveSubject& subject, LiveNote note) {
  const std::lock_guard lock(mutex_);
  auto& notes = changes_.notes_;
  const auto earlier = notes.find(subject);
  if (note.Is == Presence::Missing && earlier != notes.end() && earlier->second.Is == Presence::Removed)
    return;
  // Adding or removing an inbound also settles those of its users whose state was unknown.
  if (!subject.Email && note.Is != Presence::Unknown)
    for (auto user = notes.lower_bound(subject); user != notes.end() && user->first.Tag == subject.Tag;)
      user = user->second.Is == Presence::Unknown ? notes.erase(user) : std::next(user);
  notes.insert_or_assign(subject, LiveChanges::Numbered{std::move(note), ++changes_.lastNumber_});
}

void LiveNotes::LoseTrack() {
  const std::lock_guard lock(mutex_);
  changes_.lostTrack_ = true;
}

LiveChanges LiveNotes::Read() const {
  const std::lock_guard lock(mutex_);
  return changes_;
}

void LiveNotes::Settle(const LiveChanges& applied) {
  const std::lock_guard lock(mutex_);
  std::erase_if(changes_.notes_, [&](const auto& note) { return note.second.Number <= applied.lastNumber_; });
}

}  // namespace core
