// This panel as a runtime: its core, changed live, and its own protocol servers.
//
// It writes no table and changes no counter. The core must run for whatever it serves itself; the protocol
// servers need it only as their way out, so it is asked to catch up with them.
#pragma once

#include "core/service.h"
#include "model/protocols/table.h"
#include "runtime/runtime.h"

namespace runtime {

// One of the panel's own protocol servers. Until it is there, it does nothing.
struct ProtocolServer {
  // Serves the inbound as it is described, or not at all when it describes no server.
  std::function<Result<void>(const Inbound& inbound)> Ensure = [](const Inbound&) { return Result<void>(); };
  std::function<void(std::int64_t inboundId)> Remove = [](std::int64_t) {};
};

struct ProtocolServers {
  ProtocolServer Mtproto;
  ProtocolServer AmneziaWG;
  ProtocolServer Tuic;
};

class Local final : public Runtime {
 public:
  Local(core::XrayService& core, ProtocolServers servers) : core_(core), servers_(std::move(servers)) {}

  std::string Name() const override { return "local"; }

  Result<void> AddInbound(const Context& context, const Inbound& inbound) override;
  Result<void> DelInbound(const Context& context, const Inbound& inbound) override;
  Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) override;

  Result<void> AddUser(const Context& context, const Inbound& inbound, const json::object& user) override;
  Result<void> RemoveUser(const Context& context, const Inbound& inbound, const std::string& email) override;

  Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) override;
  Result<void> UpdateUser(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                          const Client& client) override;
  Result<void> DeleteUser(const Context& context, const Inbound& inbound, const std::string& email) override;

  // What these change stands in the tables, which their callers write.
  Result<void> DeleteClient(const Context&, const std::string&) override { return {}; }
  Result<void> ResetClientTraffic(const Context&, const Inbound&, const std::string&) override { return {}; }
  Result<void> ResetInboundTraffic(const Context&, const Inbound&) override { return {}; }
  Result<void> ResetAllTraffics(const Context&) override { return {}; }

  Result<void> RestartXray(const Context&) override;

 private:
  const ProtocolServer* serverOf(Server server) const;  // null: the core
  void letCoreFollow(Server server);

  core::XrayService& core_;
  const ProtocolServers servers_;
};

}  // namespace runtime
