// Finds the clients and inbounds whose limits call for a step: a delayed start, a renewal, or being disabled.
// Updates change the traffic rows and the directory, but not the entries.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/traffic/limits.h"

namespace store {

// An SQL condition for inbounds whose clients are renewed by this panel: its own, and those of nodes that go
// by another calendar. All other nodes renew their clients themselves, and this panel takes that over, unless
// they are silent.
inline constexpr const char* RenewedHere =
    "(node_id IS NULL OR node_id IN (SELECT id FROM nodes WHERE has_other_calendar))";

struct Attachment {
  std::string Email;
  std::int64_t InboundId = 0;
  bool IsRenewedHere = false;  // see RenewedHere
};

// Returns the attachments of these clients to existing inbounds.
Result<std::vector<Attachment>> AttachmentsOf(db::Handle& handle, const std::vector<std::string>& emails);

// Returns the email and the negative ExpiryTime of the clients whose time starts with their first use.
Result<std::vector<std::tuple<std::string, UnixMs>>> DelayedClients(db::Handle& handle);

// Returns the clients that have expired by `now`, and have a renewal rule, renewals left, and an inbound that
// is renewed here. Those whom only nodes renew are among them if they have expired by `overdue`.
Result<std::vector<ClientTraffic>> ClientsDueForRenewal(db::Handle& handle, UnixMs now, UnixMs overdue);

struct Renewal {
  ClientTraffic Client;  // as it is to be
  UnixMs DueAt = 0;
};

// Stores the ExpiryTime and ResetCount of these clients.
Result<void> SaveRenewals(Write& write, const std::vector<Renewal>& renewals);

// Zeroes the counters of renewed clients and deletes what masters reported for them. The totals of their
// groups don't change. Unlike a reset, it leaves the nodes' counters alone.
Result<void> ZeroRenewedClients(Write& write, const std::vector<std::string>& emails);

// Returns the enabled traffic rows that match DepletedCond.
Result<std::vector<ClientTraffic>> EnabledDepletedClients(db::Handle& handle, UnixMs now);

// Disables these clients for their limits.
Result<void> EndClients(Write& write, const std::vector<std::string>& emails, UnixMs now);

// Whether EndClients has disabled any client who is still off.
Result<bool> HasEndedClients(db::Handle& handle);

// Like HasEndedClients for all clients, but considers only `emails`.
Result<bool> HasEndedClients(db::Handle& handle, const std::vector<std::string>& emails);

// Returns those whom EndClients has disabled and who are within their limits now.
Result<std::vector<std::string>> EndedClientsWithinLimits(db::Handle& handle, UnixMs now);

// Disables this panel's inbounds that have expired or used up their own quota. Returns them as they were.
Result<std::vector<Inbound>> DisableDepletedInbounds(Write& write, UnixMs now);

// Enables those that DisableDepletedInbounds has disabled and that are within their limits now. Returns them
// as they are.
Result<std::vector<Inbound>> ResumeInbounds(Write& write, UnixMs now);

}  // namespace store
