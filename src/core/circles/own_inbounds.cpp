#include "core/circles/own_inbounds.h"

#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/inbounds/settings.h"

namespace core {
namespace {

constexpr std::int64_t portOfSites = 443;

// The core takes a port alone, as a number or a text, for one of this machine.
std::optional<Destination> destinationIn(const json::value& value) {
  const std::string text = value.is_string() ? Trim(value.get_string()) : CompactJson(value);
  if (const auto port = ParseInteger(text)) return Destination{"127.0.0.1", *port};
  const auto parts = SplitHostPort(text);
  const auto port = parts ? ParseInteger(parts->Port) : std::nullopt;
  if (!port || parts->Host.empty()) return std::nullopt;  // a Unix socket, for example
  return Destination{std::string(parts->Host), *port};
}

Destination siteOfMtproto(const json::value& settings) {
  const json::value& fronting = At(settings, "domainFronting");
  const std::string ip = Trim(FindText(fronting, "ip"));
  const std::int64_t port = PositiveInteger(fronting, "port");
  return {ip.empty() ? Trim(FindText(settings, "fakeTlsDomain")) : ip, port ? port : portOfSites};
}

std::optional<Destination> destinationOfTunnel(const json::value& settings, std::int64_t ownPort) {
  if (At(settings, "followRedirect") == true) return std::nullopt;
  if (const std::string_view mapped = FindText(At(settings, "portMap"), std::to_string(ownPort));
      !mapped.empty())
    return destinationIn(json::value(mapped));
  Destination destination{"127.0.0.1", ownPort};
  for (const char* key : {"rewriteAddress", "address"})  // the later one counts
    if (const std::string address = Trim(FindText(settings, key)); !address.empty())
      destination.Host = address;
  for (const char* key : {"rewritePort", "port"})
    if (const std::int64_t port = PositiveInteger(settings, key)) destination.Port = port;
  return destination;
}

std::vector<Destination> sitesOf(std::string_view protocol, const json::value& settings,
                                 const json::value& stream, const json::array& fallbacks) {
  std::vector<Destination> sites;
  const auto add = [&](const json::value& value) {
    const auto site = destinationIn(value);
    if (site && !std::ranges::count(sites, *site)) sites.push_back(*site);
  };
  if (protocol == "mtproto") sites.push_back(siteOfMtproto(settings));
  if (auto site = PosedSite(stream)) sites.push_back(*std::move(site));
  // What has been decrypted never gets through an encrypted inbound again.
  if (const std::string_view security = FindText(stream, "security");
      security != "tls" && security != "reality") {
    for (const json::value& fallback : Elements(settings, "fallbacks")) add(At(fallback, "dest"));
    for (const json::value& fallback : fallbacks) add(At(fallback, "dest"));
  }
  return sites;
}

// A router in front of the machine may lead its connections to any address that others can reach.
bool reaches(const net::LocalAddress& address, const std::string& listen) {
  if (IsAnyListen(listen) || listen == address.Value.Text()) return true;
  const bool isLoopback = listen == "::1" || listen.starts_with("127.");
  return address.IsForwarded && !isLoopback && net::Address::Parse(listen);  // no Unix socket
}

}  // namespace

std::optional<Destination> PosedSite(const json::value& stream) {
  if (FindText(stream, "security") != "reality") return std::nullopt;
  const json::value& reality = At(stream, "realitySettings");
  const json::value& target = At(reality, "target");
  return destinationIn(target.is_null() ? At(reality, "dest") : target);
}

void OwnInbounds::Add(const ::Inbound& inbound, const json::array& fallbacks) {
  add({.Tag = inbound.Tag,
       .Protocol = inbound.Protocol,
       .Listen = inbound.Listen,
       .Port = inbound.Port,
       .Settings = inbound.Settings.Text},
      ParseJson(inbound.StreamSettings.Text).value_or(nullptr), fallbacks);
}

void OwnInbounds::Add(const InboundConfig& inbound) {
  const json::value listen = ParseJson(inbound.Listen.Text).value_or(nullptr);
  add({.Tag = inbound.Tag,
       .Protocol = inbound.Protocol,
       .Listen = std::string(TextOf(&listen)),
       .Port = inbound.Port,
       .Settings = inbound.Settings.Text},
      ParseJson(inbound.StreamSettings.Text).value_or(nullptr), {});
}

void OwnInbounds::add(OwnInbound inbound, const json::value& stream, const json::array& fallbacks) {
  const json::value settings = SettingsWithoutClients(inbound.Settings);
  inbound.Transports = InboundTransports(inbound.Protocol, stream, settings);
  inbound.Sites = sitesOf(inbound.Protocol, settings, stream, fallbacks);
  inbound.SiteTransports = Tcp;
  if (inbound.Protocol == "tunnel") {
    inbound.SiteTransports = inbound.Transports;
    const auto destination = destinationOfTunnel(settings, inbound.Port);
    if (destination && isDirect_(inbound)) inbound.Sites.push_back(*destination);
  }
  all_.push_back(std::move(inbound));
}

std::vector<const OwnInbound*> OwnInbounds::At(const Destination& destination, unsigned transports) const {
  std::vector<const OwnInbound*> found;
  for (const OwnInbound& inbound : all_)
    if (inbound.Port == destination.Port && (inbound.Transports & transports)) found.push_back(&inbound);
  if (found.empty()) return found;
  const std::vector<net::LocalAddress> addresses = hosts_.Known(destination.Host);
  std::erase_if(found, [&](const OwnInbound* inbound) {
    return std::ranges::none_of(addresses,
                                [&](const auto& address) { return reaches(address, inbound->Listen); });
  });
  return found;
}

std::string OwnInbounds::CircleOf(const OwnInbound& inbound) const {
  for (const Destination& site : inbound.Sites) {
    std::vector<const OwnInbound*> way = At(site, inbound.SiteTransports);
    const std::size_t nearest = way.size();
    for (std::size_t i = 0; i < way.size(); ++i) {
      if (way[i] == &inbound)
        return fmt::format("sends strangers to {}, which leads back to it{}", site.Text(),
                           i < nearest ? "" : " through other inbounds");
      for (const Destination& next : way[i]->Sites)
        for (const OwnInbound* further : At(next, way[i]->SiteTransports))
          if (!std::ranges::count(way, further)) way.push_back(further);
    }
  }
  return "";
}

}  // namespace core
