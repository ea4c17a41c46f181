// Deleting clients from all tables, at once or after a grace period.
//
// The grace period is for sync orphans: clients that lost their last inbound because a node stopped reporting
// them, or because a master took them off. They are deleted after 15 minutes, unless they are attached again.
#pragma once

#include "model/clients/record.h"
#include "store/writer.h"

namespace store {

// What happens to the traffic row and the IP addresses of a deleted client.
enum class TrafficData { Kept, Deleted };

// Deletes the clients from the directory, with their attachments, devices, external links and pending node
// resets. Their entries must already be gone from the inbounds. The totals of their groups don't change.
Result<void> DeleteClientRecords(Write& write, const std::vector<ClientRecord>& clients, TrafficData traffic);

// Starts the grace period of those of the clients that are attached to no inbound, unless it has started
// already.
Result<void> MarkSyncOrphans(Write& write, const std::vector<std::string>& emails);

// Deletes those of the clients who are on no inbound.
Result<void> DeleteUnattached(Write& write, const std::vector<std::string>& emails);

// Deletes the clients on no inbound that have the email or the subscription id of a newcomer, and are not
// that newcomer itself. So a client that a master has deleted, or renamed, is in nobody's way.
Result<void> MakeWayFor(Write& write, const std::vector<Client>& newcomers);

// Deletes the orphans whose grace period is over, and returns their number. Works in batches of one write
// each, so a failure leaves the earlier batches deleted.
Result<std::int64_t> ReapSyncOrphans(db::Database& database, Writer& writer, UnixMs now);

}  // namespace store
