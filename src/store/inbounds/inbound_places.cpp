/*
 * Looks up protocol and node by id in one query; since the result is a map, repeated ids collapse,
 * and comparing sizes with a set of ids reveals missing inbounds.
 */
#include "store/inbounds/inbound_places.h"

#include "db/expressions.h"

namespace store {

Result<InboundPlaces> FindInboundPlaces(db::Handle& handle, const std::vector<std::int64_t>& inboundIds) {
  InboundPlaces places;
  for (auto& [id, protocol, nodeId] :
       TRY((handle.Query<std::int64_t, std::string, std::optional<std::int64_t>>(
           "SELECT id, protocol, node_id FROM inbounds WHERE " + db::InNumbers(handle, "id"),
           db::List(inboundIds)))))
    places[id] = {std::move(protocol), nodeId};
  return places;
}

}  // namespace store
