// Operations on one client across all its inbounds. The client's directory row is kept in step with its
// entries.
//
// Operations on one client take turns, and each is one write for all his inbounds: it is done whole or not at
// all. An error has a line for each inbound that refuses. Clients are identified by their emails.
//
// The operations notify the pages and have the core catch up. Whoever was switched off for his limits goes on
// as soon as new ones allow it. Thread-safe.
#pragma once

#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "changes/clients/joining.h"
#include "changes/locks.h"
#include "changes/sender.h"
#include "core/template/template.h"
#include "store/clients/external_links.h"

namespace changes {

// The client has been changed, and a master doesn't know that yet.
inline constexpr ErrorKind ChangedSince;

class Directory {
 public:
  Directory(db::Database& database, store::Writer& writer, InboundClients& inbounds, ClientLocks& locks,
            store::ClientTombstones& tombstones, core::Template& coreTemplate, Hooks hooks, Clock clock);

  // If a client with this email and subscription id exists, he joins those of the inbounds that he lacks;
  // `named` is explained at Joiner::Named. A master's new client replaces others of its name that are on no
  // inbound.
  Result<Joiner> Create(ClientCreatePayload payload, Sender sender = Sender::Panel,
                        std::vector<std::string> named = {});

  struct Update {
    ::Client Client;  // the new values, which may include a new email
    std::optional<std::int64_t> LimitHwid = {};  // absent keeps the limit

    // The inbounds that get the values which are an inbound's own (model/clients/shared.h); empty for all of
    // the client's. All other values count everywhere.
    changes::InboundIds InboundIds = {};

    changes::Sender Sender = Sender::Panel;

    UnixMs Since = 0;  // the date of the form that a master has made this one from; 0 if it doesn't tell
  };

  // Changes only the values that differ from what is stored when the operation begins. Of those that a master
  // sends, only the later ones count, except for the inbounds' own. Fails with db::NotFound for an unknown
  // client, and with ChangedSince if a master doesn't know his latest form.
  Result<void> UpdateByEmail(const std::string& email, const Update& update);

  // For a client whose link has got into the wrong hands: gives him a new subscription id, which is returned,
  // and new credentials on all his inbounds. Fails with db::NotFound for an unknown client.
  Result<std::string> RenewAccessByEmail(const std::string& email);

  // Takes over a name that a node's operator has given the client at that moment. Fails with db::NotFound for
  // an unknown client, and if another one has the email `next`.
  Result<void> RenameByEmail(const std::string& email, const std::string& next, UnixMs decidedAt);

  // Deletes the client from all his inbounds and from the directory, even if he has no row there. `known` is
  // as in DetachByEmailMany.
  Result<void> DeleteByEmail(const std::string& email, bool keepsTraffic, const Client& known = {});

  // Skips inbounds that already have the client. Fails with db::NotFound for an unknown client or inbound.
  Result<void> AttachByEmail(const std::string& email, const InboundIds& inboundIds);

  // Skips inbounds that don't have the client. The client keeps its directory row and its traffic; if a
  // master takes it off its last inbound, only for a while. `known` is the client as a master has him, if it
  // tells. Fails with db::NotFound for an unknown client or another than that, and with ChangedSince if he
  // has a later value.
  Result<void> DetachByEmailMany(const std::string& email, const InboundIds& inboundIds,
                                 Sender sender = Sender::Panel, const Client& known = {});

  // Replaces the links to other servers that the client's subscription includes.
  Result<void> SetExternalLinksByEmail(const std::string& email,
                                       const std::vector<store::ExternalLinkInput>& links);

  Result<void> SetClientEnableByEmail(const std::string& email, bool isEnabled);
  Result<void> SetClientIpLimitByEmail(const std::string& email, std::int64_t limit);

  // `next` returns the new expiry, and may be called several times.
  Result<void> ChangeClientExpiryByEmail(const std::string& email,
                                         const std::function<UnixMs(UnixMs current)>& next);

  // Sets the quota, in GiB; 0 is unlimited.
  Result<void> SetClientQuotaByEmail(const std::string& email, std::int64_t gigabytes);

  // `trafficId` is the id of the client's traffic row.
  Result<void> SetClientTelegramUserID(std::int64_t trafficId, std::int64_t tgId);

 private:
  using MakeUpdate = std::function<Update(const Client& stored)>;
  Result<void> update(const ClientLocks::Turn&, const std::string& email, const std::string& next,
                      const MakeUpdate& make);
  Result<void> change(const std::string& email, const std::function<void(Client&)>& change);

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
