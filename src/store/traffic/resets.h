// Resets of clients' traffic: finding the clients that are due, zeroing their counters, and recording when it
// happened.
#pragma once

#include "store/writer.h"

namespace store {

// What decides whether a client's periodic reset is due.
struct ClientResetCycle {
  std::string Email;
  std::int64_t TrafficResetDay = 0;
  bool Enable = false;  // as the directory has it
  std::int64_t Total = 0;  // quota in bytes; 0 is unlimited
  std::int64_t Used = 0;  // bytes

  bool Depleted() const { return Total > 0 && Used >= Total; }
};

// Returns the clients whose reset policy is `mode`, such as "daily".
Result<std::vector<ClientResetCycle>> GetClientsByTrafficReset(db::Handle& handle, const std::string& mode);

// Returns the emails of all traffic rows, in the order of their creation.
Result<std::vector<std::string>> EmailsWithTraffic(db::Handle& handle);

// Zeroes the clients' traffic rows, and deletes the counters that masters and nodes reported for them. The
// totals of their groups don't change. Returns the number of traffic rows.
Result<std::int64_t> ResetClientTraffics(Write& write, const std::vector<std::string>& emails);

// Like ResetClientTraffics for all clients, except that the baselines of groups are not adjusted.
Result<std::int64_t> ResetAllClientTraffics(Write& write);

// Records `moment` as the time of the last traffic reset of these inbounds.
Result<void> StampTrafficReset(Write& write, const std::vector<std::int64_t>& inboundIds, UnixMs moment);

// Records `moment` as the time of the last traffic reset of every inbound.
Result<void> StampTrafficResetOfAll(Write& write, UnixMs moment);

}  // namespace store
