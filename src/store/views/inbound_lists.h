// Inbounds as pages and the API show them: with the traffic rows of their clients, the inbound whose fallback
// they are, and the panel they come from.
//
// A client has one traffic row, which appears in the ClientStats of every inbound that the client is attached
// to. All lists of inbounds are ordered by id.
#pragma once

#include "db/database.h"
#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"

namespace store {

// An inbound with the number of its clients in place of their entries and traffic rows, so that its size
// doesn't grow with them.
struct BareInbound : Inbound {
  std::optional<std::int64_t> ClientCount;

  static std::span<const Field> Fields();
};
BareInbound WithoutClients(Inbound inbound);

// Entries and traffic rows are of one moment, whatever is changed meanwhile. If an addition to the inbounds
// can't be read, it is left out and the call still succeeds.
class InboundLists {
 public:
  InboundLists(db::Database& database, Settings& settings) : database_(database), settings_(settings) {}

  // Returns the user's inbounds with their traffic rows, fallback parents and origins.
  Result<std::vector<Inbound>> GetInbounds(std::int64_t userId) const;

  // Like GetInbounds, for a master. Clients who have left their last inbound are there with what they have
  // used by then: their rows, without UUID and subscription id, are among those of the inbound that they
  // joined last.
  Result<std::vector<Inbound>> GetReport(std::int64_t userId) const;

  // Returns one inbound with its traffic rows, raised to what masters reported. Fails with db::NotFound if
  // there is no such inbound.
  Result<Inbound> GetInboundDetail(std::int64_t id, UnixMs now) const;

  // Like GetInbounds, but entries keep only "email", "enable" and "comment", and traffic rows are raised to
  // what masters reported and have no UUID or subscription id.
  Result<std::vector<Inbound>> GetInboundsSlim(std::int64_t userId, UnixMs now) const;

  // Like GetInbounds, but without entries and traffic rows.
  Result<std::vector<BareInbound>> GetBareInbounds(std::int64_t userId) const;

 private:
  void annotate(std::vector<Inbound>& inbounds) const;
  void annotateFallbackParents(std::vector<Inbound>& inbounds) const;
  void annotateLocalOriginGuid(std::vector<Inbound>& inbounds) const;

  db::Database& database_;
  Settings& settings_;
};

// Returns how many traffic rows GetInbounds would return in all. A client counts once for each of its
// inbounds.
Result<std::int64_t> CountClientStats(db::Handle& handle, std::int64_t userId);

// Returns the inbounds whose reset policy is `policy`, such as "daily", without traffic rows.
Result<std::vector<Inbound>> GetInboundsByTrafficReset(db::Handle& handle, const std::string& policy);

}  // namespace store
