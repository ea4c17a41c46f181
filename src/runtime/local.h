// The runtime for this panel: applies changes live to its core and its own protocol servers.
//
// It writes no table and changes no counter. Changing an inbound of the core fails while the core isn't
// running. The protocol servers need the core only for their relays.
#pragma once

#include "core/service.h"
#include "runtime/runtime.h"

namespace runtime {

class Local final : public Runtime {
 public:
  // Starts, changes or stops the inbound's server as the inbound is stored now. `protocol` is one that the
  // core doesn't serve.
  using ApplyInbound = std::function<Result<void>(std::string_view protocol, std::int64_t inboundId)>;

  Local(core::XrayService& core, ApplyInbound apply) : core_(core), apply_(std::move(apply)) {}

  std::string Name() const override { return "local"; }

  Result<void> AddInbound(const Context& context, const Inbound& inbound) override;
  Result<void> DelInbound(const Context& context, const Inbound& inbound) override;
  Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) override;

  std::vector<Result<void>> ChangeAccounts(const Context& context, const Inbound& inbound,
                                           const std::vector<core::AccountChange>& changes) override;

  Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) override;
  Result<void> UpdateClient(const Context& context, const Inbound& inbound, const Client& before,
                            const Client& client) override;
  Result<void> DetachClient(const Context& context, const Inbound& inbound, const Client& client) override;

  // Nothing to do on this panel: deletions and resets affect only tables, which the caller has written.
  Result<void> DeleteClient(const Context&, const Client&) override { return {}; }
  Result<void> ResetInboundTraffic(const Context&, const Inbound&) override { return {}; }
  Result<void> ResetAllTraffics(const Context&) override { return {}; }

 private:
  bool hasRelay(const Inbound& inbound) const;
  Result<void> applyServer(const Inbound& inbound);

  core::XrayService& core_;
  const ApplyInbound apply_;
};

}  // namespace runtime
