// The traffic rows of clients: one for each email, with its counters, quota, expiry and renewal. Emails are
// compared exactly.
#pragma once

#include <unordered_set>

#include "model/clients/client.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "store/writer.h"

namespace store {

// Rows for clients that join an inbound. One that exists keeps its counters and takes the new limits.
Result<void> AddClientStats(Write& write, std::int64_t inboundId, const std::vector<Client>& clients);

// The same for a new inbound, which may bring rows along. Those stand for the rows that their clients would
// get, unless there is one of that email already: it stays as it is.
Result<void> AddClientStatsOfInbound(Write& write, const Inbound& inbound, std::vector<Client> clients);

// The client's limits, and its email when that changed. A missing row is no failure.
Result<void> UpdateClientStat(Write& write, const std::string& email, const Client& client);

// With what masters and nodes told about them. The traffic of their groups stays what it was.
Result<void> DelClientStats(Write& write, const std::vector<std::string>& emails);

// Of clients that leave an inbound: those that no other inbound has, and their addresses.
Result<void> DelUnusedClientStats(Write& write, std::int64_t inboundId, std::vector<std::string> emails);

// Deletes the rows that belong to no inbound and whose email isn't in the directory.
Result<void> DelUnassignedClientStats(Write& write);

// Deletes the rows whose email is neither in the directory nor in any entry. Returns how many it deleted.
Result<std::int64_t> DelOrphanedClientStats(Write& write);

// Brings the rows in step with settings that took the place of others: adds, changes, and deletes those that
// no other inbound uses, with their addresses.
Result<void> UpdateClientTraffics(Write& write, std::int64_t inboundId, const SettingsDocument& old,
                                  const SettingsDocument& settings);

Result<void> UpdateClientTrafficByEmail(Write& write, const std::string& email, std::int64_t up,
                                        std::int64_t down);
Result<void> BumpClientsLastOnline(Write& write, const std::vector<std::string>& emails);

// What follows only reads. Counters that a master told lately count where they are larger.

Result<std::optional<ClientTraffic>> GetClientTrafficByEmail(db::Handle& handle, const std::string& email,
                                                             UnixMs now);
Result<std::vector<ClientTraffic>> GetActiveClientTraffics(db::Handle& handle,
                                                           const std::vector<std::string>& emails,
                                                           UnixMs now);
Result<std::vector<ClientTraffic>> GetAllClientTraffics(db::Handle& handle, UnixMs now);
Result<std::int64_t> CountClientTraffics(db::Handle& handle);
Result<std::unordered_map<std::string, UnixMs>> GetClientsLastOnline(db::Handle& handle);  // by email

// The clients of a Telegram user, without what masters told.
Result<std::vector<ClientTraffic>> GetClientTrafficTgBot(db::Handle& handle, std::int64_t tgId);

// The row of the client with this id or password, or db::NotFound.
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

// Those of the emails whose rows are switched off.
Result<std::unordered_set<std::string>> TrafficDisabledEmails(db::Handle& handle,
                                                              const std::vector<std::string>& emails);

// Returns those of the emails that have a traffic row.
Result<std::unordered_set<std::string>> EmailsWithTrafficRow(db::Handle& handle,
                                                             const std::vector<std::string>& emails);

}  // namespace store
