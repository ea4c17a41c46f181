// Validates clients against the inbounds that they are about to be added to or updated on, before any of
// those inbounds changes. Not thread-safe.
//
//   Targets targets = TRY(Targets::Find(database, inboundIds));
//   TRY(targets.PrepareAll(inboundIds, client));
#pragma once

#include "changes/clients/inbound_ids.h"
#include "model/clients/client.h"
#include "model/inbounds/inbound.h"
#include "model/protocols/readable.h"
#include "store/inbounds/port_claims.h"
#include "store/inbounds/rows.h"

namespace changes {

class Targets {
 public:
  // Unknown ids are not an error here; see Existing.
  static Result<Targets> Find(db::Handle& handle, const InboundIds& inboundIds);

  // Generates the credentials that the client lacks for this inbound, and fails if the inbound would refuse
  // the client. Fails with db::NotFound for an unknown inbound. `stored` is the client before an update,
  // nullopt for a new one.
  Result<void> Prepare(std::int64_t inboundId, Client& client, const std::optional<Client>& stored = {});

  // Calls Prepare for each inbound. The error names the first inbound that refuses.
  Result<void> PrepareAll(const InboundIds& inboundIds, Client& client,
                          const std::optional<Client>& stored = {});

  // Fails if the client can't have his email on the inbound, which must exist.
  Result<void> CheckName(std::int64_t inboundId, const Client& client) const;

  // Fails for values of a request that Prepare would silently replace: an unknown flow, and a password that
  // none of the inbounds can use. If another inbound takes the password, it may be unfit for Shadowsocks
  // 2022, where the client gets a key of its own. Skips unknown inbounds.
  Result<void> CheckGiven(const InboundIds& inboundIds, const Client& client, const Client& stored = {});

  // Checks the credential by which the inbound tells its clients apart, if `stored` has another one. Fails if
  // the core can't read it, or if another client has the same there, including one that was checked before.
  // Prepare includes this. The inbound must exist.
  Result<void> CheckIdentity(std::int64_t inboundId, const Client& client, const Client& stored);

  // Gives the client his forwarded ports, if the inbound forwards any. Fails if one is somebody else's; see
  // PortClaims. The inbound must exist.
  Result<void> ClaimPorts(std::int64_t inboundId, const std::string& email, const Client& client);
  const store::PortClaims& Ports() const { return ports_; }

  // Whether clients have a key of their own there in place of their password, as with Shadowsocks 2022. The
  // inbound must exist.
  Result<bool> HasOwnKeys(std::int64_t inboundId);

  const store::InboundPlaces& Places() const { return places_; }

  // Returns those of the ids that Find found.
  InboundIds Existing(InboundIds inboundIds) const;

  std::size_t CountTunnels(const InboundIds& inboundIds) const;

 private:
  explicit Targets(db::Handle& handle) : handle_(&handle) {}

  struct Loaded {
    ::Inbound Inbound;
    json::value Settings;
  };
  Result<const Loaded*> load(std::int64_t inboundId);

  db::Handle* handle_;
  store::InboundPlaces places_;
  std::unordered_map<std::int64_t, Loaded> loaded_;
  std::unordered_map<std::int64_t, IdentityHolders> holders_;
  store::PortClaims ports_;
};

}  // namespace changes
