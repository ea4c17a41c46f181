#include "core/live/roster.h"

#include "core/config/placeholder.h"
#include "core/config/users.h"
#include "model/protocols/credentials.h"

// A client is served on an inbound as long as `places_` has him there. When he leaves, he is in `left_` until
// TakeLeavers has told of him. His credential stays in `formerNames_` as long as the core runs: whoever comes
// with it later is in `returned_` until TakeReturned has told of him, as he may have a connection open. A
// place keeps the doors of the inbounds that it has replaced, through which such connections may have come.
//
// Whoever was cut off is in `gone_` until he is back on that inbound, since he may have opened a connection
// that he uses much later.

namespace core {

Roster::Roster(const Config& config) {
  for (const InboundConfig& inbound : config.InboundConfigs)
    places_[inbound.Tag] = {doorsOf(inbound), usersOf(inbound)};
}

Roster::Credential Roster::credentialOf(std::string_view protocol, const json::object& user) {
  const Identity* identity = ToldApartBy(protocol);
  const std::string_view credential = identity ? FindText(user, identity->Key) : "";
  return credential.empty() ? 0 : std::hash<std::string_view>()(credential);
}

Roster::Users Roster::usersOf(const InboundConfig& inbound) {
  Users users;
  const auto settings = ParseJsonObject(inbound.Settings.Text, OneBlock());
  if (!settings) return users;
  const std::hash<std::string> hash;
  const bool areAccounts = HasAccounts(inbound);
  for (const json::value& user : Elements(*settings, areAccounts ? "accounts" : UsersKey(inbound))) {
    std::string name(FindText(user, areAccounts ? "user" : "email"));
    if (name.empty() || name == PlaceholderName) continue;
    // No client has the credential of an account.
    const Credential credential = areAccounts ? hash(name + '\n' + std::string(FindText(user, "pass")))
                                              : credentialOf(inbound.Protocol, user.get_object());
    users[std::move(name)] = credential;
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
  const LockGuard lock(mutex_);
  join(tag, std::string(FindText(user, "email")), credentialOf(protocol, user));
}

void Roster::RemoveUser(const std::string& tag, const std::string& name) {
  const LockGuard lock(mutex_);
  Place& place = places_[tag];
  if (const auto user = place.Users.extract(name)) leave(tag, name, user.mapped(), place.Doors);
}

void Roster::RemoveInbound(const std::string& tag) {
  const LockGuard lock(mutex_);
  const auto removed = places_.extract(tag);
  if (!removed) return;
  for (const auto& [name, credential] : removed.mapped().Users) formerNames_[credential] = name;
  left_.push_back({tag, "", 0, removed.mapped().Doors});
}

void Roster::PutInbound(const InboundConfig& inbound) {
  Users users = usersOf(inbound);
  const LockGuard lock(mutex_);
  const auto earlier = places_.extract(inbound.Tag);
  Place& place = places_[inbound.Tag];
  place = {.Doors = doorsOf(inbound)};
  for (const auto& [name, credential] : users) join(inbound.Tag, name, credential);
  if (!earlier) return;
  const auto& [doors, had] = earlier.mapped();
  bool mustAllLeave = HasReverseClient(inbound);
  for (const auto& [name, credential] : had) {
    if (place.Serves(name, credential)) continue;
    if (HasAccounts(inbound)) mustAllLeave = true;
    else leave(inbound.Tag, name, credential, doors);
  }
  // Nothing tells the connections of accounts apart.
  if (mustAllLeave) left_.push_back({inbound.Tag, "", 0, doors});
  std::ranges::copy(doors, std::back_inserter(place.Doors));
}

void Roster::join(const std::string& tag, const std::string& name, Credential credential) {
  Place& place = places_[tag];
  place.Users[name] = credential;
  gone_.erase({tag, name});
  if (formerNames_.contains(credential)) add(returned_, name, credential, place.Doors);
}

void Roster::leave(const std::string& tag, const std::string& name, Credential credential,
                   const Doors& doors) {
  left_.push_back({tag, name, credential, doors});
  formerNames_[credential] = name;
}

bool Roster::Place::Serves(const std::string& name, Credential credential) const {
  const auto user = Users.find(name);
  return user != Users.end() && user->second == credential;
}

Roster::Difference Roster::Compare(const std::string& protocol, const std::string& tag,
                                   const std::vector<json::object>& users) const {
  Difference difference;
  const LockGuard lock(mutex_);
  const auto place = places_.find(tag);
  if (place == places_.end()) return difference;
  std::unordered_map<Credential, std::string_view> surplus;  // names
  for (const auto& [name, credential] : place->second.Users) surplus.emplace(credential, name);
  for (const json::object& user : users)
    if (!surplus.erase(credentialOf(protocol, user))) difference.Missing.push_back(user);
  for (const auto& [credential, name] : surplus) difference.Surplus.emplace_back(name);
  return difference;
}

bool Roster::serves(const std::string& name) const {
  return std::ranges::any_of(places_, [&](const auto& place) { return place.second.Users.contains(name); });
}

bool Roster::Knows(const std::string& name) const {
  const LockGuard lock(mutex_);
  return serves(name) || std::ranges::find(left_, name, &Left::Name) != left_.end();
}

// Each visit is barred and let in by itself, so it gets a credential of its own.
std::vector<Leaver> Roster::visitsOf(const std::string& name, const std::string& address) const {
  std::vector<Leaver> visits;
  for (const auto& [tag, place] : places_)
    if (place.Users.contains(name))
      add(visits, name, std::hash<std::string>()(name + '\n' + address), place.Doors);
  for (Leaver& visit : visits) visit.Addresses = {address};
  return visits;
}

std::vector<Leaver> Roster::VisitsOf(const std::string& name, const std::string& address) const {
  const LockGuard lock(mutex_);
  return visitsOf(name, address);
}

std::vector<Leaver> Roster::ConnectionsOf(const std::string& name) const {
  std::vector<Leaver> connections;
  const LockGuard lock(mutex_);
  for (const auto& [tag, place] : places_)
    if (place.Users.contains(name)) add(connections, name, 0, place.Doors);
  return connections;
}

void Roster::KeepOut(const std::string& name, const std::string& address) {
  const LockGuard lock(mutex_);
  keptOut_.emplace(name, address);
}

void Roster::LetIn(const std::string& name, const std::string& address) {
  const LockGuard lock(mutex_);
  keptOut_.erase({name, address});
}

std::vector<Leaver> Roster::UnwelcomeAt(const Arrival& arrival) const {
  const LockGuard lock(mutex_);
  const auto gone = gone_.find({arrival.InboundTag, arrival.Name});
  if (gone != gone_.end()) return gone->second;
  if (!keptOut_.contains({arrival.Name, arrival.Address})) return {};
  return visitsOf(arrival.Name, arrival.Address);
}

void Roster::KeepAway(const Leaver& leaver) {
  const LockGuard lock(mutex_);
  const auto place = places_.find(leaver.Door.Tag);
  if (place != places_.end() && place->second.Users.contains(leaver.Name)) return;
  std::vector<Leaver>& doors = gone_[{leaver.Door.Tag, leaver.Name}];
  const auto known =
      std::ranges::find(doors, leaver.Door.Port, [](const Leaver& one) { return one.Door.Port; });
  if (known == doors.end()) doors.push_back(leaver);
  else *known = leaver;
}

void Roster::Expect(const std::string& tag, const std::string& name) {
  const LockGuard lock(mutex_);
  gone_.erase({tag, name});
}

std::string Roster::FormerName(const std::string& protocol, const json::object& client) const {
  const LockGuard lock(mutex_);
  const Credential credential = credentialOf(protocol, client);
  const auto former = formerNames_.find(credential);
  return !credential || former == formerNames_.end() || serves(former->second) ? "" : former->second;
}

std::vector<Leaver> Roster::TakeLeavers(std::chrono::milliseconds settled) {
  const LockGuard lock(mutex_);
  const auto latest = std::chrono::steady_clock::now() - settled;
  const auto later = std::ranges::find_if(left_, [&](const Left& left) { return left.Moment > latest; });
  std::vector<Leaver> leavers;
  for (const Left& left : std::span(left_.begin(), later)) {
    const auto place = places_.find(left.Tag);
    const bool isBack =
        left.Credential && place != places_.end() && place->second.Serves(left.Name, left.Credential);
    if (!isBack) add(leavers, left.Name, left.Credential, left.Doors);
  }
  left_.erase(left_.begin(), later);
  return leavers;
}

std::vector<Leaver> Roster::TakeReturned() {
  const LockGuard lock(mutex_);
  return std::exchange(returned_, {});
}

void Roster::add(std::vector<Leaver>& leavers, const std::string& name, Credential credential,
                 const Doors& doors) {
  for (const auto& door : doors) leavers.push_back({.Name = name, .Door = *door, .Credential = credential});
}

}  // namespace core
