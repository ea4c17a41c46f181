// Resets of clients' traffic, each in one write. Unless noted otherwise, the counters go back to zero here
// and on the clients' nodes. Whoever was switched off for them goes on; those whom the operator has disabled
// stay so. Resets by the calendar come with the moment at which they were due (store/nodes/pending.h).
//
// The operations notify the pages. Thread-safe.
#pragma once

#include "changes/clients/inbound_ids.h"
#include "changes/hooks.h"
#include "changes/locks.h"
#include "store/writer.h"

namespace changes {

class ClientResets {
 public:
  ClientResets(db::Database& database, store::Writer& writer, ClientLocks& locks, Hooks hooks);

  // Fails with db::NotFound for an unknown client.
  Result<void> ResetTrafficByEmail(const std::string& email);

  // Returns how many clients had a traffic row.
  Result<std::int64_t> BulkResetTraffic(const std::vector<std::string>& emails,
                                        std::optional<UnixMs> dueAt = {});

  // Resets the clients of one inbound, or of all inbounds for nullopt, and records the time in those
  // inbounds.
  Result<void> ResetAllClientTraffics(std::optional<std::int64_t> inboundId,
                                      std::optional<UnixMs> dueAt = {});

  // Resets every client. This is the only reset that also lowers the traffic of the groups.
  Result<void> ResetAllTraffics();

  // Sets a client's counters to the given bytes, here only. A missing one stays.
  Result<void> UpdateClientTrafficByEmail(const std::string& email, std::optional<std::int64_t> up,
                                          std::optional<std::int64_t> down);

 private:
  using Emails = std::vector<std::string>;
  Result<void> change(const Emails& emails, const store::Writer::Work& work);
  Result<void> finish(const Result<bool>& done);

  db::Database& database_;
  store::Writer& writer_;
  ClientLocks& locks_;
  const Hooks hooks_;
};

}  // namespace changes
