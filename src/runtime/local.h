// The runtime for this panel: applies changes live to its core and its own protocol servers.
//
// It writes no table and changes no counter. Changing an inbound of the core fails while the core isn't
// running. The protocol servers need the core only for their relays, which it updates later.
#pragma once

#include "core/service.h"
#include "model/protocols/table.h"
#include "runtime/runtime.h"

namespace runtime {

// Starts, changes or stops one of the panel's own servers, as its inbound is stored now.
using ApplyInbound = std::function<Result<void>(std::int64_t inboundId)>;

struct ProtocolServers {
  ApplyInbound Mtproto;
  ApplyInbound AmneziaWG;
  ApplyInbound Tuic;
};

class Local final : public Runtime {
 public:
  Local(core::XrayService& core, ProtocolServers servers) : core_(core), servers_(std::move(servers)) {}

  std::string Name() const override { return "local"; }

  Result<void> AddInbound(const Context& context, const Inbound& inbound) override;
  Result<void> DelInbound(const Context& context, const Inbound& inbound) override;
  Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) override;

  Result<void> AddAccount(const Context& context, const Inbound& inbound,
                          const json::object& account) override;
  Result<void> RemoveAccount(const Context& context, const Inbound& inbound,
                             const std::string& email) override;

  Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) override;
  Result<void> UpdateClient(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                            const Client& client) override;
  Result<void> DetachClient(const Context& context, const Inbound& inbound,
                            const std::string& email) override;

  // Nothing to do on this panel: deletions and resets affect only tables, which the caller has written.
  Result<void> DeleteClient(const Context&, const std::string&) override { return {}; }
  Result<void> ResetClientTraffic(const Context&, const Inbound&, const std::string&) override { return {}; }
  Result<void> ResetInboundTraffic(const Context&, const Inbound&) override { return {}; }
  Result<void> ResetAllTraffics(const Context&) override { return {}; }

 private:
  const ApplyInbound* serverOf(Server server) const;  // null for Server::Core
  void letCoreFollow(Server server);

  core::XrayService& core_;
  const ProtocolServers servers_;
};

}  // namespace runtime
