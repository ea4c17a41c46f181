/*
 * Collects the ports that the enabled inbounds of one machine hold, and tests a list of forwarded
 * ports against them. Loading is separate from checking, so one loaded context can serve many
 * lists without another query. The check returns at the first conflict: the size of the list, then
 * the web port, then the inbounds by id, each with its own port before its relay port.
 */
#include "store/inbounds/forwarded_ports.h"

#include "model/inbounds/settings.h"
#include "model/ports.h"
#include "model/protocols/forwarded_ports.h"

namespace store {

Result<PortConflictContext> LoadPortConflictContext(db::Handle& handle, std::optional<std::int64_t> nodeId,
                                                    std::int64_t webPort) {
  const auto rows = TRY((handle.Query<std::int64_t, std::string, std::int64_t, std::string, std::string>(
      "SELECT id, CASE WHEN remark = '' THEN tag ELSE remark END, port, protocol, "
      "CASE WHEN protocol = 'amneziawg' THEN settings END "
      "FROM inbounds WHERE enable = ? AND COALESCE(node_id, 0) = ? ORDER BY id",
      true, nodeId.value_or(0))));
  PortConflictContext context{.WebPort = nodeId ? 0 : webPort};
  for (const auto& [id, name, port, protocol, settings] : rows) {
    // Relay ports are counted only for inbounds of this panel that don't run in the kernel. For a
    // node they stay 0, as the web port does.
    const bool hasRelay = !nodeId && !RunsInKernel(protocol, SettingsWithoutClients(settings));
    context.Inbounds.push_back(
        {.Id = id, .Name = name, .Port = port, .RelayPort = hasRelay ? RelayPort(protocol, id) : 0});
  }
  return context;
}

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
