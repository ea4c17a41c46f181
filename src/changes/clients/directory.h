// Operations on one client across all its inbounds. The client's directory row is kept in step with its
// entries.
//
// Operations on one client take turns, and each validates what it can before it changes anything. New values
// are stored on all inbounds in one write, or on none. Joining and leaving take one write for each inbound,
// up to 4 in parallel; those that succeed keep the change if others fail, and the error is then PartlyDone.
// An error has a line for each failed inbound. Clients are identified by their emails.
//
// The operations notify the pages and have the core catch up. Thread-safe.
#pragma once

#include "changes/client_locks.h"
#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "changes/sender.h"
#include "core/template/template.h"
#include "model/clients/payload.h"
#include "store/clients/external_links.h"

namespace changes {

class Directory {
 public:
  Directory(db::Database& database, store::Writer& writer, InboundClients& inbounds, ClientLocks& locks,
            store::ClientTombstones& tombstones, core::Template& coreTemplate, Hooks hooks, Clock clock);

  // If a client with this email and subscription id exists, attaches it to the given inbounds instead. A
  // master's new client replaces others of its name that are on no inbound.
  Result<void> Create(ClientCreatePayload payload, Sender sender = Sender::Panel);

  struct Update {
    ::Client Client;  // the new values, which may include a new email
    std::optional<std::int64_t> LimitHwid = {};  // absent keeps the limit
    changes::InboundIds InboundIds = {};  // the inbounds to change; empty for all of the client's
  };

  // Fails with db::NotFound for an unknown client. A rename applies to all inbounds of the client, including
  // those outside `InboundIds`.
  Result<void> UpdateByEmail(const std::string& email, const Update& update);

  // Fails with db::NotFound for an unknown client, and if another one has the email `next`.
  Result<void> RenameByEmail(const std::string& email, const std::string& next);

  // Also deletes a client that has entries but no directory row.
  Result<void> DeleteByEmail(const std::string& email, bool keepsTraffic);

  // Skips inbounds that already have the client. Fails with db::NotFound for an unknown client or inbound.
  Result<void> AttachByEmail(const std::string& email, const InboundIds& inboundIds);

  // Skips inbounds that don't have the client. The client keeps its directory row and its traffic; if a
  // master takes it off its last inbound, only for a while. Fails with db::NotFound for an unknown client.
  Result<void> DetachByEmailMany(const std::string& email, const InboundIds& inboundIds,
                                 Sender sender = Sender::Panel);

  // Replaces the links to other servers that the client's subscription includes.
  Result<void> SetExternalLinksByEmail(const std::string& email,
                                       const std::vector<store::ExternalLinkInput>& links);

  // Returns whether the client's entry on one of its inbounds is enabled.
  Result<bool> CheckIsEnabledByEmail(const std::string& email);

  // Returns the new state.
  Result<bool> ToggleClientEnableByEmail(const std::string& email);

  // Returns whether the state changed.
  Result<bool> SetClientEnableByEmail(const std::string& email, bool enable);

  Result<void> SetClientIpLimitByEmail(const std::string& email, std::int64_t limit);

  // Enables a client that had expired and now has not.
  Result<void> SetClientExpiryTimeByEmail(const std::string& email, UnixMs expiry);

  // Sets the quota, in GiB; 0 is unlimited. Enables a client that had used up its quota and now has not.
  Result<void> SetClientQuotaByEmail(const std::string& email, std::int64_t gigabytes);

  // `trafficId` is the id of the client's traffic row.
  Result<void> SetClientTelegramUserID(std::int64_t trafficId, std::int64_t tgId);

 private:
  Result<ClientRecord> getRecord(const std::string& email);
  Result<void> update(const ClientLocks::Turn&, const std::string& email, const Update& update);
  Result<void> join(const InboundIds& inboundIds, Client& client, InboundClients::Limits limits);
  Result<void> leave(const InboundIds& inboundIds, const std::string& email);
  Result<void> deleteUnlisted(const std::string& email, bool keepsTraffic);

  using FieldChange = std::function<void(Client&)>;
  Result<void> applyClientFieldByEmail(const std::string& email, const FieldChange& change);
  Result<void> applyClientFieldByEmail(const ClientLocks::Turn&, const std::string& email,
                                       const FieldChange& change);
  Result<void> applyLimitByEmail(const std::string& email, const FieldChange& change);

  db::Database& database_;
  store::Writer& writer_;
  InboundClients& inbounds_;
  ClientLocks& locks_;
  store::ClientTombstones& tombstones_;
  core::Template& template_;  // its routing rules follow a renamed client
  const Hooks hooks_;
  const Clock clock_;
};

}  // namespace changes
