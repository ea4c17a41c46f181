// What listens on the ports that an inbound wants: other inbounds of the same host, the panel itself, the
// loopback ports behind TUIC and AmneziaWG inbounds, and ports that AmneziaWG clients forward.
//
// An inbound holds its port also while it is switched off. Those of two hosts never meet.
#pragma once

#include "model/inbounds/inbound.h"
#include "model/ports.h"
#include "store/panel/settings.h"
#include "store/writer.h"

namespace store {

// What listens on this host beside inbounds, all of it on TCP.
struct BuiltInPort {
  std::string Tag;
  std::int64_t Port = 0;
  std::string Listen;
};
using BuiltInPorts = std::vector<BuiltInPort>;

// Reads the settings, so call it before a write begins.
Result<BuiltInPorts> GetBuiltInPorts(const Settings& settings);

// Their error says what is in the way. An inbound that has no row yet has the id 0; after its insertion the
// second looks at the ports that follow from the id. `settings` are the inbound's, with or without clients.
Result<void> CheckPortConflict(db::Handle& handle, const Inbound& inbound, const json::value& settings,
                               const BuiltInPorts& ports);
Result<void> CheckRelayConflict(db::Handle& handle, const Inbound& inbound, const json::value& settings);

// Whether another inbound of this panel has the port, itself or for the way of MTProto into the core.
Result<bool> IsPortOfAnotherInbound(db::Handle& handle, std::int64_t inboundId, std::int64_t port);

// Which ports of a host can't be forwarded to clients of AmneziaWG inbounds, since something listens there.
struct PortConflictContext {
  struct Holder {
    std::int64_t Id = 0;
    std::string Name;
    std::int64_t Port = 0;
    std::int64_t RelayPort = 0;  // 0 for none
  };
  std::int64_t WebPort = 0;
  std::vector<Holder> Inbounds;
};

// Of a node, or of this panel, which listens on the web port itself.
Result<PortConflictContext> LoadPortConflictContext(db::Handle& handle, std::optional<std::int64_t> nodeId,
                                                    std::int64_t webPort);

// Says what the first conflict is, "" when there is none.
std::string CheckForwardedPortsConflict(const PortConflictContext& context, std::string_view forwardedPorts);

}  // namespace store
