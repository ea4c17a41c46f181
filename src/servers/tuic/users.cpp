#include "servers/tuic/users.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/encoding/uuid.h"

namespace servers::tuic {
namespace {

constexpr std::size_t tokenLength = 32;
constexpr std::chrono::minutes longestWindow(10);

// The usual text form of the 16 bytes.
std::string textOf(std::string_view uuid) {
  std::string text = HexEncode(uuid);
  for (const std::size_t place : {20, 16, 12, 8}) text.insert(place, "-");
  return text;
}

// Whether nothing has changed but perhaps the email.
bool isSame(const TuicClientSettings& known, TuicClientSettings client) {
  if (client.TrafficID != 0) client.Email = known.Email;
  return client == known;
}

}  // namespace

Result<void> UserRegistry::ValidateClients(std::span<const TuicClientSettings> clients) {
  std::unordered_set<std::string> seen;
  for (const TuicClientSettings& client : clients) {
    auto uuid = ParseUuid(client.UUID);
    if (!uuid) return Fail("tuic: invalid client UUID");
    if (!seen.insert(*std::move(uuid)).second) return Fail("tuic: duplicate client UUID");
  }
  return {};
}

UserRegistry::Changes UserRegistry::PlanUsers(std::span<const TuicClientSettings> clients) const {
  Changes changes;
  std::unordered_set<const User*> staying;
  for (TuicClientSettings client : clients) {
    const auto uuid = ParseUuid(client.UUID);
    if (!uuid) continue;
    client.UUID = textOf(*uuid);
    const auto known = users_.find(*uuid);
    if (known == users_.end() || !isSame(known->second->Client, client)) {
      changes.Joining.push_back(std::shared_ptr<User>(new User{std::move(client), *uuid}));
      continue;
    }
    staying.insert(known->second.get());
    if (known->second->Client.Email != client.Email)
      changes.Renamed.emplace_back(known->second, std::move(client.Email));
  }
  for (const auto& [uuid, user] : users_)
    if (!staying.contains(user.get())) changes.Leaving.push_back(user);
  return changes;
}

void UserRegistry::SetUsers(const Changes& changes) {
  for (const auto& user : changes.Leaving) users_.erase(user->UUID);
  for (const auto& user : changes.Joining) users_[user->UUID] = user;
  for (const auto& [user, email] : changes.Renamed) user->Client.Email = email;
}

std::shared_ptr<User> UserRegistry::Authenticate(const net::quic::Connection& connection,
                                                 std::string_view uuid, std::string_view token) {
  const auto known = users_.find(std::string(uuid));
  if (known == users_.end()) return nullptr;
  const TuicClientSettings& client = known->second->Client;
  // The label is the UUID's bytes. Some clients take its text.
  for (const std::string_view label : {uuid, std::string_view(client.UUID)}) {
    const auto expected = connection.ExportKey(label, client.Password, tokenLength);
    if (!expected || !EqualInConstantTime(*expected, token)) continue;
    recent_.insert(known->second);
    return known->second;
  }
  return nullptr;
}

bool UserRegistry::isServed(const std::shared_ptr<User>& user) const {
  const auto known = users_.find(user->UUID);
  return known != users_.end() && known->second == user;
}

std::vector<ClientTrafficDelta> UserRegistry::CollectTrafficDeltas(const std::string& inboundTag) {
  std::vector<ClientTrafficDelta> deltas;
  for (const auto& user : recent_) {
    if (!HasMoved(user->Moved)) continue;
    const auto [up, down] = std::exchange(user->Moved, {});
    deltas.push_back({.TrafficID = user->Client.TrafficID,
                      .Email = user->Client.Email,
                      .UUID = user->Client.UUID,
                      .InboundTag = inboundTag,
                      .Up = up,
                      .Down = down});
  }
  const net::Moment since = net::Now() - longestWindow;
  std::erase_if(recent_, [&](const auto& user) {
    return user->Sessions == 0 && (user->LastActive < since || !isServed(user));
  });
  return deltas;
}

std::vector<std::string> UserRegistry::GetActiveEmails(std::chrono::seconds window) const {
  const net::Moment since = net::Now() - window;
  std::vector<std::string> emails;
  const auto add = [&](const User& user) {
    if (user.LastActive >= since && !user.Client.Email.empty()) emails.push_back(user.Client.Email);
  };
  for (const auto& user : recent_) add(*user);
  std::ranges::sort(emails);
  emails.erase(std::ranges::unique(emails).begin(), emails.end());
  return emails;
}

}  // namespace servers::tuic
