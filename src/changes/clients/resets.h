// Clients begin anew: their counters go back to zero, here and on the nodes that have them, and those whom
// their quota had switched off are switched on again.
//
// Any thread may use it.
#pragma once

#include "changes/clients/bulk.h"

namespace changes {

class ClientResets {
 public:
  ClientResets(db::Database& database, store::Writer& writer, InboundClients& inbounds, BulkClients& bulk,
               Hooks hooks);

  // These two also switch on a client that the operator had switched off.
  Result<void> ResetTrafficByEmail(const std::string& email);
  Result<std::int64_t> BulkResetTraffic(const std::vector<std::string>& emails);  // how many had counters

  // The clients of one inbound, or of all. The inbounds note the time.
  Result<void> ResetAllClientTraffics(std::optional<std::int64_t> inboundId);

  // Everybody. Only here the traffic of the groups falls with that of their members.
  Result<void> ResetAllTraffics();

  // The counters alone: no inbound, core or node hears of it.
  Result<void> ResetClientTrafficByEmail(const std::string& email);

  // Sets a client's counters to the given bytes. It neither enables nor disables the client.
  Result<void> UpdateClientTrafficByEmail(const std::string& email, std::int64_t up, std::int64_t down);

 private:
  using Emails = std::vector<std::string>;
  void enableAgain(const Emails& emails, const char* action);

  db::Database& database_;
  store::Writer& writer_;
  InboundClients& inbounds_;
  BulkClients& bulk_;
  const Hooks hooks_;
};

}  // namespace changes
