// Many clients at once, named by their emails.
//
// Every inbound concerned changes once, however many of the clients it has. A client or an inbound that fails
// is reported and never stops the others; a client that one of its inbounds refused keeps its place in the
// directory. An operation fails as a whole when the database does.
//
// Any thread may use it.
#pragma once

#include "base/ranked_mutex.h"
#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "model/clients/payload.h"

namespace changes {

struct SkippedClient {
  std::string Email;
  std::string Reason;

  static std::span<const Field> Fields();
};

// Names a client once for each inbound.
struct BulkAttachResult {
  std::vector<std::string> Attached;
  std::vector<std::string> Skipped;  // was there already
  std::vector<std::string> Errors;

  static std::span<const Field> Fields();
};

// Names a client once.
struct BulkDetachResult {
  std::vector<std::string> Detached;
  std::vector<std::string> Skipped;  // was on none of the inbounds
  std::vector<std::string> Errors;

  static std::span<const Field> Fields();
};

struct BulkAdjustResult {
  std::int64_t Adjusted = 0;
  std::vector<SkippedClient> Skipped;

  static std::span<const Field> Fields();
};
struct BulkSetEnableResult {
  std::int64_t Changed = 0;
  std::vector<SkippedClient> Skipped;

  static std::span<const Field> Fields();
};
struct BulkDeleteResult {
  std::int64_t Deleted = 0;
  std::vector<SkippedClient> Skipped;

  static std::span<const Field> Fields();
};
struct BulkCreateResult {
  std::int64_t Created = 0;
  std::vector<SkippedClient> Skipped;

  static std::span<const Field> Fields();
};

struct BulkAdjustment {
  std::int64_t AddDays = 0;  // to an expiry that there is
  std::int64_t AddBytes = 0;  // to a quota that there is
  std::string Flow;  // "" for no change, "none" to take it away
  std::string AdTag;  // the same
  std::optional<std::int64_t> LimitHwid;
};

class BulkClients {
 public:
  BulkClients(db::Database& database, store::Writer& writer, InboundClients& inbounds,
              store::ClientTombstones& tombstones, Hooks hooks, Clock clock);

  using Emails = std::vector<std::string>;

  Result<BulkAttachResult> BulkAttach(const Emails& emails, const InboundIds& inboundIds);
  Result<BulkDetachResult> BulkDetach(const Emails& emails, const InboundIds& inboundIds);

  // Clients that were switched off for what they had used or for their time are switched on again when the
  // adjustment gives them more. Adjustments take turns, so each adds to what the one before left.
  Result<BulkAdjustResult> BulkAdjust(const Emails& emails, const BulkAdjustment& adjustment);
  Result<BulkSetEnableResult> BulkSetEnable(const Emails& emails, bool enable);

  Result<BulkDeleteResult> BulkDelete(const Emails& emails, bool keepsTraffic);

  // Deletes the clients of an inbound, also from their other inbounds.
  Result<BulkDeleteResult> DelAllClients(std::int64_t inboundId);

  Result<std::int64_t> DelDepleted();  // but for those that renew themselves

  // Tells which payloads made a client that did not exist, by their places in the list.
  Result<BulkCreateResult> BulkCreate(std::vector<ClientCreatePayload> payloads,
                                      std::vector<std::size_t>* created = nullptr);

 private:
  db::Database& database_;
  store::Writer& writer_;
  InboundClients& inbounds_;
  store::ClientTombstones& tombstones_;
  const Hooks hooks_;
  const Clock clock_;
  RankedMutex<LockRank::BulkAdjustment> adjusting_;
};

}  // namespace changes
