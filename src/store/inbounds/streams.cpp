#include "store/inbounds/streams.h"

namespace store {

Result<std::vector<Inbound>> GetServedStreams(db::Handle& handle) {
  std::vector<Inbound> inbounds;
  for (auto& [tag, stream] : TRY((handle.Query<std::string, std::string>(
           "SELECT tag, stream_settings FROM inbounds WHERE enable AND node_id IS NULL ORDER BY id"))))
    inbounds.push_back({.StreamSettings = {std::move(stream)}, .Tag = std::move(tag)});
  return inbounds;
}

}  // namespace store
