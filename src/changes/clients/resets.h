// Resets of clients' traffic. Unless noted otherwise, the counters go back to zero here and on the clients'
// nodes, and clients that were disabled for their quota are enabled again in the same write; those whom the
// operator has disabled stay so. If an inbound refuses that, it is only logged.
//
// The operations notify the pages and have the core catch up. Thread-safe.
#pragma once

#include "changes/clients/bulk.h"

namespace changes {

class ClientResets {
 public:
  ClientResets(db::Database& database, store::Writer& writer, InboundClients& inbounds, BulkClients& bulk,
               ClientLocks& locks, Hooks hooks);

  // Fails with db::NotFound for an unknown client.
  Result<void> ResetTrafficByEmail(const std::string& email);

  // Returns how many clients had a traffic row.
  Result<std::int64_t> BulkResetTraffic(const std::vector<std::string>& emails);

  // Resets the clients of one inbound, or of all inbounds for nullopt, and records the time in those
  // inbounds.
  Result<void> ResetAllClientTraffics(std::optional<std::int64_t> inboundId);

  // Resets every client. This is the only reset that also lowers the traffic of the groups.
  Result<void> ResetAllTraffics();

  // Sets a client's counters to the given bytes. It neither enables nor disables the client.
  Result<void> UpdateClientTrafficByEmail(const std::string& email, std::int64_t up, std::int64_t down);

 private:
  using Emails = std::vector<std::string>;
  using FindDisabled = std::function<Result<Emails>(db::Handle&)>;
  Result<void> resetFound(const ClientLocks::Turn& turn, const Emails& emails,
                          std::optional<std::int64_t> inboundId);
  Result<void> resetAndEnable(const ClientLocks::Turn& turn, const FindDisabled& find, const char* action,
                              const store::Writer::Work& reset);
  void enableAgain(const ClientLocks::Turn& turn, const Emails& emails, const char* action);

  db::Database& database_;
  store::Writer& writer_;
  InboundClients& inbounds_;
  BulkClients& bulk_;
  ClientLocks& locks_;
  const Hooks hooks_;
};

}  // namespace changes
