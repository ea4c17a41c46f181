/*
 * Reads inbounds through a narrow column list and then fills Clients from client_inbounds, with
 * one grouped query for the whole list or one filtered by id for a single inbound.
 */
#include "store/views/overview.h"

#include "db/record.h"

namespace store {

std::span<const Field> InboundOverview::Fields() {
  static constexpr Field fields[] = {
      Column<&InboundOverview::Id>("id", "id"),
      Column<&InboundOverview::Remark>("remark", "remark"),
      Column<&InboundOverview::Protocol>("protocol", "protocol"),
      Column<&InboundOverview::Port>("port", "port"),
      Column<&InboundOverview::Enable>("enable", "enable"),
      Column<&InboundOverview::Up>("up", "up"),
      Column<&InboundOverview::Down>("down", "down"),
      Column<&InboundOverview::Total>("total", "total"),
      Column<&InboundOverview::ExpiryTime>("expiry_time", "expiryTime"),
  };
  return fields;
}

Result<std::vector<InboundOverview>> GetInboundOverviews(db::Handle& handle) {
  auto inbounds = TRY(db::Find<InboundOverview>(handle, "ORDER BY id"));
  auto clients = TRY((handle.QueryAs<std::unordered_map<std::int64_t, std::int64_t>>(
      "SELECT inbound_id, COUNT(*) FROM client_inbounds GROUP BY inbound_id")));
  // GROUP BY gives no row for an inbound without clients; operator[] then adds a 0 for it, so the
  // count is right without a check.
  for (InboundOverview& inbound : inbounds) inbound.Clients = clients[inbound.Id];
  return inbounds;
}

Result<std::unordered_map<std::int64_t, std::string>> GetInboundRemarks(db::Handle& handle) {
  // A NULL remark is read as an empty string, so its inbound still has an entry.
  return handle.QueryAs<std::unordered_map<std::int64_t, std::string>>(
      "SELECT id, COALESCE(remark, '') FROM inbounds");
}

Result<std::optional<InboundOverview>> FindInboundOverview(db::Handle& handle, std::int64_t id) {
  auto inbounds = TRY(db::Find<InboundOverview>(handle, "WHERE id = ?", id));
  if (inbounds.empty()) return std::nullopt;
  const std::string count = "SELECT COUNT(*) FROM client_inbounds WHERE inbound_id = ?";
  // COUNT without GROUP BY returns one row even when nothing matches, so at(0) exists.
  inbounds[0].Clients = TRY(handle.Query<std::int64_t>(count, id)).at(0);
  return std::move(inbounds[0]);
}

}  // namespace store
