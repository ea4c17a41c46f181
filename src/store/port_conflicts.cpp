/*
 * Looks for a reason why an inbound can't have its port and returns it as a text, which is empty
 * if there is none. The inbound is parsed once into a Wanted, while the others of its host are
 * loaded as Neighbours without their settings, which the checks fetch by id where the answer
 * depends on them. FindPortConflict runs these checks in a fixed order and stops at the first hit,
 * so the order decides which message is shown. FindRelayConflict runs just the check of the
 * inbound's own relay port.
 */
#include "store/port_conflicts.h"

#include "model/forwarded_ports.h"
#include "store/client_lookups.h"

namespace store {
namespace {

constexpr std::int64_t usualApiPort = 62789;
constexpr std::int64_t amneziaWGEgressPort = 64900;
// Relay ports are compared at this address, so just inbounds whose own address overlaps it can
// clash with them.
const Bind loopback{.Listen = "127.0.0.1"};

// An inbound of the same host. Its settings may be large, so they are read only where they tell something.
struct Neighbour {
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

// The inbound to be checked. It keeps a reference to the inbound, which must outlive it. Text that
// isn't valid JSON becomes null instead of an error.
struct Wanted {
  explicit Wanted(const Inbound& inbound)
      : Stored(inbound),
        Stream(ParseJson(inbound.StreamSettings.Text).value_or(nullptr)),
        Settings(ParseJson(inbound.Settings.Text, OneBlock()).value_or(nullptr)),
        Uses(InboundTransports(inbound.Protocol, Stream, Settings)),
        At{.Listen = inbound.Listen, .V6Only = StreamV6Only(Stream)} {}

  bool IsLocal() const { return !Stored.NodeID; }
  // Relay ports count for this machine alone, so an inbound on a node can't meet one, whatever its
  // address.
  bool MeetsLoopback() const { return IsLocal() && ListenOverlaps(At, loopback); }

