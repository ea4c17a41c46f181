// The gRPC client for the running core, which listens on the loopback port of its inbound "api".
//
// Calls block, for at most 10 s unless noted otherwise. If the core hangs, they fail with Unanswered: the
// first after 2 s, and the others at once until Answers or WaitUntilReady has found it awake. Errors carry
// the core's own message; classify them with the error kinds and predicates at the end of this file.
// Thread-safe.
#pragma once

#include <chrono>
#include <memory>

#include "base/json/fields.h"
#include "core/program/loader.h"

namespace core {

struct BalancerInfo {
  std::string Tag;
  std::string Override;  // the outbound that it is forced to use; "" for none
  std::vector<std::string> Selected;  // the outbounds that its strategy currently prefers
};

struct RouteTestRequest {
  std::string InboundTag;
  std::string Domain;
  std::string IP;
  std::int64_t Port = 0;
  std::string Network;
  std::string Protocol;
  std::string Email;
};

struct RouteTestResult {
  bool Matched = false;
  std::string OutboundTag;
  std::vector<std::string> GroupTags;

  static std::span<const Field> Fields();
};

struct Counter {
  std::string Name;  // "user>>>EMAIL>>>traffic>>>uplink"
  std::int64_t Value = 0;
};

struct OnlineUser {
  struct Ip {
    std::string Address;
    std::int64_t LastSeen = 0;  // Unix seconds
  };

  std::string Email;
  std::vector<Ip> Ips;
};

// A user who joins an inbound or leaves it.
struct UserOp {
  std::string Tag;
  std::string Protocol;
  std::string Email;
  json::object User;  // has "email" and the fields that BuildUserAccount reads; empty if he leaves
};

class CoreApi {
 public:
  // Fails only for an invalid port. The connection is made lazily, by the first call.
  static Result<std::shared_ptr<CoreApi>> Connect(std::int64_t port);

  virtual ~CoreApi() = default;

  // Waits up to `time` for the connection, and returns whether it was established.
  virtual bool WaitUntilReady(std::chrono::milliseconds time) = 0;

  // Whether the core answers a call within `patience`, which costs it nothing.
  virtual bool Answers(std::chrono::milliseconds patience) = 0;

  virtual Result<void> AddInbound(const Built& inbound) = 0;
  virtual Result<void> DelInbound(const std::string& tag) = 0;
  virtual Result<void> AddOutbound(const Built& outbound) = 0;
  virtual Result<void> DelOutbound(const std::string& tag) = 0;

  // Adds balancers, and rules after those that are there. Fails if one of their tags exists already, and then
  // adds no rule. Times out after 2 minutes, as thousands of domains take seconds.
  virtual Result<void> AddRules(const Built& routing) = 0;

  // Does nothing if there is no such rule.
  virtual Result<void> RemoveRule(const std::string& ruleTag) = 0;

  // Adds users in any order, so none may occur twice, and returns how each addition has ended. Does nothing
  // for a protocol without accounts.
  virtual std::vector<Result<void>> AddUsers(std::span<const UserOp> users) = 0;

  // Like AddUsers. The users' open connections are not closed. Times out after 5 s.
  virtual std::vector<Result<void>> RemoveUsers(std::span<const UserOp> users) = 0;

  Result<void> AddUser(const std::string& protocol, const std::string& tag, const json::object& user);
  Result<void> RemoveUser(const std::string& tag, const std::string& email);

  // Returns all counters without resetting them. `patience` is the timeout.
  virtual Result<std::vector<Counter>> QueryStats(std::chrono::milliseconds patience) = 0;

  // Returns the users that are online. Older cores fail with Unimplemented.
  virtual Result<std::vector<OnlineUser>> GetUsersStats() = 0;

  virtual Result<BalancerInfo> GetBalancerInfo(const std::string& tag) = 0;

  // Forces a balancer to use the outbound `target`; "" clears the override.
  virtual Result<void> SetBalancerTarget(const std::string& tag, const std::string& target) = 0;

  // Returns where the core would route a connection. It is no error if no rule matches.
  virtual Result<RouteTestResult> TestRoute(const RouteTestRequest& request) = 0;
};

inline constexpr ErrorKind Unimplemented;  // this version of the core lacks the call
inline constexpr ErrorKind Unavailable;  // there is no connection to the core
inline constexpr ErrorKind Unanswered;  // the call timed out

// Whether the inbound, outbound or user that a call named doesn't exist.
bool IsMissingHandlerErr(const Error& error);

// Whether the user doesn't exist, although its inbound does.
bool IsMissingUserErr(const Error& error);

// Whether an inbound or outbound with this tag exists already.
bool IsExistingTagErr(const Error& error);

// Whether the inbound has a user with this email already.
bool IsUserExistsErr(const Error& error);

}  // namespace core
