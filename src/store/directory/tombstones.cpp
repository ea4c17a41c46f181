/*
 * Remembers deleted clients by email behind one lock, and takes their entries out of settings that
 * still list them. Add makes or renews tombstones, Withdraw takes them back, and
 * StripTombstonedClients asks find about a client at a time, so the lock isn't held for the whole
 * document.
 */
#include "store/directory/tombstones.h"

#include "base/threads/errand.h"

namespace store {
namespace {

// In milliseconds. A tombstone made at 100,000 still counts at 190,000, but not at 190,001.
constexpr UnixMs lifetime = 90'000;

}  // namespace

void ClientTombstones::Add(const std::vector<ClientRecord>& clients) {
  const UnixMs now = clock_();
  const auto tombstones = tombstones_.Lock();
  if (Errand::IsVoid()) return;  // the client was deleted from another database
  for (const ClientRecord& client : clients)
    if (!client.Email.empty()) (*tombstones)[client.Email] = {now, client.SubID, client.UUID};
  // Nothing else removes tombstones by age, so find has to check the age as well.
  std::erase_if(*tombstones, [&](const auto& one) { return one.second.DeletedAt < now - lifetime; });
}

void ClientTombstones::Withdraw(const std::vector<std::string>& emails) {
  const auto tombstones = tombstones_.Lock();
  for (const std::string& email : emails) tombstones->erase(email);
}

std::optional<ClientTombstones::Tombstone> ClientTombstones::find(const std::string& email) {
  const auto tombstones = tombstones_.Lock();
  const auto found = tombstones->find(email);
  if (found == tombstones->end() || found->second.DeletedAt < clock_() - lifetime) return std::nullopt;
  return found->second;
}

// Someone else of the same name is told by both his subscription and his credentials.
bool ClientTombstones::StripTombstonedClients(SettingsDocument& settings) {
  return settings.RemoveClients([&](const json::object& client) {
    const auto tombstone = find(std::string(EmailOf(client)));
    if (!tombstone) return false;
    const std::string_view subId = FindText(client, "subId");
    // If either side lacks a subscription id, the email alone decides. If the ids differ, an equal
    // UUID that isn't empty still makes it the same client.
    return subId.empty() || tombstone->SubId.empty() || subId == tombstone->SubId ||
           (!tombstone->UUID.empty() && FindText(client, "id") == tombstone->UUID);
  });
}

}  // namespace store
