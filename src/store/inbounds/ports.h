// Port conflicts. A port that an inbound listens on, or that an AmneziaWG client wants forwarded, may be
// taken by another inbound, by the panel itself, by the relay of a TUIC or AmneziaWG inbound, or by a
// forwarded port.
//
// Only inbounds on the same machine, this panel's or one node's, can conflict.
#pragma once

#include "db/handle.h"
#include "model/inbounds/inbound.h"
#include "model/ports.h"
#include "store/panel/settings.h"

namespace store {

// A TCP port of this machine that the panel or the core uses for itself.
struct BuiltInPort {
  std::string Tag;
  std::int64_t Port = 0;
  std::string Listen;
};
using BuiltInPorts = std::vector<BuiltInPort>;

inline constexpr std::int64_t UsualAmneziaWGEgressPort = 64900;

// Reads the panel's settings, so call it before a write begins. The AmneziaWG outbounds are reached through
// `egressPort`.
Result<BuiltInPorts> GetBuiltInPorts(const Settings& settings, std::int64_t egressPort);

// Fails, naming the holder, if the inbound's port or its relay port is taken. Disabled inbounds keep their
// ports. `settings` are the inbound's, with or without its entries. An inbound that has no row yet has the id
// 0, and no relay port.
Result<void> CheckPortConflict(db::Handle& handle, const Inbound& inbound, const json::value& settings,
                               const BuiltInPorts& ports);

inline constexpr ErrorKind RelayPortTaken;

// Checks only the relay port, which is derived from the inbound's id. Fails with RelayPortTaken if another id
// may do. Call it after inserting a new inbound.
Result<void> CheckRelayConflict(db::Handle& handle, const Inbound& inbound, const json::value& settings);

// Whether another inbound of this panel listens on the port or has it as its MTProto relay port.
Result<bool> IsPortOfAnotherInbound(db::Handle& handle, std::int64_t inboundId, std::int64_t port);

// The ports of one machine that are in use, and so can't be forwarded to AmneziaWG clients.
struct PortsInUse {
  struct Holder {
    std::int64_t Id = 0;
    std::string Name;
    std::int64_t Port = 0;
    std::int64_t RelayPort = 0;  // 0 for none
  };
  BuiltInPorts BuiltIn;  // none on a node
  std::vector<Holder> Inbounds;  // only enabled ones
};

// Loads the ports in use on a node or, if `nodeId` is nullopt, on this machine, which has the built-in ones
// too.
Result<PortsInUse> GetPortsInUse(db::Handle& handle, std::optional<std::int64_t> nodeId,
                                 const BuiltInPorts& builtIn);

// Returns a description of the first conflict of a list such as "80, 2000-2050", or "" if there is none.
std::string FindForwardConflict(const PortsInUse& inUse, std::string_view forwardedPorts);

}  // namespace store
