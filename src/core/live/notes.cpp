#include "core/live/notes.h"

#include <set>
#include <unordered_map>
#include <unordered_set>

#include "base/text/text.h"
#include "core/api/accounts.h"
#include "core/config/users.h"

// The core always is as its recorded configuration says, except for the subjects of notes. A confirmed note
// says how its subject is. An unconfirmed one only says that the record may be wrong there, so a plan makes
// sure of it again. Notes leave when a configuration is recorded that was read after them.

namespace core {
namespace {

using Notes = std::map<std::string, const LiveNote*, std::less<>>;  // of one inbound's users, by email

bool isGone(Presence presence) { return presence == Presence::Removed || presence == Presence::Missing; }

// The users in an inbound's configuration.
class UserList {
 public:
  // A null inbound has none.
  explicit UserList(const InboundConfig* inbound) {
    if (!inbound) return;
    protocol_ = inbound->Protocol;
    key_ = UsersKey(*inbound);
    settings_ = ParseJsonObject(inbound->Settings.Text).value_or(json::object());
    for (const json::value& user : All()) byEmail_.emplace(FindText(user, "email"), &user);
  }
  UserList(const UserList&) = delete;

  std::span<const json::value> All() const { return Elements(settings_, key_); }
  bool HasList() const { return settings_.contains(key_); }

  // Returns null if there is no such user.
  const json::value* Find(std::string_view email) const {
    const auto found = byEmail_.find(email);
    return found == byEmail_.end() ? nullptr : found->second;
  }

  std::string AccountOf(const json::value& user) const {
    json::object account = user.is_object() ? user.get_object() : json::object();
    account["cipher"] = FindText(settings_, "method");
    return LiveAccount(protocol_, account);
  }

  // Returns the inbound's settings with other users, or without a list for nullopt.
  RawJson With(std::optional<json::array> users) const {
    json::object settings;
    for (const auto& [key, value] : settings_)
      if (key != key_) settings[key] = value;
    if (users) settings[key_] = *std::move(users);
    return {SortedJson(std::move(settings))};
  }

