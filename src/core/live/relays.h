// What RelaySync is made of: relays in the running core are checked, replaced in groups while no server can
// use them, and deferred where that fails.
#pragma once

#include <map>

#include "base/threads/context.h"
#include "core/live/server_relays.h"
#include "servers/relay/gate.h"

namespace core {

struct RelayAccount {
  std::string User;
  std::string Pass;

  static std::span<const Field> Fields();
};

// Returns the name of the server that uses the relay, such as "TUIC", for messages.
std::string_view ProtocolBehind(const InboundConfig& relay);

// Returns the accounts of a relay. Fails unless it is a SOCKS inbound on loopback that requires a login, with
// names and passwords that SOCKS5 can carry.
Result<std::vector<RelayAccount>> AccountsOf(const InboundConfig& relay);

// Fails if the core's relay doesn't answer, lacks an account of `relay`, or lets in anybody else. `previous`
// is what it has replaced, or null; accounts that only that one had must be refused.
Result<void> CheckRelay(const Context& context, const InboundConfig& relay, const InboundConfig* previous);

// Inbounds as the core's API takes them, by their JSON.
using BuiltRelays = std::map<std::string, Built>;

// Opens a gate for the users of this relay, which is in the core.
void OpenGate(servers::RelayUpdate update, const InboundConfig& relay,
              const std::vector<RelayAccount>& accounts);

// Whether the changes touch a common port, tag or inbound, and so must succeed or fail together.
bool BelongTogether(const InboundReplacement& a, const InboundReplacement& b);

// Groups the changes that belong together, directly or through others. Keeps their order.
std::vector<RelayChanges> GroupRelayChanges(const RelayChanges& changes);

// A group of changes that belong together. From Stage until its destruction the gates of its ports are shut;
// then they let through what the relays accept that are in the core now.
class RelayGroup {
 public:
  explicit RelayGroup(RelayChanges changes) : changes_(std::move(changes)) {}
  RelayGroup(const RelayGroup&) = delete;
  ~RelayGroup();

  // Replaces the relays and checks the new ones. On failure the previous relays are back, unless the error
  // says otherwise. `built` has all relays of the changes. Takes up to 10 s for the gates, and as long for
  // each check.
  Result<void> Stage(CoreApi& api, servers::RelayGates& gates, const BuiltRelays& built);

  // Restores the previous relays. Does nothing unless the new ones are in the core.
  Result<void> Rollback(CoreApi& api, const BuiltRelays& built);

  const RelayChanges& Changes() const { return changes_; }
  std::string_view Protocol() const;  // see ProtocolBehind

 private:
  Result<void> shut(servers::RelayGates& gates);
  Result<void> restore(CoreApi& api, const BuiltRelays& built);

  const RelayChanges changes_;
  std::map<std::int64_t, servers::RelayUpdate> shut_;  // by port
  std::vector<InboundConfig> present_;  // in the core
  bool isChanged_ = false;
};

// Returns `next` with the running relays in place of those deferred changes. Inbounds on the same addresses
// keep their running form, too.
Config WithDeferredRelays(const Config& running, const Config& next, const RelayChanges& deferred);

// Whether the inbounds have the same tag, or can't listen at the same time.
bool ExcludeEachOther(const InboundConfig& a, const InboundConfig& b);

}  // namespace core
