// One client on all its inbounds. Its row in the directory follows the inbounds' settings.
//
// An operation checks all that it can before it changes anything. Then the inbounds change one by one, up to
// 4 at once: those that took the change keep it when others fail, and the error has a line for each that
// failed. Clients are named by their emails; an unknown one fails with db::NotFound.
//
// Any thread may use it.
#pragma once

#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "model/clients/payload.h"
#include "store/clients/external_links.h"

namespace changes {

class Directory {
 public:
  Directory(db::Database& database, store::Writer& writer, InboundClients& inbounds,
            store::ClientTombstones& tombstones, Hooks hooks, Clock clock);

  // An email that exists with the same subscription id joins more inbounds.
  Result<void> Create(ClientCreatePayload payload);

  // A new email reaches all inbounds of the client or none: also those that are not named, and those that
  // refuse the rest of the change.
  struct Update {
    ::Client Client;  // under its new email, where that changes
    std::optional<std::int64_t> LimitHwid = {};  // absent keeps the limit
    changes::InboundIds InboundIds = {};  // restricts the change to some of its inbounds
  };
  Result<void> UpdateByEmail(const std::string& email, const Update& update);

  Result<void> DeleteByEmail(const std::string& email, bool keepsTraffic);
  Result<void> AttachByEmail(const std::string& email, const InboundIds& inboundIds);
  Result<void> DetachByEmailMany(const std::string& email, const InboundIds& inboundIds);

  // Replaces the links of other servers that the client's subscription lists.
  using IsShareLink = std::function<bool(const std::string& text)>;
  Result<void> SetExternalLinksByEmail(const std::string& email,
                                       const std::vector<store::ExternalLinkInput>& links,
                                       const IsShareLink& isShareLink);

  // One member of a client on all its inbounds.
  Result<bool> CheckIsEnabledByEmail(const std::string& email);
  Result<bool> ToggleClientEnableByEmail(const std::string& email);  // answers the new state
  Result<bool> SetClientEnableByEmail(const std::string& email, bool enable);  // whether it changed
  Result<void> ResetClientIpLimitByEmail(const std::string& email, std::int64_t limit);
  Result<void> ResetClientExpiryTimeByEmail(const std::string& email, UnixMs expiry);
  Result<void> ResetClientTrafficLimitByEmail(const std::string& email, std::int64_t gigabytes);
  Result<void> SetClientTelegramUserID(std::int64_t trafficId, std::int64_t tgId);

 private:
  Result<ClientRecord> getRecord(const std::string& email);
  Result<void> join(const InboundIds& inboundIds, Client& client);
  Result<void> leave(const InboundIds& inboundIds, const std::string& email, bool keepsTraffic);
  Result<void> deleteUnlisted(const std::string& email, bool keepsTraffic);
  Result<void> applyClientFieldByEmail(const std::string& email, const std::function<void(Client&)>& change);

  db::Database& database_;
  store::Writer& writer_;
  InboundClients& inbounds_;
  store::ClientTombstones& tombstones_;
  const Hooks hooks_;
  const Clock clock_;
};

}  // namespace changes
