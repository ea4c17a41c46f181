/*
 * Finds out whether a list of forwarded ports collides with ports that are taken on the same
 * machine. LoadPortConflictContext gathers these with one query, and CheckForwardedPortsConflict
 * needs no database after that, so one context can serve several checks. A port of 0 in the
 * context means that there is none.
 */
#include "store/forwarded_ports.h"

#include "model/forwarded_ports.h"
#include "model/ports.h"

namespace store {
namespace {

// PostgreSQL gives a JSON true as the text 'true', SQLite as the number 1. JSON_VALID comes first
// because JSON_EXTRACT fails on malformed text.
std::string runsInKernel(const db::Handle& handle) {
  return handle.IsPostgres() ? "(settings::jsonb #>> '{server,kernelMode}') = 'true'"
                             : "JSON_VALID(settings) AND JSON_EXTRACT(settings, '$.server.kernelMode') = 1";
}

// Returns 0 if the inbound has no relay. The kernel mode matters for amneziawg alone.
std::int64_t relayPortOf(const std::string& protocol, std::int64_t inboundId, bool inKernel) {
  if (protocol == "tuic") return TuicRelayPort(inboundId);
  return protocol == "amneziawg" && !inKernel ? AmneziaWGRelayPort(inboundId) : 0;
}

}  // namespace

Result<PortConflictContext> LoadPortConflictContext(db::Handle& handle, std::optional<std::int64_t> nodeId,
                                                    std::int64_t webPort) {
  // The CASE keeps the settings of other protocols from being read as JSON.
  const auto rows = TRY((handle.Query<std::int64_t, std::string, std::int64_t, std::string, bool>(
      "SELECT id, CASE WHEN remark = '' THEN tag ELSE remark END, port, protocol, "
      "CASE WHEN protocol = 'amneziawg' THEN " +
          runsInKernel(handle) +
          " ELSE FALSE END FROM inbounds WHERE enable = ? AND COALESCE(node_id, 0) = ? ORDER BY id",
      true, nodeId.value_or(0))));
  // The panel's port and the relays are not on a node, so both stay 0 for one.
  PortConflictContext context{.WebPort = nodeId ? 0 : webPort};
  for (const auto& [id, name, port, protocol, inKernel] : rows)
    context.Inbounds.push_back({.Id = id,
                                .Name = name,
                                .Port = port,
                                .RelayPort = nodeId ? 0 : relayPortOf(protocol, id, inKernel)});
  return context;
}

// Returns the first conflict in words, or "" if there is none. An inbound's own port is tested
// before its relay port.
std::string CheckForwardedPortsConflict(const PortConflictContext& context, std::string_view forwardedPorts) {
  const ForwardedPorts ports(forwardedPorts);
  if (ports.ExceedCap()) return fmt::format("more than {} forwarded ports", ForwardedPorts::Cap);
  if (ports.Include(context.WebPort)) return fmt::format("the panel's own port ({})", context.WebPort);
  for (const auto& inbound : context.Inbounds) {
    if (ports.Include(inbound.Port))
      return fmt::format("inbound '{}' (#{}, port {})", inbound.Name, inbound.Id, inbound.Port);
    if (ports.Include(inbound.RelayPort))
      return fmt::format("inbound '{}' (#{})'s own SOCKS5 relay port ({})", inbound.Name, inbound.Id,
                         inbound.RelayPort);
  }
  return "";
}

}  // namespace store
