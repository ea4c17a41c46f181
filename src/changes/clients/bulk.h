// Operations on many clients at once, identified by their emails.
//
// Each operation is one write for all inbounds of its clients. A client or inbound that fails is listed in
// the result and doesn't stop the others; a client whom one of his inbounds refuses changes nowhere.
// Operations that have a client in common take turns.
//
// The operations notify the pages and have the core catch up. Thread-safe.
#pragma once

#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "changes/clients/joining.h"
#include "changes/clients/selection.h"
#include "changes/clients/still_off.h"
#include "changes/locks.h"
#include "store/panel/settings.h"

namespace changes {

// Attached and Skipped list a client once for each inbound.
struct BulkAttachResult {
  std::vector<std::string> Attached;
  std::vector<std::string> Skipped;  // already on that inbound
  std::vector<std::string> Errors;

  static std::span<const Field> Fields();
};

// Detached and Skipped list a client at most once.
struct BulkDetachResult {
  std::vector<std::string> Detached;
  std::vector<std::string> Skipped;  // was on none of the inbounds
  std::vector<std::string> Errors;

  static std::span<const Field> Fields();
};

struct BulkAdjustResult {
  std::int64_t Adjusted = 0;
  std::vector<SkippedClient> Skipped;
  std::vector<StillOffClient> StillOff;  // of those who have new limits

  static std::span<const Field> Fields();
};
struct BulkSetEnableResult {
  std::int64_t Changed = 0;
  std::vector<SkippedClient> Skipped;
  std::vector<StillOffClient> StillOff;  // of those who were switched on

  static std::span<const Field> Fields();
};
struct BulkDeleteResult {
  std::int64_t Deleted = 0;
  std::vector<SkippedClient> Skipped;

  static std::span<const Field> Fields();
};
struct BulkCreateResult {
  std::int64_t Created = 0;  // those who were not refused, even if they were there already
  std::vector<SkippedClient> Skipped;
  std::vector<JoinReport> Clients;  // in the order of the request

  static std::span<const Field> Fields();
};

struct BulkAdjustment {
  std::int64_t AddDays = 0;  // of the calendar, so an end keeps its time of day; may be negative. Clients
                             // without an expiry are reported as skipped
  bool FromNow = false;  // the days that are added to an end that has passed count from now on
  std::int64_t AddBytes = 0;  // may be negative; clients without a quota are reported as skipped
  std::string Flow;  // "" keeps the flow, "none" removes it
  std::string AdTag;  // "" keeps the ad tag, "none" removes it
  std::optional<std::int64_t> LimitHwid;
};

struct CopyRequest {
  std::int64_t From = 0;
  std::int64_t To = 0;
  std::vector<std::string> Emails;  // the clients to copy; empty for all
  std::string Flow;  // for the copies, if the other inbound supports it
};
struct CopyClientsResult {
  std::vector<std::string> Added;  // the emails of the copies, in the order of the originals
};

class BulkClients {
 public:
  BulkClients(db::Database& database, store::Writer& writer, InboundClients& inbounds, ClientLocks& locks,
              store::ClientTombstones& tombstones, const store::Settings& settings, Hooks hooks, Clock clock);

  using Emails = std::vector<std::string>;

  Result<BulkAttachResult> BulkAttach(const Emails& emails, const InboundIds& inboundIds);
  Result<BulkDetachResult> BulkDetach(const Emails& emails, const InboundIds& inboundIds);

  Result<BulkAdjustResult> BulkAdjust(const Emails& emails, const BulkAdjustment& adjustment);

  // Puts the present fake-TLS domain of an MTProto inbound into the secrets of its clients. Their links
  // change on all their inbounds, and the earlier links no longer work.
  Result<BulkAdjustResult> GiveDomain(std::int64_t inboundId);

  Result<BulkSetEnableResult> BulkSetEnable(const Emails& emails, bool enable);

  Result<BulkDeleteResult> BulkDelete(const Emails& emails, bool keepsTraffic);

  // Deletes the clients of an inbound, also from their other inbounds.
  Result<BulkDeleteResult> DelAllClients(std::int64_t inboundId);

  // Deletes the clients that are out of traffic or expired, except those that will be renewed. Returns
  // how many were deleted.
  Result<std::int64_t> DelDepleted();

  // Copies clients of one inbound to another. A copy is a client of his own, called "ann_7" on inbound 7,
  // with credentials that fit there, and otherwise equals the original: both are served under one
  // subscription id. Whoever is off, even if only by his limits, has copies that are switched off. If a copy
  // is refused, none is made. No route leads here.
  Result<CopyClientsResult> CopyInboundClients(const CopyRequest& request);

  // Brings the clients to their inbounds; see JoinInbounds.
  Result<BulkCreateResult> BulkCreate(std::vector<ClientToAdd> clients);

  // Like BulkCreate of ClientToAdd, but clients who exist get no new values.
  Result<BulkCreateResult> BulkCreate(std::vector<ClientCreatePayload> payloads);

  // For an import: also accepts passwords that none of the inbounds can use, as an exported client may still
  // have that of an inbound which he has left. `created` receives the indexes of the payloads whose client
  // did not exist before.
  Result<BulkCreateResult> BulkCreate(const ClientLocks::Turn&, std::vector<ClientCreatePayload> payloads,
                                      std::vector<std::size_t>& created);

 private:
  Result<BulkCreateResult> join(const ClientLocks::Turn& turn, std::vector<Joiner>& joiners);
  Result<BulkDeleteResult> bulkDelete(const ClientLocks::Turn& turn, const Emails& emails, bool keepsTraffic);
  Result<BulkDeleteResult> deleteFound(const std::function<Result<Emails>()>& find);

  db::Database& database_;
  store::Writer& writer_;
  InboundClients& inbounds_;
  ClientLocks& locks_;
  store::ClientTombstones& tombstones_;
  const store::Settings& settings_;
  const Hooks hooks_;
  const Clock clock_;
};

}  // namespace changes
