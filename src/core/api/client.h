// Calls to the running core, on the loopback port of its inbound "api".
//
// Each call has a deadline of its own. The core's error texts come back unchanged; the functions below tell
// them apart. Any thread may use a client.
#pragma once

#include <chrono>
#include <memory>

#include "base/fields.h"
#include "core/program/loader.h"

namespace core {

struct BalancerInfo {
  std::string Tag;
  std::string Override;  // the outbound it is forced to
  std::vector<std::string> Selected;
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
  std::string Email;
  std::vector<std::pair<std::string, std::int64_t>> Ips;  // with the second it was last seen
};

class CoreApi {
 public:
  // Contacts nobody yet: a core that is not there shows at the first call.
  static Result<std::shared_ptr<CoreApi>> Connect(std::int64_t port);
  virtual ~CoreApi() = default;

  // Whether the core answers within the time.
  virtual bool WaitUntilReady(std::chrono::milliseconds time) = 0;

  virtual Result<void> AddInbound(const Built& inbound) = 0;
  virtual Result<void> DelInbound(const std::string& tag) = 0;
  virtual Result<void> AddOutbound(const Built& outbound) = 0;
  virtual Result<void> DelOutbound(const std::string& tag) = 0;
  virtual Result<void> ApplyRoutingConfig(const Built& routing) = 0;

  // The user is an account in the core's form: email, id, password, flow ... by protocol.
  virtual Result<void> AddUser(const std::string& protocol, const std::string& tag,
                               const json::object& user) = 0;
  virtual Result<void> RemoveUser(const std::string& tag, const std::string& email) = 0;

  virtual Result<std::vector<Counter>> QueryStats(std::chrono::milliseconds patience) = 0;
  virtual Result<std::vector<OnlineUser>> GetUsersStats() = 0;

  virtual Result<BalancerInfo> GetBalancerInfo(const std::string& tag) = 0;
  virtual Result<void> SetBalancerTarget(const std::string& tag, const std::string& target) = 0;
  virtual Result<RouteTestResult> TestRoute(const RouteTestRequest& request) = 0;
};

inline constexpr ErrorKind Unimplemented;  // this core doesn't know the call
inline constexpr ErrorKind Unavailable;  // the connection is gone
inline constexpr ErrorKind Unanswered;  // until the call's deadline

bool IsMissingHandlerErr(const Error& error);
bool IsMissingUserErr(const Error& error);
bool IsExistingTagErr(const Error& error);
bool IsUserExistsErr(const Error& error);

}  // namespace core
