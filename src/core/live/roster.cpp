#include "core/live/roster.h"

#include "core/config/placeholder.h"
#include "core/live/diff.h"
#include "model/protocols/credentials.h"

namespace core {
namespace {

bool hasAccounts(const InboundConfig& inbound) {
  return inbound.Protocol == "socks" || inbound.Protocol == "http" || inbound.Protocol == "mixed";
}

}  // namespace

Roster::Roster(const Config& config, TrafficCounters& counters) : counters_(counters) {
  for (const InboundConfig& inbound : config.InboundConfigs) {
    Place& place = places_[inbound.Tag];
    place.Doors = doorsOf(inbound);
    for (User& user : usersOf(inbound)) place.Users[std::move(user.Email)] = user.Credential;
  }
}

Roster::Credential Roster::credentialOf(std::string_view protocol, const json::object& user) {
  const Identity* identity = ToldApartBy(protocol);
  const std::string_view credential = identity ? FindText(user, identity->Key) : "";
  return credential.empty() ? 0 : std::hash<std::string_view>()(credential);
}

std::vector<Roster::User> Roster::usersOf(const InboundConfig& inbound) {
  std::vector<User> users;
  const auto settings = ParseJsonObject(inbound.Settings.Text, OneBlock());
  if (!settings) return users;
  const bool areAccounts = hasAccounts(inbound);
  for (const json::value& user : Elements(*settings, areAccounts ? "accounts" : UsersKey(inbound))) {
    const std::string_view name = FindText(user, areAccounts ? "user" : "email");
    if (name.empty() || name == PlaceholderName) continue;
    users.push_back({std::string(name), areAccounts ? std::hash<std::string_view>()(FindText(user, "pass"))
                                                    : credentialOf(inbound.Protocol, user.get_object())});
  }
  return users;
}

// The panel's own servers close the connections behind their relays.
Roster::Doors Roster::doorsOf(const InboundConfig& inbound) {
  if (inbound.IsRelay) return {};
  return {std::make_shared<const Door>(DoorOf(inbound))};
}

// Changes ---------------------------------------------------------------------------------------------------

void Roster::AddUser(const std::string& protocol, const std::string& tag, const json::object& user) {
  const std::lock_guard lock(mutex_);
  join(places_[tag], {std::string(FindText(user, "email")), credentialOf(protocol, user)});
}

void Roster::RemoveUser(const std::string& tag, const std::string& email) {
  const std::lock_guard lock(mutex_);
  Place& place = places_[tag];
  if (const auto user = place.Users.extract(email)) leave(tag, {email, user.mapped()}, place.Doors);
}

void Roster::RemoveInbound(const std::string& tag) {
  const std::lock_guard lock(mutex_);
  const auto removed = places_.extract(tag);
  if (!removed) return;
  const Place& place = removed.mapped();
  for (const auto& [email, credential] : place.Users) giveUp({email, credential}, place.Doors);
  left_.push_back({tag, "", 0, place.Doors});
  giveUpTag(tag, place.Doors, "");
}

void Roster::PutInbound(const InboundConfig& inbound, const std::string& replaced) {
  const std::vector<User> users = usersOf(inbound);
  const std::lock_guard lock(mutex_);
  const auto earlier = places_.extract(replaced);
  Place& place = places_[inbound.Tag];
  place = {.Doors = doorsOf(inbound)};
  for (const User& user : users) join(place, user);
  if (!earlier) return;

  const Place& old = earlier.mapped();
  if (replaced != inbound.Tag) {
    if (getsBack(inbound.Tag, replaced)) {
      formerTags_.erase(inbound.Tag);
      counters_.Return(Named::Inbound, {inbound.Tag}, TrafficCounters::To::TheSame);
    }
    giveUpTag(replaced, old.Doors, inbound.Tag);
  }
  bool isAnyoneGone = false;
  if (HasReverseClient(inbound)) left_.push_back({inbound.Tag, "", 0, old.Doors});
  for (const auto& [email, credential] : old.Users) {
    const auto stays = place.Users.find(email);
    if (stays != place.Users.end() && stays->second == credential) continue;
    isAnyoneGone = true;
    // Nothing tells the connections of accounts apart.
    if (hasAccounts(inbound)) giveUp({email, credential}, old.Doors);
    else leave(inbound.Tag, {email, credential}, old.Doors);
  }
  if (isAnyoneGone && hasAccounts(inbound)) left_.push_back({inbound.Tag, "", 0, old.Doors});
  std::ranges::copy(old.Doors, std::back_inserter(place.Doors));
}

void Roster::join(Place& place, const User& user) {
  place.Users[user.Email] = user.Credential;
  const auto former = formerUsers_.find(user.Email);
  // With another credential it may be another client, to whom the name must be handed over.
  if (former == formerUsers_.end() || !isSame(former->second, user)) return;
  counters_.Return(Named::Client, {user.Email}, TrafficCounters::To::TheSame);
  addLeavers(returned_, user.Email, place.Doors, user.Credential);
}

void Roster::leave(const std::string& tag, const User& user, const Doors& doors) {
  left_.push_back({tag, user.Email, user.Credential, doors});
  giveUp(user, doors);
}

void Roster::giveUp(const User& user, const Doors& doors) {
  Former& former = formerUsers_[user.Email];
  if (!isSame(former, user)) former.Credentials.push_back(user.Credential);
  former.IsEnded = false;
  for (const auto& door : doors)
    if (std::ranges::find(former.Doors, door) == former.Doors.end()) former.Doors.push_back(door);
  if (!serves(user.Email)) counters_.GiveUp(Named::Client, {user.Email});
}

void Roster::giveUpTag(const std::string& tag, const Doors& doors, const std::string& tagNow) {
  for (auto& [earlier, former] : formerTags_)
    if (former.TagNow == tag) former.TagNow = tagNow;
  Former& given = formerTags_[tag] = {.TagNow = tagNow};
  // What came in under other tags of the inbound isn't counted under this one.
  std::ranges::copy_if(doors, std::back_inserter(given.Doors),
                       [&](const auto& door) { return door->Tag == tag; });
  counters_.GiveUp(Named::Inbound, {tag});
}

// Whether the inbound with the tag `replaced` has had this one before, as when its port is changed back.
bool Roster::getsBack(const std::string& tag, const std::string& replaced) const {
  const auto former = formerTags_.find(tag);
  return !replaced.empty() && former != formerTags_.end() && former->second.TagNow == replaced;
}

bool Roster::isSame(const Former& former, const User& user) {
  return std::ranges::count(former.Credentials, user.Credential) > 0;
}

bool Roster::serves(const std::string& email) const {
  return std::ranges::any_of(places_, [&](const auto& place) { return place.second.Users.contains(email); });
}

bool Roster::Serves(const std::string& email) const {
  const std::lock_guard lock(mutex_);
  return serves(email);
}

// Leavers ---------------------------------------------------------------------------------------------------

std::vector<Leaver> Roster::TakeLeavers(std::chrono::milliseconds settled) {
  const std::lock_guard lock(mutex_);
  const auto latest = std::chrono::steady_clock::now() - settled;
  const auto later = std::ranges::find_if(left_, [&](const Left& left) { return left.Moment > latest; });
  const std::vector<Left> due(left_.begin(), later);
  left_.erase(left_.begin(), later);
  std::vector<Leaver> leavers;
  std::unordered_map<std::string, Successors> successorsByTag;
  for (const Left& left : due) {
    const auto place = places_.find(left.Tag);
    if (left.Credential && place != places_.end()) {
      const auto [successors, isNew] = successorsByTag.try_emplace(left.Tag);
      if (isNew)
        for (const auto& [email, credential] : place->second.Users)
          successors->second.emplace(credential, email);
      if (const auto same = successors->second.find(left.Credential); same != successors->second.end()) {
        if (same->second != left.Email) earlierEmails_[std::string(same->second)].push_back(left.Email);
        continue;
      }
    }
    addLeavers(leavers, left.Email, left.Doors, left.Credential);
    if (const auto earlier = earlierEmails_.find(left.Email); earlier != earlierEmails_.end())
      for (const std::string& email : earlier->second)
        addLeavers(leavers, email, left.Doors, left.Credential);
  }
  return leavers;
}

std::vector<Leaver> Roster::TakeReturned() {
  const std::lock_guard lock(mutex_);
  return std::exchange(returned_, {});
}

void Roster::addLeavers(std::vector<Leaver>& leavers, const std::string& email, const Doors& doors,
                        Credential credential) {
  for (const auto& door : doors) leavers.push_back({.Email = email, .Door = *door, .Credential = credential});
}

void Roster::NoteEnded(const std::vector<Leaver>& leavers) {
  const std::lock_guard lock(mutex_);
  std::unordered_set<std::string_view> tags;
  for (const Leaver& leaver : leavers) {
    if (leaver.Email.empty()) tags.insert(leaver.Door.Tag);
    else if (const auto user = formerUsers_.find(leaver.Email); user != formerUsers_.end())
      user->second.IsEnded = true;
  }
  if (tags.empty()) return;
  for (auto& [tag, former] : formerTags_) former.IsEnded |= tags.contains(tag);
  for (auto& [email, former] : formerUsers_)
    former.IsEnded |=
        std::ranges::all_of(former.Doors, [&](const auto& door) { return tags.contains(door->Tag); });
}

// Names that are used anew ----------------------------------------------------------------------------------

void Roster::Handover::Add(Handover more) {
  std::ranges::move(more.Emails, std::back_inserter(Emails));
  std::ranges::move(more.Tags, std::back_inserter(Tags));
  std::ranges::move(more.Holders, std::back_inserter(Holders));
}

void Roster::addHolder(Handover& handover, const User& user) const {
  const auto former = formerUsers_.find(user.Email);
  if (former == formerUsers_.end() || isSame(former->second, user)) return;
  if (serves(user.Email)) return;  // he has only left one of his inbounds, or got a new password there
  handover.Emails.push_back(user.Email);
  if (!former->second.IsEnded) addLeavers(handover.Holders, user.Email, former->second.Doors);
}

Roster::Handover Roster::BeforeUser(const std::string& protocol, const json::object& user) const {
  const std::lock_guard lock(mutex_);
  Handover handover;
  addHolder(handover, {std::string(FindText(user, "email")), credentialOf(protocol, user)});
  return handover;
}

Roster::Handover Roster::BeforeInbound(const InboundConfig& inbound, const std::string& replaced) const {
  const std::vector<User> users = usersOf(inbound);
  const std::lock_guard lock(mutex_);
  Handover handover;
  for (const User& user : users) addHolder(handover, user);
  const auto former = formerTags_.find(inbound.Tag);
  if (former == formerTags_.end() || inbound.Tag == replaced || getsBack(inbound.Tag, replaced))
    return handover;
  handover.Tags.push_back(inbound.Tag);
  if (!former->second.IsEnded) addLeavers(handover.Holders, "", former->second.Doors);
  return handover;
}

void Roster::HandOver(const Handover& handover) {
  const std::lock_guard lock(mutex_);
  const std::unordered_set<std::string_view> emails(handover.Emails.begin(), handover.Emails.end());
  // From now on it would be the new owners who are cut off.
  std::erase_if(left_, [&](const Left& left) {
    return left.Email.empty() ? std::ranges::count(handover.Tags, left.Tag) > 0 : emails.contains(left.Email);
  });
  for (auto& [email, earlier] : earlierEmails_)
    std::erase_if(earlier, [&](const std::string& name) { return emails.contains(name); });
}

void Roster::Complete(const Handover& handover) {
  const std::lock_guard lock(mutex_);
  for (const std::string& email : handover.Emails) formerUsers_.erase(email);
  for (const std::string& tag : handover.Tags) formerTags_.erase(tag);
  counters_.Return(Named::Client, handover.Emails, TrafficCounters::To::Others);
  counters_.Return(Named::Inbound, handover.Tags, TrafficCounters::To::Others);
}

}  // namespace core
