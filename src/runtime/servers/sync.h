// Keeps the servers of one protocol in step with the stored inbounds. Each protocol derives its own, and says
// how they are read. Thread-safe.
//
//   TRY(sync.Apply(inbound.Id));  // after each change
//   TRY(sync.ApplyAll());  // every 10 s, for what the changes missed
//
// Both apply what is stored now, one call at a time, so an older state never replaces a newer one.
#pragma once

#include "db/database.h"
#include "servers/inbound_servers.h"
#include "store/views/core_data.h"

namespace runtime {

template <class Instance, class Server>
class ServerSync {
 public:
  explicit ServerSync(servers::InboundServers<Instance, Server>& servers) : servers_(servers) {}

  // Starts, changes or stops the server of one inbound.
  Result<void> Apply(std::int64_t inboundId) {
    return servers_.Follow(inboundId, [&] { return read(inboundId); });
  }

  // Does so for all inbounds. Returns the tags of those that have something to serve.
  Result<std::vector<std::string>> ApplyAll() {
    std::vector<std::string> tags;
    TRY(servers_.FollowAll([&]() -> Result<std::vector<Instance>> {
      std::vector<Instance> instances = TRY(read({}));
      for (const Instance& instance : instances) tags.push_back(instance.Tag);
      return instances;
    }));
    return tags;
  }

 protected:
  ~ServerSync() = default;

  // Returns the inbounds that have something to serve: all, or at most the one that is asked for.
  virtual Result<std::vector<Instance>> read(std::optional<std::int64_t> inboundId) const = 0;

 private:
  servers::InboundServers<Instance, Server>& servers_;
};

// Removes the clients that have used up their traffic or time, and the inbounds that then have none. Tells
// the other clients their traffic rows.
template <auto clients, class Instance>
Result<void> KeepUsableClients(db::Handle& handle, std::vector<Instance>& instances) {
  std::vector<std::string> emails;
  for (const Instance& instance : instances)
    for (const auto& client : instance.*clients) emails.push_back(client.Email);
  const store::ServedTraffics traffics = TRY(store::GetServedTraffics(handle, emails));
  for (Instance& instance : instances)
    std::erase_if(instance.*clients, [&](auto& client) {
      const auto row = traffics.find(client.Email);
      const store::ServedTraffic traffic = row == traffics.end() ? store::ServedTraffic() : row->second;
      client.TrafficID = traffic.Id;
      return !traffic.Enable;
    });
  std::erase_if(instances, [](const Instance& instance) { return (instance.*clients).empty(); });
  return {};
}

}  // namespace runtime
