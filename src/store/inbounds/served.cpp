#include "store/inbounds/served.h"

#include "db/record.h"

namespace store {

Result<std::vector<Inbound>> GetServedInbounds(db::Handle& handle) {
  return db::Find<Inbound>(handle, "WHERE enable AND node_id IS NULL ORDER BY id");
}

Result<std::vector<Inbound>> GetServedInbounds(db::Handle& handle, const std::string& protocol,
                                               std::optional<std::int64_t> id) {
  const std::string served = "WHERE protocol = ? AND enable AND node_id IS NULL ";
  if (id) return db::Find<Inbound>(handle, served + "AND id = ?", protocol, *id);
  return db::Find<Inbound>(handle, served + "ORDER BY id", protocol);
}

Result<std::vector<Inbound>> GetServedStreams(db::Handle& handle) {
  std::vector<Inbound> inbounds;
  for (auto& [tag, stream] : TRY((handle.Query<std::string, std::string>(
           "SELECT tag, stream_settings FROM inbounds WHERE enable AND node_id IS NULL ORDER BY id"))))
    inbounds.push_back({.StreamSettings = {std::move(stream)}, .Tag = std::move(tag)});
  return inbounds;
}

}  // namespace store
