/*
 * Decides whether an inbound can have its port on its machine, which is a node or this panel, and
 * which ports of a machine can't be forwarded. CheckPortConflict turns the inbound into a Wanted,
 * loads the machine's other inbounds once as Neighbours and runs its checks in turn; the first
 * failure is returned. Neighbours carry no settings, so a check queries them only where it needs
 * them. The result of GetBuiltInPorts is handed to CheckPortConflict and GetPortsInUse, and that
 * of GetPortsInUse to FindForwardConflict, which needs no database.
 */
#include "store/inbounds/ports.h"

#include "base/json/json_members.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/protocols/forwarded_ports.h"
#include "model/protocols/tunnel_clients.h"
#include "store/panel/listening.h"

namespace store {
namespace {

// Taken when the core's configuration template can't be read or has no inbound tagged "api" with a
// positive port.
constexpr std::int64_t usualApiPort = 62789;
const Bind loopback{.Listen = "127.0.0.1"};

// Another inbound on the same machine. Its settings may be large, so they are read only when needed.
struct Neighbour {
  // Stays 0 for a built-in port, which checkBuiltIn reports as a Neighbour that has only a tag.
  std::int64_t Id = 0;
  std::string Remark;
  std::string Tag;
  std::string Listen;
  std::int64_t Port = 0;
  std::string Protocol;
  // Null if the stored text isn't valid JSON.
  json::value Stream;

  Bind At() const { return {.Listen = Listen, .V6Only = StreamV6Only(Stream)}; }
};
using Neighbours = std::vector<Neighbour>;

struct Wanted {
  Wanted(const Inbound& inbound, const json::value& settings)
      : Stored(inbound),
        Stream(ParseJson(inbound.StreamSettings.Text).value_or(nullptr)),
        InKernel(RunsInKernel(inbound.Protocol, settings)),
        Uses(InboundTransports(inbound.Protocol, Stream, settings)),
        At{.Listen = inbound.Listen, .V6Only = StreamV6Only(Stream)} {}

  bool IsLocal() const { return !Stored.NodeID; }
  bool MeetsLoopback() const { return IsLocal() && ListenOverlaps(At, loopback); }