  // The order of these fields matters: they are initialized in it, and Uses is computed from
  // Stream and Settings.
  const Inbound& Stored;
  const json::value Stream;
  const json::value Settings;
  const unsigned Uses;
  const Bind At;
};

// Just a literal true counts. A missing server or kernelMode means no.
bool isInKernel(const json::value& settings) {
  const json::object* server = FindObject(settings, "server");
  const json::value* kernel = server ? server->if_contains("kernelMode") : nullptr;
  return kernel && *kernel == true;
}

// Gives null both for an inbound that is gone and for settings that can't be parsed, so that one
// bad row doesn't stop the check. Database errors are passed on.
Result<json::value> settingsOf(db::Handle& handle, std::int64_t inboundId) {
  const auto texts = TRY(handle.Query<std::string>("SELECT settings FROM inbounds WHERE id = ?", inboundId));
  return texts.empty() ? json::value() : ParseJson(texts[0], OneBlock()).value_or(nullptr);
}

// Rows whose node_id is NULL or 0 count as one host. The inbound's own row is left out, or saving
// it unchanged would conflict with itself. Due to the order by id, a check that finds several
// holders names the one with the lowest id.
Result<std::vector<Neighbour>> neighboursOf(db::Handle& handle, const Inbound& inbound) {
  std::vector<Neighbour> neighbours;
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

// Id 0 stands for a built-in port, which has no row. So the tag "panel" alone gives 'panel', while
// an inbound 7 without a remark but with the tag "a" gives 'a' (#7), and without both #7.
std::string nameOf(const Neighbour& holder) {
  const std::string& name = holder.Remark.empty() ? holder.Tag : holder.Remark;
  if (name.empty()) return fmt::format("#{}", holder.Id);
  return holder.Id > 0 ? fmt::format("'{}' (#{})", name, holder.Id) : fmt::format("'{}'", name);
}

enum class PortKind { Own, Relay };

std::string taken(PortKind kind, std::int64_t port, unsigned transports, const Neighbour& holder,
                  const std::string& listen) {
  return fmt::format("{} {} ({}) already used by inbound {} on {}",
                     kind == PortKind::Relay ? "relay port" : "port", port, TransportTagSuffix(transports),
                     nameOf(holder), IsAnyListen(listen) ? "*" : listen);
}

// 0 for an inbound without a way into the core of this kind.
Result<std::int64_t> relayPortOf(db::Handle& handle, const std::string& protocol, std::int64_t id) {
  if (protocol == "tuic") return TuicRelayPort(id);
  // The settings are queried for amneziawg alone, as the comparison before them ends the condition
  // for other protocols.
  if (protocol != "amneziawg" || isInKernel(TRY(settingsOf(handle, id)))) return 0;
  return AmneziaWGRelayPort(id);
}

std::string builtIn(const Wanted& wanted, const BuiltInPorts& ports) {
  // Built-in ports are held on this machine and by TCP, so inbounds on nodes and those without TCP
  // can share the number.
  if (!wanted.IsLocal() || !(wanted.Uses & Tcp)) return "";
  for (const BuiltInPort& port : ports)
    if (port.Port == wanted.Stored.Port && ListenOverlaps(wanted.At, {.Listen = port.Listen}))
      return taken(PortKind::Own, port.Port, Tcp, {.Tag = port.Tag}, port.Listen);
  return "";
}

Result<std::string> relayOfAnother(db::Handle& handle, const Wanted& wanted,
                                   const std::vector<Neighbour>& neighbours) {
  if (!wanted.MeetsLoopback()) return "";
  // With the protocols in the outer loop, an amneziawg inbound is named before a tuic one even if
  // its id is higher.
  for (const std::string_view protocol : {"amneziawg", "tuic"})
    for (const Neighbour& other : neighbours)
      if (other.Protocol == protocol &&
          TRY(relayPortOf(handle, other.Protocol, other.Id)) == wanted.Stored.Port)
        return taken(PortKind::Own, wanted.Stored.Port, wanted.Uses, other, loopback.Listen);
  return "";
}

// Only who can connect has ports forwarded.
std::string forwarder(const json::value& settings, std::int64_t port) {
  if (isInKernel(settings) || !FindObject(settings, "server")) return "";
  for (const json::value& client : Elements(settings, "clients")) {
    const json::value* enable = FindMember(client, "enable");
    const json::array* addresses = FindArray(client, "allowedIPs");
    // A client without "enable" counts as disabled. It also needs a public key and at least one
    // address.
    const bool connects = enable && *enable == true && !FindText(client, "publicKey").empty() && addresses &&
                          !addresses->empty();
    if (connects && ForwardedPorts(FindText(client, "forwardedPorts")).Include(port))
      return std::string(FindText(client, "email"));
  }
  return "";
}

// Compares neither addresses nor transports: a forwarded port counts as taken on all addresses,
// hence the * in the message.
Result<std::string> forwarded(db::Handle& handle, const Wanted& wanted,
                              const std::vector<Neighbour>& neighbours) {
  for (const Neighbour& other : neighbours) {
    if (other.Protocol != "amneziawg") continue;
    const std::string client = forwarder(TRY(settingsOf(handle, other.Id)), wanted.Stored.Port);
    if (!client.empty())
      return fmt::format("port {} ({}) already forwarded on inbound {} on * by its client {}",
                         wanted.Stored.Port, TransportTagSuffix(wanted.Uses), nameOf(other), client);
  }
  return "";
}

// Two inbounds may have the same port if their addresses don't overlap or their transports differ:
// one on TCP 443 and one on UDP 443 have no bit in common, so shared is 0. The cheap comparisons
// come first, as settings cost a query each.
Result<std::string> samePort(db::Handle& handle, const Wanted& wanted,
                             const std::vector<Neighbour>& neighbours) {
  for (const Neighbour& other : neighbours) {
    if (other.Port != wanted.Stored.Port || !ListenOverlaps(wanted.At, other.At())) continue;
    const unsigned shared =
        wanted.Uses & InboundTransports(other.Protocol, other.Stream, TRY(settingsOf(handle, other.Id)));
    if (shared) return taken(PortKind::Own, other.Port, shared, other, other.Listen);
  }
  return "";
}

// The relay port that follows from the inbound's id, against itself and against all others.
Result<std::string> ownRelay(db::Handle& handle, const Wanted& wanted,
                             const std::vector<Neighbour>& neighbours) {
  const Inbound& inbound = wanted.Stored;
  const bool isTuic = inbound.Protocol == "tuic";
  // Inbounds on nodes, of other protocols or in the kernel have no relay port to check here.
  if (!wanted.IsLocal() || (!isTuic && inbound.Protocol != "amneziawg") || isInKernel(wanted.Settings))
    return "";
  // The port is computed from the id, so the inbound must have its final id by now.
  const std::int64_t relay = isTuic ? TuicRelayPort(inbound.Id) : AmneziaWGRelayPort(inbound.Id);
  if (relay == inbound.Port && wanted.MeetsLoopback())
    return fmt::format(
        "{0} port {1} is inbound #{2}'s own SOCKS5 relay port on 127.0.0.1; choose a different {0} port",
        isTuic ? "TUIC" : "WireGuard", relay, inbound.Id);
  // Relay port against relay port, among inbounds of the same protocol.
  for (const Neighbour& other : neighbours)
    if (other.Protocol == inbound.Protocol && TRY(relayPortOf(handle, other.Protocol, other.Id)) == relay)
      return taken(PortKind::Relay, relay, Tcp, other, loopback.Listen);
  // Relay port against the ordinary ports of the others, as far as they are reachable on loopback.
  // A match with an amneziawg inbound in the kernel doesn't count.
  for (const Neighbour& other : neighbours) {
    if (other.Port != relay || !ListenOverlaps(other.At(), loopback)) continue;
    if (other.Protocol != "amneziawg" || !isInKernel(TRY(settingsOf(handle, other.Id))))
      return taken(PortKind::Relay, relay, Tcp, other, other.Listen);
  }
  return "";
}

// Takes the first inbound tagged "api" whose port is a positive integer. A port written as a
// string is passed over, and a template that can't be parsed leads to the usual port too.
std::int64_t apiPortIn(const std::string& config) {
  const json::value read = ParseJson(config).value_or(nullptr);
  for (const json::value& inbound : Elements(read, "inbounds")) {
    const json::value* port = FindMember(inbound, "port");
    if (FindText(inbound, "tag") == "api" && port && port->is_int64() && port->get_int64() > 0)
      return port->get_int64();
  }
  return usualApiPort;
}

}  // namespace

Result<BuiltInPorts> GetBuiltInPorts(const Settings& settings) {
  const AllSetting all = TRY(settings.GetAllSetting());
  // A template that can't be read doesn't fail the call: the empty text holds no inbounds, so the
  // usual API port is assumed.
  BuiltInPorts ports{{"api", apiPortIn(settings.GetXrayConfigTemplate().value_or("")), loopback.Listen},
                     {"amneziawg-egress", amneziaWGEgressPort, loopback.Listen},
                     {"panel", settings.PanelPort(all), all.WebListen}};
  if (all.SubEnable) ports.push_back({"subscription", all.SubPort, all.SubListen});
  return ports;
}

Result<std::string> FindPortConflict(db::Handle& handle, const Inbound& inbound, const BuiltInPorts& ports) {
  const Wanted wanted(inbound);
  const std::vector<Neighbour> neighbours = TRY(neighboursOf(handle, inbound));
  if (std::string found = builtIn(wanted, ports); !found.empty()) return found;
  if (std::string found = TRY(relayOfAnother(handle, wanted, neighbours)); !found.empty()) return found;
  // A new inbound has no id yet and thus no known relay port. FindRelayConflict can check that
  // once the id exists.
  const std::string own = inbound.Id > 0 ? TRY(ownRelay(handle, wanted, neighbours)) : "";
  // For amneziawg a conflict of its own relay port is told at once. For tuic a forwarded port is
  // told first, and in both cases samePort runs just when the relay port is free.
  if (!own.empty() && inbound.Protocol == "amneziawg") return own;
  if (std::string found = TRY(forwarded(handle, wanted, neighbours)); !found.empty()) return found;
  return own.empty() ? samePort(handle, wanted, neighbours) : own;
}

Result<std::string> FindRelayConflict(db::Handle& handle, const Inbound& inbound) {
  return ownRelay(handle, Wanted(inbound), TRY(neighboursOf(handle, inbound)));
}

}  // namespace store
