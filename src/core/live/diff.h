// Computes the API calls that bring a running core to a new configuration without a restart.
#pragma once

#include <optional>

#include "core/config/document.h"

namespace core {

// Only a new process brings the core in step. The text says why. These need a restart, and nothing else does:
//
// - a change in any section but the inbounds, the outbounds, and the rules and balancers of the routing
// - a change of the inbound of the core's API
// - tags of inbounds or outbounds that are missing or not unique
// - another default route while an inbound has a client with a reverse proxy
// - a WireGuard outbound that is changed and keeps its keys, as the core leaves the old tunnel open
// - an inbound that is too large for a call of the core's API, as it is with some 45,000 clients
// - an inbound of XHTTP over HTTP/3 that takes the place of another, on a machine that keeps the core's
//   sockets from the panel (http3_port.h)
// - a core that doesn't answer, or of which nobody knows how far a change has come
// - a client who has left and can't be cut off in any other way (endings.h)
inline constexpr ErrorKind NeedsRestart;

struct UserOp {
  std::string Tag;
  std::string Protocol;
  std::string Email;
  json::object User;  // empty for a removal
};

// An inbound or outbound to add.
struct Handler {
  std::string Tag;
  RawJson Json;
};

// A changed user, inbound or outbound appears both as removed and as added.
struct HotDiff {
  std::vector<std::string> RemovedInboundTags;
  std::vector<Handler> AddedInbounds;
  std::vector<UserOp> RemovedUsers;
  std::vector<UserOp> AddedUsers;
  std::vector<std::string> RemovedOutboundTags;
  std::vector<Handler> AddedOutbounds;
  std::string OldDefaultTag;  // of the outbound that is the default route, if another one is to be it
  std::string NewDefaultTag;  // the core takes the first that is added while it has no default route
  std::optional<RawJson> RoutingConfig;  // the whole section, when its rules or balancers changed

  bool Empty() const;

  // Whether nothing changes except users.
  bool ChangesUsersOnly() const;
};

// Fails with NeedsRestart if the core's API can't make the change.
Result<HotDiff> ComputeHotDiff(const Config& running, const Config& next);

// Returns the changes of the clients of one inbound. Returns nullopt if anything else differs, or if the
// users can't be changed live or are cheaper to replace with the inbound.
std::optional<HotDiff> InboundUserOps(const InboundConfig& old, const InboundConfig& next);

}  // namespace core