  // Refers to the caller's inbound, which must outlive this object.
  const Inbound& Stored;
  // Must stay above Uses and At: members are initialised in the order of their declaration, and
  // both read it.
  const json::value Stream;
  const bool InKernel;
  // Transports as a bit mask, so that `&` gives those that two inbounds share.
  const unsigned Uses;
  const Bind At;
};

Result<std::string> settingsOf(db::Handle& handle, const Neighbour& inbound) {
  auto texts = TRY(handle.Query<std::string>("SELECT settings FROM inbounds WHERE id = ?", inbound.Id));
  return texts.empty() ? "" : std::move(texts[0]);
}

Result<bool> isInKernel(db::Handle& handle, const Neighbour& inbound) {
  // Answers for every other protocol without a query.
  if (inbound.Protocol != "amneziawg") return false;
  return RunsInKernel(inbound.Protocol, SettingsWithoutClients(TRY(settingsOf(handle, inbound))));
}

// Disabled inbounds are included, unlike in GetPortsInUse, so they keep their ports. An inbound
// that isn't stored yet has id 0, and the condition on the id then leaves nobody out.
Result<Neighbours> neighboursOf(db::Handle& handle, const Inbound& inbound) {
  Neighbours neighbours;
  for (auto& [id, remark, tag, listen, port, protocol, stream] :
       TRY((handle.Query<std::int64_t, std::string, std::string, std::string, std::int64_t, std::string,
                         std::string>(
           "SELECT id, remark, tag, listen, port, protocol, stream_settings FROM inbounds "
           "WHERE id <> ? AND COALESCE(node_id, 0) = ? ORDER BY id",
           inbound.Id, inbound.NodeID.value_or(0)))))
    neighbours.push_back({id, std::move(remark), std::move(tag), std::move(listen), port, std::move(protocol),
                          ParseJson(stream).value_or(nullptr)});
  return neighbours;
}

const std::string& bareNameOf(const Neighbour& holder) {
  return holder.Remark.empty() ? holder.Tag : holder.Remark;
}

std::string nameOf(const Neighbour& holder) {
  const std::string& name = bareNameOf(holder);
  // Gives 'home' (#7) for inbound 7 with the remark "home", #7 if it has neither remark nor tag,
  // and 'api' for the built-in port of that tag.
  if (name.empty()) return fmt::format("#{}", holder.Id);
  return holder.Id > 0 ? fmt::format("'{}' (#{})", name, holder.Id) : fmt::format("'{}'", name);
}

enum class PortKind { Own, Relay };

Result<void> taken(PortKind kind, std::int64_t port, unsigned transports, const Neighbour& holder,
                   const std::string& listen) {
  const std::string text =
      fmt::format("port {} ({}) already used by inbound {} on {}\n", port, TransportTagSuffix(transports),
                  nameOf(holder), IsAnyListen(listen) ? "*" : listen);
  // A relay port follows from protocol and id and isn't entered by anyone, so its conflict is
  // reported as an error of its own kind and not at the "port" field.
  if (kind == PortKind::Relay) return FailAs(RelayPortTaken, "relay {}", text);
  return FailAt({"port", "taken", bareNameOf(holder)}, "{}", text);
}

// Whether the inbound's way into the core is at the port.
Result<bool> hasRelayAt(db::Handle& handle, const Neighbour& inbound, std::int64_t port) {
  // An MTProto inbound has this port in its settings, so they must be read each time. For the
  // others it is computed, and the settings are read only if the number matches.
  if (inbound.Protocol == "mtproto")
    return RouteXrayPort(SettingsWithoutClients(TRY(settingsOf(handle, inbound)))) == port;
  return RelayPort(inbound.Protocol, inbound.Id) == port && !TRY(isInKernel(handle, inbound));
}

// Returns the first inbound whose relay has the port, or null.
Result<const Neighbour*> findRelay(db::Handle& handle, const Neighbours& neighbours, std::int64_t port) {
  // Port 0 is skipped, since inbounds without a relay also have 0 and would match.
  for (const Neighbour& other : neighbours)
    if (port && TRY(hasRelayAt(handle, other, port))) return &other;
  return nullptr;
}

Result<void> checkBuiltIn(const Wanted& wanted, const BuiltInPorts& ports) {
  // The built-in ports are TCP listeners of this panel, so inbounds on nodes and those without TCP
  // can't collide with them.
  if (!wanted.IsLocal() || !(wanted.Uses & Tcp)) return {};
  for (const BuiltInPort& port : ports)
    if (port.Port == wanted.Stored.Port && ListenOverlaps(wanted.At, {.Listen = port.Listen}))
      return taken(PortKind::Own, port.Port, Tcp, {.Tag = port.Tag}, port.Listen);
  return {};
}

Result<void> checkRelaysOfOthers(db::Handle& handle, const Wanted& wanted, const Neighbours& neighbours) {
  if (!wanted.MeetsLoopback()) return {};
  if (const Neighbour* other = TRY(findRelay(handle, neighbours, wanted.Stored.Port)))
    return taken(PortKind::Own, wanted.Stored.Port, wanted.Uses, *other, loopback.Listen);
  return {};
}

Result<void> checkForwarded(db::Handle& handle, const Wanted& wanted, const Neighbours& neighbours) {
  for (const Neighbour& other : neighbours) {
    if (other.Protocol != "amneziawg") continue;
    // The clients hold the forwarded ports, so here the settings are needed in full. The address
    // of the wanted inbound plays no part: a forwarded port counts as taken on all of them.
    const json::value settings = ParseJson(TRY(settingsOf(handle, other)), OneBlock()).value_or(nullptr);
    if (const json::value* client = FindPortForwarder(settings, wanted.Stored.Port))
      return FailAt({"port"}, "port {} ({}) already forwarded on inbound {} on * by its client {}\n",
                    wanted.Stored.Port, TransportTagSuffix(wanted.Uses), nameOf(other),
                    FindText(*client, "email"));
  }
  return {};
}

// Unix sockets and tun devices have port 0, so there only the same path is a conflict.
bool collide(const Wanted& wanted, const Neighbour& other) {
  if (other.Port != wanted.Stored.Port) return false;
  return other.Port ? ListenOverlaps(wanted.At, other.At())
                    : other.Listen == wanted.At.Listen && !IsAnyListen(other.Listen);
}

Result<void> checkSamePort(db::Handle& handle, const Wanted& wanted, const Neighbours& neighbours) {
  for (const Neighbour& other : neighbours) {
    if (!collide(wanted, other)) continue;
    const json::value settings = SettingsWithoutClients(TRY(settingsOf(handle, other)));
    // Equal ports are a conflict only if a transport is shared: an inbound that uses just UDP can
    // have the port of one that uses just TCP. The message names the shared transports.
    if (const unsigned shared = wanted.Uses & InboundTransports(other.Protocol, other.Stream, settings))
      return taken(PortKind::Own, other.Port, shared, other, other.Listen);
  }
  return {};
}

// Checks the inbound's relay port against its own port and against all other inbounds.
Result<void> checkOwnRelay(db::Handle& handle, const Wanted& wanted, const Neighbours& neighbours) {
  const Inbound& inbound = wanted.Stored;
  const std::int64_t relay = RelayPort(inbound.Protocol, inbound.Id);
  // Without an id there is no relay port to test yet. CheckRelayConflict can run this check alone
  // once the inbound has one.
  if (inbound.Id <= 0 || !relay || !wanted.IsLocal() || wanted.InKernel) return {};
  const bool isTunnel = inbound.Protocol == "amneziawg";
  if (relay == inbound.Port && wanted.MeetsLoopback())
    return FailAs(
        RelayPortTaken,
        "{0} port {1} is inbound #{2}'s own SOCKS5 relay port on 127.0.0.1; choose a different {0} port\n",
        isTunnel ? "WireGuard" : ProtocolOf(inbound.Protocol).OwnServer, relay, inbound.Id);
  if (const Neighbour* other = TRY(findRelay(handle, neighbours, relay)))
    return taken(PortKind::Relay, relay, Tcp, *other, loopback.Listen);
  for (const Neighbour& other : neighbours) {
    if (other.Port != relay || !ListenOverlaps(other.At(), loopback)) continue;
    // For an AmneziaWG inbound, a neighbour that runs in the kernel may have the relay's number as
    // its port. In all other cases a neighbour there is a conflict, whatever its transports.
    if (!isTunnel || !TRY(isInKernel(handle, other)))
      return taken(PortKind::Relay, relay, Tcp, other, other.Listen);
  }
  return {};
}

std::int64_t apiPortIn(const std::string& config) {
  const json::value read = ParseJson(config).value_or(nullptr);
  // The first inbound with the tag "api" and a positive port decides; one with the tag but no
  // usable port is passed over.
  for (const json::value& inbound : Elements(read, "inbounds"))
    if (const std::int64_t port = PositiveInteger(inbound, "port"); port && FindText(inbound, "tag") == "api")
      return port;
  return usualApiPort;
}

}  // namespace

Result<BuiltInPorts> GetBuiltInPorts(const Settings& settings, std::int64_t egressPort) {
  const AllSetting all = TRY(settings.GetAllSetting());
  // The two internal ports are bound to loopback, while the listeners added below bring their own
  // addresses.
  BuiltInPorts ports{{"api", apiPortIn(TRY(settings.GetXrayConfigTemplate())), loopback.Listen},
                     {"amneziawg-egress", egressPort, loopback.Listen}};
  for (const WantedListener& own : ListenersOf(all, settings.PanelPort(all)))
    ports.push_back({own.Server, own.Port, own.Listen});
  return ports;
}

Result<void> CheckPortConflict(db::Handle& handle, const Inbound& inbound, const json::value& settings,
                               const BuiltInPorts& ports) {
  const Wanted wanted(inbound, settings);
  const Neighbours neighbours = TRY(neighboursOf(handle, inbound));
  // The order settles which conflict is reported if there are several. The built-in ports come
  // first and need no settings from the database.
  TRY(checkBuiltIn(wanted, ports));
  TRY(checkRelaysOfOthers(handle, wanted, neighbours));
  TRY(checkOwnRelay(handle, wanted, neighbours));
  TRY(checkForwarded(handle, wanted, neighbours));
  return checkSamePort(handle, wanted, neighbours);
}

Result<void> CheckRelayConflict(db::Handle& handle, const Inbound& inbound, const json::value& settings) {
  // Both temporaries live until the check has returned, so the pointers into the neighbours stay
  // valid.
  return checkOwnRelay(handle, Wanted(inbound, settings), TRY(neighboursOf(handle, inbound)));
}

Result<bool> IsPortOfAnotherInbound(db::Handle& handle, std::int64_t inboundId, std::int64_t port) {
  for (const auto& [own, settings] : TRY((handle.Query<std::int64_t, std::string>(
           "SELECT port, CASE WHEN protocol = 'mtproto' THEN settings END FROM inbounds "
           "WHERE node_id IS NULL AND id <> ?",
           inboundId))))
    if (own == port || RouteXrayPort(SettingsWithoutClients(settings)) == port) return true;
  return false;
}

Result<PortsInUse> GetPortsInUse(db::Handle& handle, std::optional<std::int64_t> nodeId,
                                 const BuiltInPorts& builtIn) {
  const auto rows = TRY((handle.Query<std::int64_t, std::string, std::int64_t, std::string, std::string>(
      "SELECT id, CASE WHEN remark = '' THEN tag ELSE remark END, port, protocol, "
      "CASE WHEN protocol = 'amneziawg' THEN settings END "
      "FROM inbounds WHERE enable = ? AND COALESCE(node_id, 0) = ? ORDER BY id",
      true, nodeId.value_or(0))));
  // The built-in ports are listeners of this panel, so they don't restrict what a node can
  // forward.
  PortsInUse inUse{.BuiltIn = nodeId ? BuiltInPorts() : builtIn};
  for (const auto& [id, name, port, protocol, settings] : rows) {
    const bool hasRelay = !nodeId && !RunsInKernel(protocol, SettingsWithoutClients(settings));
    inUse.Inbounds.push_back(
        {.Id = id, .Name = name, .Port = port, .RelayPort = hasRelay ? RelayPort(protocol, id) : 0});
  }
  return inUse;
}

std::string FindForwardConflict(const PortsInUse& inUse, std::string_view forwardedPorts) {
  const ForwardedPorts ports(forwardedPorts);
  // The size of the list is tested first, so a list over the cap is refused even if none of its
  // ports is in use.
  if (ports.ExceedCap()) return fmt::format("more than {} forwarded ports", ForwardedPorts::Cap);
  for (const auto& [tag, port, listen] : inUse.BuiltIn)
    if (ports.Include(port))
      return tag == "panel" ? fmt::format("the panel's own port ({})", port)
                            : fmt::format("the panel's internal port '{}' ({})", tag, port);
  for (const auto& inbound : inUse.Inbounds) {
    if (ports.Include(inbound.Port))
      return fmt::format("inbound '{}' (#{}, port {})", inbound.Name, inbound.Id, inbound.Port);
    if (ports.Include(inbound.RelayPort))
      return fmt::format("inbound '{}' (#{})'s own SOCKS5 relay port ({})", inbound.Name, inbound.Id,
                         inbound.RelayPort);
  }
  return "";
}

}  // namespace store
