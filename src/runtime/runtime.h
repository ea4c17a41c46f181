// Where a stored change of an inbound or a client goes: this panel's core and protocol servers, or a node.
//
// Call it after the commit, never inside a write. Any thread may use it.
#pragma once

#include <memory>
#include <optional>

#include "base/context.h"
#include "model/clients/client.h"
#include "model/inbounds/inbound.h"

namespace runtime {

class Runtime {
 public:
  virtual ~Runtime() = default;
  virtual std::string Name() const = 0;  // "local", "node:NAME"

  virtual Result<void> AddInbound(const Context& context, const Inbound& inbound) = 0;
  virtual Result<void> DelInbound(const Context& context, const Inbound& inbound) = 0;
  virtual Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) = 0;

  // One user of a served inbound. The map is the account in the core's form.
  virtual Result<void> AddUser(const Context& context, const Inbound& inbound, const json::object& user) = 0;
  virtual Result<void> RemoveUser(const Context& context, const Inbound& inbound,
                                  const std::string& email) = 0;

  // One client of an inbound, whoever serves it. Deleting one that is not there succeeds.
  virtual Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) = 0;
  virtual Result<void> UpdateUser(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                                  const Client& client) = 0;
  virtual Result<void> DeleteUser(const Context& context, const Inbound& inbound,
                                  const std::string& email) = 0;
  virtual Result<void> DeleteClient(const Context& context, const std::string& email) = 0;  // on all inbounds

  virtual Result<void> ResetClientTraffic(const Context& context, const Inbound& inbound,
                                          const std::string& email) = 0;
  virtual Result<void> ResetInboundTraffic(const Context& context, const Inbound& inbound) = 0;
  virtual Result<void> ResetAllTraffics(const Context& context) = 0;

  virtual Result<void> RestartXray(const Context& context) = 0;

  // The order of inbounds in subscriptions, which only other panels know of.
  virtual Result<void> SetInboundSubSortIndex(const Context&, const Inbound&, std::int64_t /*index*/) {
    return Fail("runtime {} does not support narrow subscription ordering updates", Name());
  }

  // Every client that differs between the two was told by the calls above, so a node need not be sent the
  // whole inbound.
  virtual void AdvancePushedInbound(const Inbound& /*old*/, const Inbound& /*inbound*/) {}
};

// What to do about one change of one inbound: apply it now, or let its node fetch it later.
struct PushPlan {
  std::shared_ptr<Runtime> Target;  // null: nothing to apply now
  bool MarkDirty = false;  // store::MarkNodeDirty in the same write
};

class Router {
 public:
  virtual ~Router() = default;

  // Absent means this panel. A disabled node fails with "node NAME is disabled".
  virtual Result<std::shared_ptr<Runtime>> RuntimeFor(std::optional<std::int64_t> nodeId) = 0;
  virtual Result<PushPlan> NodePushPlan(const Inbound& inbound) = 0;

  // Lets this panel's own protocol server take over the stored inbound at once. Failures are logged: the
  // server looks again by itself.
  virtual void ApplyLocalServer(std::int64_t inboundId) = 0;
};

}  // namespace runtime
