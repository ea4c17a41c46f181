// Traffic rows: one for each email, with the client's counters and its limits (state, quota, expiry and
// renewal). Emails are compared exactly. Updating a row that doesn't exist is not an error.
//
// The functions that take `now` return counters raised to what masters reported (store/traffic/masters.h).
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "model/clients/client.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "store/writer.h"

namespace store {

// Upserts the rows of clients that join an inbound. An existing row keeps its counters, and gets the new
// limits and `inboundId`. Call it before new clients enter the directory, so that the totals of their groups
// don't change.
Result<void> AddClientStats(Write& write, std::int64_t inboundId, const std::vector<Client>& clients);

// Like AddClientStats for a new inbound, which may be imported with rows in its ClientStats. Such a row is
// inserted in place of a fresh one; if its email has a row already, the stored row stays unchanged.
Result<void> AddClientStatsOfInbound(Write& write, const Inbound& inbound, std::vector<Client> clients);

// Writes the client's limits and its email, which may be new, into the row of `email`.
Result<void> UpdateClientStat(Write& write, const std::string& email, const Client& client);

// Deletes the rows, the counters that masters and nodes reported for them, and their pending node resets. The
// totals of groups don't change.
Result<void> DelClientStats(Write& write, const std::vector<std::string>& emails);

// For clients that leave an inbound: deletes the rows and IP addresses of those that no other inbound has.
Result<void> DelUnusedClientStats(Write& write, std::int64_t inboundId, std::vector<std::string> emails);

// Deletes the rows of those who aren't in the directory.
Result<void> DelStatsOfStrangers(Write& write, const std::vector<std::string>& emails);

// Deletes the rows whose email is neither in the directory nor in any entry. Returns how many it deleted.
Result<std::int64_t> DelOrphanedClientStats(Write& write);

// Applies the difference between an inbound's old and new settings: adds rows for new entries, and updates
// the limits of changed ones. Those of removed ones stay, as what they have used may not be charged yet.
Result<void> UpdateClientTraffics(Write& write, std::int64_t inboundId, const SettingsDocument& old,
                                  const SettingsDocument& settings);

// Makes the rows such that HasImportedCounters is true for them.
Result<void> MarkAsImported(Write& write, const std::vector<std::string>& emails);

// Overwrites the counters, clamped to their valid range. A missing one stays.
Result<void> UpdateClientTrafficByEmail(Write& write, const std::string& email,
                                        std::optional<std::int64_t> up, std::optional<std::int64_t> down);

// Records the time of the write as the time when the clients were last online.
Result<void> BumpClientsLastOnline(Write& write, const std::vector<std::string>& emails);

// Returns the row with the client's UUID, subscription id and first inbound, or nullopt if there is no such
// client or he has no row.
Result<std::optional<ClientTraffic>> GetClientTrafficByEmail(db::Handle& handle, const std::string& email,
                                                             UnixMs now);

// Returns the rows of those emails that have one.
Result<std::vector<ClientTraffic>> GetActiveClientTraffics(db::Handle& handle,
                                                           const std::vector<std::string>& emails,
                                                           UnixMs now);

Result<std::vector<ClientTraffic>> GetAllClientTraffics(db::Handle& handle, UnixMs now);

// Like GetAllClientTraffics, of the clients that are attached to an inbound.
Result<std::vector<ClientTraffic>> GetAttachedClientTraffics(db::Handle& handle, UnixMs now);

// Like GetAllClientTraffics, of the clients that are attached to an enabled inbound.
Result<std::vector<ClientTraffic>> GetServedClientTraffics(db::Handle& handle, UnixMs now);

Result<std::int64_t> CountClientTraffics(db::Handle& handle);

// Returns when each client was last online, by email.
Result<std::unordered_map<std::string, UnixMs>> GetClientsLastOnline(db::Handle& handle);

// Returns the rows of a Telegram user's clients, also of those without an inbound, whom the bot tells so.
// Enable, UUID and SubId come from the directory.
Result<std::vector<ClientTraffic>> GetClientTrafficTgBot(db::Handle& handle, std::int64_t tgId);

// Returns the row of the client who has this UUID or password, also if the password counts on one inbound
// only. Fails with db::NotFound if there is none. No route leads here.
Result<ClientTraffic> SearchClientTraffic(db::Handle& handle, const std::string& query);

struct InboundTrafficSummary {
  std::int64_t Id = 0;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::int64_t Total = 0;
  bool Enable = false;

  static constexpr const char* Table = "inbounds";
  static std::span<const Field> Fields();
};
Result<std::vector<InboundTrafficSummary>> GetInboundsTrafficSummary(db::Handle& handle);

// Returns the rows of clients in the directory by email. Who is disabled there is so in his row, too.
Result<std::unordered_map<std::string, ClientTraffic>> ClientTrafficsByEmail(
    db::Handle& handle, const std::vector<std::string>& emails);

// Returns those of the emails whose traffic rows are disabled.
Result<std::unordered_set<std::string>> TrafficDisabledEmails(db::Handle& handle,
                                                              const std::vector<std::string>& emails);

// Returns those of the emails that have a traffic row.
Result<std::unordered_set<std::string>> EmailsWithTrafficRow(db::Handle& handle,
                                                             const std::vector<std::string>& emails);

// Returns the attached clients that lack a traffic row, ordered by id.
Result<std::vector<std::string>> EmailsWithoutTrafficRow(db::Handle& handle);

// Sets the time in the traffic rows of all clients with these subscription ids.
Result<void> SetLastSubFetches(Write& write, const std::unordered_map<std::string, UnixMs>& timesBySubId);

}  // namespace store
