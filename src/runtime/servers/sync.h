// Keeps the panel's own servers in step with the stored inbounds. Thread-safe.
//
//   TRY(sync.Apply(inbound.Id));  // after each change
//   TRY(sync.ApplyAll());  // every 5 s, for what the changes missed
//
// Each call applies what is stored now, and calls take turns, so an older state never replaces a newer one.
#pragma once

#include "db/database.h"
#include "runtime/servers/parsed_inbounds.h"
#include "servers/inbound_servers.h"
#include "store/inbounds/served.h"
#include "store/views/core_data.h"

namespace runtime {

// One protocol, for code that treats all protocols with servers of their own alike.
class ProtocolSync {
 public:
  const std::string Protocol;  // as in the table of protocols, "tuic"
  servers::ProtocolServers& Servers;

  // Starts, changes or stops the server of one inbound.
  virtual Result<void> Apply(std::int64_t inboundId) = 0;

  // Starts, changes and stops the servers of all inbounds. Returns the tags of those that have something to
  // serve.
  virtual Result<std::vector<std::string>> ApplyAll() = 0;

 protected:
  ProtocolSync(std::string protocol, servers::ProtocolServers& servers)
      : Protocol(std::move(protocol)), Servers(servers) {}
  ~ProtocolSync() = default;
};

struct ServedClient {
  std::int64_t TrafficID = 0;  // of the traffic row; 0 if unknown
  std::string Email;
};

// Tells the core whom the server of an inbound is about to let in, as far as it doesn't know yet.
using TellCore = std::function<void(std::int64_t inboundId, const std::vector<ServedClient>& clients)>;

// Each protocol derives a class from this one, and says how an inbound is read. `clients` is the member of an
// Instance that lists the clients; each has an `Email` and a `TrafficID`.
template <class Instance, class Server, auto clients>
class ServerSync : public ProtocolSync {
 public:
  // `tellCore` is null for servers without relays.
  ServerSync(std::string protocol, db::Database& database, servers::InboundServers<Instance, Server>& servers,
             TellCore tellCore = nullptr)
      : ProtocolSync(std::move(protocol), servers),
        database_(database),
        servers_(servers),
        tellCore_(std::move(tellCore)) {}

  Result<void> Apply(std::int64_t inboundId) override {
    return servers_.Follow(inboundId, [&]() -> Result<std::vector<Instance>> {
      std::vector<Instance> instances = TRY(readAll(inboundId));
      if (tellCore_) tellCore_(inboundId, clientsOf(instances));
      return instances;
    });
  }

  Result<std::vector<std::string>> ApplyAll() override {
    std::vector<std::string> tags;
    TRY(servers_.FollowAll([&]() -> Result<std::vector<Instance>> {
      std::vector<Instance> instances = TRY(readAll({}));
      for (const Instance& instance : instances)
        if (instance.Fault.empty()) tags.push_back(instance.Tag);
      return instances;
    }));
    return tags;
  }

 protected:
  ~ServerSync() = default;

  // Returns nullopt if there is nothing to serve. The pages tell why it fails. Called once for each change of
  // the inbound.
  virtual Result<std::optional<Instance>> read(const Inbound& inbound) const = 0;

  // Adds what isn't stored in the inbounds, and may drop some. Called each time.
  virtual Result<void> complete(std::vector<Instance>& /*instances*/) const { return {}; }

 private:
  // Returns the inbounds that have something to serve: all, or at most the one that is asked for.
  Result<std::vector<Instance>> readAll(std::optional<std::int64_t> inboundId) {
    const std::vector<Inbound> inbounds = TRY(store::GetServedInbounds(database_, Protocol, inboundId));
    if (!inboundId) known_.ForgetAllBut(inbounds);
    std::vector<Instance> instances =
        known_.ReadAll(inbounds, [&](const Inbound& inbound) { return readOrTell(inbound); });
    TRY(keepUsableClients(instances));
    if (!instances.empty()) TRY(complete(instances));
    return instances;
  }

  static std::vector<ServedClient> clientsOf(const std::vector<Instance>& instances) {
    std::vector<ServedClient> all;
    for (const Instance& instance : instances)
      for (const auto& client : instance.*clients) all.push_back({client.TrafficID, client.Email});
    return all;
  }

  // Removes the clients that have used up their traffic or time, and the inbounds that then have none. Tells
  // the other clients their traffic rows.
  Result<void> keepUsableClients(std::vector<Instance>& instances) const {
    std::vector<std::string> emails;
    for (const Instance& instance : instances)
      for (const auto& client : instance.*clients) emails.push_back(client.Email);
    const store::ServedTraffics traffics = TRY(store::GetServedTraffics(database_, emails));
    for (Instance& instance : instances)
      std::erase_if(instance.*clients, [&](auto& client) {
        const auto row = traffics.find(client.Email);
        const store::ServedTraffic traffic = row == traffics.end() ? store::ServedTraffic() : row->second;
        client.TrafficID = traffic.Id;
        return !traffic.Enable;
      });
    std::erase_if(instances, [](const Instance& instance) {
      return (instance.*clients).empty() && instance.Fault.empty();
    });
    return {};
  }

  std::optional<Instance> readOrTell(const Inbound& inbound) const {
    auto instance = Wrap(read(inbound), "its settings can't be read");
    if (instance) return *std::move(instance);
    return Instance{.Id = inbound.Id, .Tag = inbound.Tag, .Fault = instance.error().Text};
  }

  db::Database& database_;
  servers::InboundServers<Instance, Server>& servers_;
  const TellCore tellCore_;
  ParsedInbounds<Instance> known_;  // only for readAll, whose calls don't overlap
};

}  // namespace runtime
