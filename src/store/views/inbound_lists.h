// The statistics that are loaded with inbounds, completed: every client of an inbound shows its traffic row,
// also when that is filed under another inbound.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"
#include "store/writer.h"

namespace store {

// Failures are logged and leave the inbounds as they are. The second also tells who each row belongs to.
void BackfillClientStats(db::Handle& handle, std::vector<Inbound>& inbounds);
void EnrichClientStats(db::Handle& handle, std::vector<Inbound>& inbounds);

// Inbounds with what their readers want to see beside them: the traffic of their clients, and whose fallback
// they are. All lists are ordered by id.
// An inbound that only says how many clients it has, so that its size does not grow with them.
struct BareInbound : Inbound {
  std::int64_t ClientCount = 0;

  static std::span<const Field> Fields();
};
BareInbound WithoutClients(Inbound inbound);

// An annotation that fails is left out, with a warning.
class InboundLists {
 public:
  InboundLists(db::Handle& handle, Settings& settings) : handle_(handle), settings_(settings) {}

  Result<std::vector<Inbound>> GetInbounds(std::int64_t userId) const;
  Result<std::vector<Inbound>> GetAllInbounds() const;
  Result<Inbound> GetInboundDetail(std::int64_t id, UnixMs now) const;  // or db::NotFound

  // With no more of each client in the settings than its email, whether it is on, and its comment.
  Result<std::vector<Inbound>> GetInboundsSlim(std::int64_t userId, UnixMs now) const;

  Result<std::vector<BareInbound>> GetBareInbounds(std::int64_t userId) const;

  Result<std::vector<Inbound>> SearchInbounds(const std::string& remark) const;

 private:
  void annotateFallbackParents(std::vector<Inbound>& inbounds) const;
  void annotateLocalOriginGuid(std::vector<Inbound>& inbounds) const;

  db::Handle& handle_;
  Settings& settings_;
};

Result<std::vector<Inbound>> GetInboundsByTrafficReset(db::Handle& handle, const std::string& policy);

// How many rows of clients' traffic the list of a user's inbounds shows: a client's with each of its
// inbounds.
Result<std::int64_t> CountClientStats(db::Handle& handle, std::int64_t userId);

Result<std::vector<std::string>> GetAllEmails(db::Handle& handle);  // of the clients in all settings

}  // namespace store
