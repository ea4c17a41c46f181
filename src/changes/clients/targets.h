// The inbounds that clients are about to join or to change on, asked before any of them changes.
//
//   Targets targets = TRY(Targets::Find(database, inboundIds));
//   TRY(targets.PrepareAll(inboundIds, client));
#pragma once

#include "changes/clients/inbound_ids.h"
#include "model/clients/client.h"
#include "model/inbounds/inbound.h"
#include "store/inbounds/rows.h"

namespace changes {

class Targets {
 public:
  static Result<Targets> Find(db::Database& database, const InboundIds& inboundIds);

  // Draws what the client lacks for the inbound, the same for all that take it, and refuses what the inbound
  // would refuse. `stored` is the client as it was, absent for a new one.
  Result<void> Prepare(std::int64_t inboundId, Client& client, const std::optional<Client>& stored = {});

  // The same for several inbounds. The error names the first that refuses.
  Result<void> PrepareAll(const InboundIds& inboundIds, Client& client,
                          const std::optional<Client>& stored = {});

  // What must suit an inbound of the client even when the change is not meant for it.
  Result<void> CheckSharedFields(const InboundIds& inboundIds, const Client& client,
                                 const Client& stored) const;

  const store::InboundPlaces& Places() const { return places_; }
  InboundIds Existing(InboundIds inboundIds) const;
  std::size_t CountTunnels(const InboundIds& inboundIds) const;

  // How many inbounds clients may join at once: addresses in tunnels are given out one after the other.
  int AtOnce() const;

 private:
  explicit Targets(db::Database& database) : database_(&database) {}

  struct Loaded {
    ::Inbound Inbound;
    json::value Settings;
  };
  Result<const Loaded*> load(std::int64_t inboundId);

  db::Database* database_;
  store::InboundPlaces places_;
  std::unordered_map<std::int64_t, Loaded> loaded_;
};

}  // namespace changes
