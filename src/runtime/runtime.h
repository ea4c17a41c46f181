// A Runtime applies a stored change of an inbound or a client to whatever serves it: this panel's core and
// protocol servers, or a node. A Router finds the runtime for an inbound.
//
// Call a runtime after the commit, outside the write. Only the local runtime's ChangeAccounts and DelInbound
// for an inbound of the core may also run in Write::OnCommit. Both interfaces are thread-safe.
#pragma once

#include <memory>
#include <optional>

#include "base/threads/context.h"
#include "core/api/accounts.h"
#include "model/clients/client.h"
#include "model/inbounds/inbound.h"

namespace runtime {

// The node has answered, and says that it didn't do what it was asked to. It may refuse this one thing and
// accept the next. Without this kind, a failure is one of the connection.
inline constexpr ErrorKind NodeRefused;

inline constexpr ErrorKind MissingOnNode;  // also NodeRefused: it has no such client or inbound
inline constexpr ErrorKind NodeLacksRoute;  // also NodeRefused: its panel is too old for this call

// If more clients of an inbound have changed, its node gets the whole inbound, and isn't told of each.
inline constexpr std::size_t MostPushes = 32;

class Runtime {
 public:
  virtual ~Runtime() = default;

  // Returns "local" or "node:NAME".
  virtual std::string Name() const = 0;

  virtual Result<void> AddInbound(const Context& context, const Inbound& inbound) = 0;
  virtual Result<void> DelInbound(const Context& context, const Inbound& inbound) = 0;
  virtual Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) = 0;

  // Changes accounts of a running inbound, and returns how each change has ended. Unlike DetachClient, may
  // fail if an account to remove is missing, but not if it is to be replaced. See LiveCore::ChangeUsers.
  virtual std::vector<Result<void>> ChangeAccounts(const Context& context, const Inbound& inbound,
                                                   const std::vector<core::AccountChange>& changes) = 0;

  Result<void> AddAccount(const Context& context, const Inbound& inbound, const json::object& account) {
    return ChangeAccounts(context, inbound, {{.Next = account}}).front();
  }
  Result<void> RemoveAccount(const Context& context, const Inbound& inbound, const std::string& email) {
    return ChangeAccounts(context, inbound, {{.Gone = email}}).front();
  }

  // Adds a client to an inbound.
  virtual Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) = 0;

  // Replaces a client of the inbound, as this panel had him `before`. A node that has a later value of him
  // keeps it, or refuses.
  virtual Result<void> UpdateClient(const Context& context, const Inbound& inbound, const Client& before,
                                    const Client& client) = 0;

  // Removes a client, as this panel had him, from one inbound. Succeeds if there is no such client. A node
  // that has a later value of him refuses, so that this isn't lost with him.
  virtual Result<void> DetachClient(const Context& context, const Inbound& inbound, const Client& client) = 0;

  // Removes a client, as this panel had him, from all inbounds.
  virtual Result<void> DeleteClient(const Context& context, const Client& client) = 0;

  virtual Result<void> ResetInboundTraffic(const Context& context, const Inbound& inbound) = 0;
  virtual Result<void> ResetAllTraffics(const Context& context) = 0;

  // Sets the inbound's position in subscriptions. Only a node's runtime supports it.
  virtual Result<void> SetInboundSubSortIndex(const Context&, const Inbound&, std::int64_t /*index*/) {
    return Fail("runtime {} does not support narrow subscription ordering updates", Name());
  }

  // Notifies the runtime that every client that differs between `old` and `inbound` was pushed individually,
  // so that a node need not be sent the whole inbound.
  virtual void AdvancePushedInbound(const Inbound& /*old*/, const Inbound& /*inbound*/) {}

  // Resets clients at once, and returns those whom the node doesn't have. If it is asked again with the same
  // key, as its answer got lost, it doesn't reset them again. Only a node's runtime supports it.
  virtual Result<std::vector<std::string>> ResetClientTraffics(const Context&,
                                                               const std::vector<std::string>& /*emails*/,
                                                               const std::string& /*key*/) {
    return Fail("runtime {} does not support bulk resets", Name());
  }
};

// How to deliver a change of one inbound: apply it now, or leave it to the next synchronization of its node.
struct PushPlan {
  std::shared_ptr<Runtime> Target;  // null: nothing to apply now
  bool MarkDirty = false;  // call store::MarkNodeDirty in the same write
};

class Router {
 public:
  virtual ~Router() = default;

  // Returns the runtime of a node, or of this panel for nullopt. Fails for a node that is unknown or
  // disabled.
  virtual Result<std::shared_ptr<Runtime>> RuntimeFor(std::optional<std::int64_t> nodeId) = 0;

  // Returns the inbound's runtime as Target, or sets MarkDirty if its node is disabled, offline or has no
  // runtime.
  virtual Result<PushPlan> NodePushPlan(const Inbound& inbound) = 0;

  // Applies the stored inbound to its protocol server at once, if that is one of this panel's own. Failures
  // are only logged, because the server reconciles by itself later.
  virtual void ApplyLocalServer(std::int64_t inboundId) = 0;
};

}  // namespace runtime
