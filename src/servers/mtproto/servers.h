// The MTProto proxies of this panel, one process for each inbound that has a client. Without inbounds it has
// no process and no thread.
#pragma once

#include "base/process/environment.h"
#include "servers/inbound_servers.h"
#include "servers/mtproto/child.h"

namespace servers::mtproto {

inline constexpr const char* ServeCommand = "serve-mtproto";

class Servers final : public InboundServers<Instance, Child> {
 public:
  // The processes run this program's own command `ServeCommand`, or the program that the operator has put
  // beside the core's.
  explicit Servers(const Environment& environment);

  std::vector<ClientTrafficDelta> CollectClientTraffic() override;
  std::vector<std::string> GetActiveClients() const override;
  ClientIPs GetClientIPs() const override { return {}; }  // the processes don't tell

  // Lets these clients use their quota anew, wherever they are served.
  void ResetQuotas(const std::vector<std::string>& emails);

  void ResetAllQuotas();

 private:
  Result<std::unique_ptr<Child>> start(const Instance& instance) override REQUIRES(mutex_);
  Result<bool> update(Child& child, const Instance& instance) override REQUIRES(mutex_);
  Result<void> stop(std::int64_t inboundId, Child& child) override REQUIRES(mutex_);
  void removeLeftovers(const std::set<std::int64_t>& wanted) override REQUIRES(mutex_);
  std::string describeFailure(const Instance& instance, const std::string& reason) const override;
  std::string describeRemoval(std::int64_t inboundId, const Child& child) const override;

  void sweep() REQUIRES(mutex_);
  void removeWhereabouts(const std::set<std::int64_t>& wanted) const;
  void collect(const std::vector<Child*>& children) REQUIRES(mutex_);

  const std::string ownProgram_;
  const std::string operatorsProgram_;
  const std::string folder_;  // for the configuration files
  const net::HttpClient http_;
  UncollectedTraffic uncollected_ GUARDED_BY(mutex_);
  bool isSwept_ GUARDED_BY(mutex_) = false;
};

}  // namespace servers::mtproto
