// The state of the running stand-in core: its inbounds, outbounds, users, counters and connections.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <set>

#include "standin_core/control.h"
#include "standin_core/routing.h"
#include "standin_core/socks.h"

namespace standin {

class Core {
 public:
  Core(json::object document, Control& control);

  // Opens the inbounds, and fails if a port is taken. `apiPort` is where the gRPC server really listens;
  // connections that are routed to the API are forwarded there.
  Result<void> Start(std::int64_t apiPort);

  // Lets the API answer; until then its connections wait. Call it once the start is logged, so that whoever
  // got an answer also finds the core in the log.
  void Announce();

  Result<void> AddInbound(const json::object& inbound);
  Result<void> RemoveInbound(const std::string& tag);
  Result<void> AddOutbound(const json::object& outbound);
  void RemoveOutbound(const std::string& tag);

  // `accountType` is the full name of the account's protobuf message, and `account` has its fields.
  Result<void> AddUser(const std::string& tag, const std::string& email, const std::string& accountType,
                       const json::object& account, std::int64_t level);

  Result<void> RemoveUser(const std::string& tag, const std::string& email);

  Result<void> LoadRules(const json::object& routing, bool append);
  Result<void> RemoveRule(const std::string& tag);
  Result<Way> TestRoute(const Flow& flow) const;
  struct Balancer {
    std::string Override;
    std::vector<std::string> Selected;
  };
  Result<Balancer> GetBalancer(const std::string& tag) const;
  Result<void> OverrideBalancer(const std::string& tag, const std::string& target);

  std::vector<std::pair<std::string, std::int64_t>> Counters();

  // Returns, by email and address, when each user was last seen, in Unix seconds.
  std::map<std::string, std::map<std::string, std::int64_t>> Online() const;

  bool ServesApi(const std::string& service) const;
  void DropApiConnections();

 private:
  struct User {
    std::string Email;
    std::int64_t Level = 0;
  };
  struct Inbound {
    json::object Settings;
    std::string Protocol;
    std::multimap<std::string, std::string> Users;  // the digits of their ids by UserKey
    std::map<std::string, User> ById;  // those of VLESS, by the digits of their ids
    std::shared_ptr<Socket> Listener;
  };

  struct Visit {
    int Connections = 0;
    std::int64_t LastOpened = 0;  // Unix seconds
  };

  Result<void> listen(const std::string& tag, const json::object& config, Inbound& inbound);
  void accept(const std::string& tag, const std::shared_ptr<Socket>& listener);
  void serve(const std::string& tag, const Socket& client);
  void serveSocks(const Inbound& inbound, Flow flow, const Socket& client);
  void serveVless(const Inbound& inbound, Flow flow, const Socket& client);
  void carry(const Flow& flow, const Socket& client);
  bool splices(const Way& way) const;
  json::object outboundOf(const Way& way) const;
  void carryToApi(const Socket& client);
  Socket dial(const Way& way, const Flow& flow) const;
  Result<Inbound*> findUsers(const std::string& tag);

  Way route(const Flow& flow) const;
  std::vector<std::string> outboundTags() const;

  // Creates the counter with 0 if it is missing.
  Count counter(std::string kind, const std::string& name, std::string direction, const Flow& flow);

  bool counts(const std::string& kind, const std::string& what, const std::string& level) const;
  void logAccess(const Flow& flow, const Way& way, const Socket& client) const;

  const json::object document_;
  Control& control_;
  std::int64_t apiPort_ = 0;
  std::atomic<bool> isAnnounced_ = false;

  mutable std::mutex mutex_;
  std::map<std::string, Inbound> inbounds_;
  std::vector<json::object> outbounds_;
  Routing routing_;
  std::map<std::string, std::map<std::string, Visit>> online_;  // by email and address
  std::set<int> apiConnections_;

  std::mutex counting_;  // taken after mutex_
  std::map<std::string, std::int64_t> counters_;
};

}  // namespace standin
