// What turns a running core into the one that a new configuration describes, without a restart.
#pragma once

#include <optional>

#include "core/config/document.h"
#include "core/live/tuic_relays.h"

namespace core {

struct UserOp {
  std::string Tag;
  std::string Protocol;
  std::string Email;
  json::object User;  // only of those to add
};

// An inbound or outbound to add.
struct Handler {
  std::string Tag;
  RawJson Json;
};

struct HotDiff {
  RelayChanges TuicRelayChanges;
  std::vector<std::string> RemovedInboundTags;
  std::vector<Handler> AddedInbounds;
  std::vector<UserOp> RemovedUsers;
  std::vector<UserOp> AddedUsers;
  std::vector<UserOp> DroppedClients;  // leave an inbound that stays
  std::vector<std::string> RemovedOutboundTags;
  std::vector<Handler> AddedOutbounds;
  std::optional<RawJson> RoutingConfig;  // the whole section, when its rules or balancers changed

  bool Empty() const;
  bool ChangesUsersOnly() const;  // and relays
  bool DropsUsers() const;  // somebody is removed and not added back
};

// Absent when only a restart will do.
std::optional<HotDiff> ComputeHotDiff(const Config& running, const Config& next);

// The same for the clients of one inbound alone; absent when more than they changed.
std::optional<HotDiff> InboundUserOps(const InboundConfig& old, const InboundConfig& next);

}  // namespace core