 private:
  std::string protocol_;
  std::string_view key_;
  json::object settings_;
  std::unordered_map<std::string_view, const json::value*> byEmail_;
};

// The users that run in an inbound, sorted by whether the next configuration has them the same way.
struct RunningUsers {
  std::unordered_set<std::string_view> Same;  // emails
  json::array Others;
};

// Returns whether the note tells more about its user than the inbound's configuration does.
bool applyNote(RunningUsers& users, const std::string& email, const LiveNote& note, const UserList& wanted) {
  const json::value* listed = wanted.Find(Trim(email));
  if (isGone(note.Is)) return listed || note.IsConfirmed;
  // A failed call may have let in somebody who is gone again.
  const bool mayHaveToGo = note.Is == Presence::Unknown && !listed;
  if (note.Is != Presence::Added && !mayHaveToGo) return false;
  if (!listed || wanted.AccountOf(*listed) != note.Account) {
    users.Others.push_back(json::object{{"email", email}});  // differs from every real account
    return true;
  }
  return note.IsConfirmed && wanted.Find(email) && users.Same.insert(email).second;
}

// An inbound that was added live lists its users with all their stored fields, so only their accounts can be
// compared.
enum class Origin { Recorded, AddedLive };

void correctUsers(InboundConfig& inbound, Origin origin, const Notes& notes, const UserList& wanted) {
  RunningUsers users;
  std::unordered_set<std::string_view> noted;
  for (const auto& [email, note] : notes)
    if (applyNote(users, email, *note, wanted)) noted.insert(email);
  if (noted.empty() && origin == Origin::Recorded) return;

  const UserList had(&inbound);
  for (const json::value& user : had.All()) {
    const std::string_view email = FindText(user, "email");
    if (noted.contains(email)) continue;
    const json::value* listed = wanted.Find(email);
    const bool isSame = listed && (user == *listed || (origin == Origin::AddedLive &&
                                                       had.AccountOf(user) == wanted.AccountOf(*listed)));
    if (!isSame || !users.Same.insert(email).second) users.Others.push_back(user);
  }
  json::array list;
  for (const json::value& user : wanted.All())
    if (users.Same.erase(FindText(user, "email"))) list.push_back(user);
  list.insert(list.end(), users.Others.begin(), users.Others.end());
  inbound.Settings =
      had.With(list.empty() && !wanted.HasList() ? std::nullopt : std::optional(std::move(list)));
}

// Returns whether `running` now has the inbound as it was added live.
bool correctInbound(Config& running, const std::string& tag, const LiveNote& note, const Config& next) {
  std::vector<InboundConfig>& inbounds = running.InboundConfigs;
  const auto recorded = std::ranges::find(inbounds, tag, &InboundConfig::Tag);
  const bool isRecorded = recorded != inbounds.end();
  const bool isListed = FindInbound(next, tag);
  if (isGone(note.Is) && isRecorded && (isListed || note.IsConfirmed)) inbounds.erase(recorded);
  if (note.Is != Presence::Added) return false;
  if (note.IsConfirmed) (isRecorded ? *recorded : inbounds.emplace_back()) = *note.Inbound;
  else if (!isListed && !isRecorded) inbounds.push_back({.Tag = tag});
  return note.IsConfirmed;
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

std::string LiveAccount(const std::string& protocol, const json::object& user) {
  const Result<std::optional<Built>> account = BuildUserAccount(protocol, user);
  if (!account) return SortedJson(user);
  return *account ? (*account)->Type + (*account)->Bytes : "";
}

Config LiveChanges::Apply(const Config& recorded, const Config& next) const {
  Config running = recorded;
  std::map<std::string, std::pair<Origin, Notes>> changed;  // by tag
  for (const auto& [subject, note] : notes_) {
    if (subject.Email) changed[subject.Tag].second.emplace(*subject.Email, &note);
    else if (correctInbound(running, subject.Tag, note, next)) changed[subject.Tag].first = Origin::AddedLive;
  }
  for (const auto& [tag, changes] : changed) {
    const InboundConfig* inbound = FindInbound(next, tag);
    if (!inbound) continue;
    const UserList wanted(inbound);
    for (InboundConfig& served : running.InboundConfigs)
      if (served.Tag == tag) correctUsers(served, changes.first, changes.second, wanted);
  }
  return running;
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
  const auto changes = changes_.Lock();
  auto& notes = changes->notes_;
  const auto earlier = notes.find(subject);
  if (note.Is == Presence::Missing && earlier != notes.end() && earlier->second.Is == Presence::Removed)
    return;
  // An inbound that was added lists its users, and a removed one has none.
  if (!subject.Email && note.Is != Presence::Unknown)
    std::erase_if(notes, [&](const auto& other) { return other.first.Tag == subject.Tag; });
  notes.insert_or_assign(subject, LiveChanges::Numbered{std::move(note), ++changes->lastNumber_});
}

void LiveNotes::Doubt(const LiveChanges& known) {
  const auto changes = changes_.Lock();
  for (auto& [subject, note] : changes->notes_)
    if (subject.Email || note.Number <= known.lastNumber_) note.IsConfirmed = false;
}

void LiveNotes::LoseTrack() {
  const auto changes = changes_.Lock();
  changes->lostTrack_ = true;
}

bool LiveNotes::HasChanged(const std::string& inboundTag, const LiveChanges& known) const {
  const auto changes = changes_.Lock();
  const auto note = changes->notes_.find({inboundTag});
  return note != changes->notes_.end() && note->second.Number > known.lastNumber_ &&
         note->second.Is != Presence::Unknown;
}

bool LiveNotes::HasInbound(const Config& recorded, const std::string& tag) const {
  const auto changes = changes_.Lock();
  const auto note = changes->notes_.find({tag});
  if (note == changes->notes_.end()) return FindInbound(recorded, tag);
  return note->second.Is == Presence::Added && note->second.IsConfirmed;
}

std::vector<std::string> LiveNotes::AccountsOf(const Config& recorded, const std::string& tag,
                                               std::span<const std::string> emails) const {
  const auto changes = changes_.Lock();
  const auto& notes = changes->notes_;
  std::optional<UserList> users;
  const auto accountOf = [&](const std::string& email) -> std::string {
    if (const auto note = notes.find({tag, email}); note != notes.end()) return note->second.Account;
    const auto inbound = notes.find({tag});
    if (!users)
      users.emplace(inbound == notes.end() ? FindInbound(recorded, tag) : inbound->second.Inbound.get());
    const json::value* found = users->Find(email);
    return found ? users->AccountOf(*found) : "";
  };
  std::vector<std::string> accounts;
  for (const std::string& email : emails) accounts.push_back(email.empty() ? "" : accountOf(email));
  return accounts;
}

void LiveNotes::Settle(const LiveChanges& applied) {
  const auto changes = changes_.Lock();
  std::erase_if(changes->notes_, [&](const auto& note) { return note.second.Number <= applied.lastNumber_; });
}

}  // namespace core
