/*
 * Turns one endpoint of an entry, or one external link, into an outbound tagged "proxy" for the
 * client's core. ProxyOutbound fills a Draft with the address, stream and mux common to the
 * protocols, and a writer chosen by protocol adds the credentials and adjusts the rest. WireGuard
 * takes a path of its own, since it uses neither the stream nor the mux. Functions return nullopt
 * where no usable outbound can be made, and the callers then leave that endpoint or link out.
 */
#include "subscription/xray/outbounds.h"

#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "core/assembly/outbound_config.h"
#include "model/links/reader.h"
#include "model/protocols/client_values.h"
#include "subscription/collect/client_side.h"

namespace subscription {
namespace {

constexpr int userLevel = 8;  // the one in the policy of the client template
constexpr int hysteriaVersion = 2;  // the only one that the core accepts

// An outbound in the making. Settings starts with the address and the port.
struct Draft {
  // Borrowed from the caller of ProxyOutbound, so a draft must not outlive that call. The objects
  // below are its own, and the writers change them freely.
  const subscription::Entry& Entry;
  const subscription::Endpoint& Endpoint;
  json::object Settings;
  json::object Stream;
  json::object Mux;
};

// The user's fields stand beside the address and port in one flat object, without a nested list of
// servers.
void genVnext(Draft& draft) {
  draft.Settings.insert({{"id", draft.Entry.Client.ID},
                         {"security", NormalizeVmessSecurity(draft.Entry.Client.Security)},
                         {"level", userLevel}});
}

// A concurrency of -1 keeps TCP out of the multiplexer. An empty object means no multiplexer and
// must stay empty, as the added key would turn it into a section.
void multiplexOnlyUdp(json::object& mux) {
  if (!mux.empty()) mux["concurrency"] = -1;
}

void genVless(Draft& draft) {
  draft.Settings.insert({{"id", ApplyVlessRoute(draft.Entry.Client.ID, draft.Endpoint.VlessRoute)},
                         {"encryption", VlessClientEncryption(draft.Entry.Inbound->Settings)},
                         {"level", userLevel}});
  // Whether a flow applies depends on the security of the finished stream, so the stream must be
  // in the draft before this runs.
  const std::string_view flow = VlessFlow(draft.Entry, FindText(draft.Stream, "security"));
  if (flow.empty()) return;
  draft.Settings["flow"] = flow;
  multiplexOnlyUdp(draft.Mux);  // a flow can't multiplex TCP
}

// Here the address and port belong inside an element of "servers", so the settings made so far are
// moved there and then replaced as a whole.
void genServer(Draft& draft) {
  json::object server = std::move(draft.Settings);
  server.insert({{"password", draft.Entry.Client.Password}, {"level", userLevel}});
  if (draft.Entry.Inbound->Row.Protocol == "shadowsocks") {
    server["method"] = FindText(draft.Entry.Inbound->Settings, "method");
    // Overwrites the plain password inserted above, which is right for Trojan but not for
    // Shadowsocks.
    server["password"] = ShadowsocksPassword(draft.Entry);
  }
  draft.Settings = {{"servers", json::array({std::move(server)})}};
}

// The version is needed in two places, the settings and the stream. The stream's hysteriaSettings
// are built anew from the client's secret, and from the inbound they take the idle timeout alone.
void genHy(Draft& draft) {
  draft.Settings["version"] = hysteriaVersion;
  json::object hysteria{{"version", hysteriaVersion}, {"auth", draft.Entry.Client.Auth}};
  if (const json::value* server = FindMember(draft.Entry.Inbound->Stream, "hysteriaSettings")) {
    if (const std::int64_t timeout = PositiveInteger(*server, "udpIdleTimeout"))
      hysteria["udpIdleTimeout"] = timeout;
    // Adds the inbound's masks to those already in the stream, which may come from the global
    // setting or the endpoint.
    if (const json::object* added = FindObject(*server, "finalmask"))
      draft.Stream["finalmask"] = MergeFinalMask(At(draft.Stream, "finalmask"), *added);
  }
  draft.Stream["hysteriaSettings"] = std::move(hysteria);
  draft.Stream["network"] = "hysteria";
}

// The client's email is the user name. Clearing the mux also discards one that the endpoint set
// for itself.
void genMasque(Draft& draft) {
  json::object masque{{"user", draft.Entry.Client.Email}, {"pass", draft.Entry.Client.Password}};
  SetIfGiven(masque, "path", FindText(At(draft.Entry.Inbound->Stream, "masqueSettings"), "path"));
  draft.Stream["masqueSettings"] = std::move(masque);
  draft.Stream["network"] = "masque";
  draft.Mux.clear();
}

std::optional<json::object> genWireguard(const Entry& entry, const std::string& address) {
  const Client& client = entry.Client;
  // The private key is the client's whole identity here, so without it there is nothing to write.
  if (client.PrivateKey.empty()) return std::nullopt;
  // These two ranges send all IPv4 and IPv6 traffic into the tunnel. The client's own AllowedIPs
  // are something else: further down they become the addresses of its end of the tunnel.
  json::object peer{{"endpoint", address}, {"allowedIPs", json::array{"0.0.0.0/0", "::/0"}}};
  SetIfGiven(peer, "publicKey", entry.Inbound->PublicKey);
  SetIfGiven(peer, "preSharedKey", client.PreSharedKey);
  if (const std::int64_t seconds = KeepAliveSeconds(client); seconds > 0) peer["keepAlive"] = seconds;

  json::object settings{{"secretKey", client.PrivateKey}, {"peers", json::array({std::move(peer)})}};
  SetIfGiven(settings, "address", client.AllowedIPs);
  if (const std::int64_t mtu = PositiveInteger(entry.Inbound->Settings, "mtu")) settings["mtu"] = mtu;
  json::object outbound{{"protocol", "wireguard"}, {"tag", "proxy"}, {"settings", std::move(settings)}};
  // Of the inbound's stream, just the masks are carried over, and an empty set would add a section
  // without content.
  if (const json::object* masks = FindObject(entry.Inbound->Stream, "finalmask"); masks && !masks->empty())
    outbound["streamSettings"] = json::object{{"finalmask", *masks}};
  return core::OutboundForCore(std::move(outbound));
}

// XHTTP with "xmux" multiplexes by itself. An XHTTP inbound accepts only UDP from any other multiplexer.
json::object muxOf(const Endpoint& endpoint, const json::object& stream, const json::object& global) {
  const json::object* xhttp = FindObject(stream, "xhttpSettings");
  json::object mux = xhttp && xhttp->contains("xmux") ? json::object() : global;
  // The endpoint's own parameters replace the global ones as a whole, even where "xmux" has just
  // dropped those. If they don't parse, the earlier choice stands.
  if (!endpoint.MuxParams.empty())
    if (auto own = ParseJsonObject(endpoint.MuxParams)) mux = *std::move(own);
  // Comes last so that it covers the endpoint's parameters too. On XHTTP without "xmux", a global
  // concurrency of 8 ends up as -1.
  if (FindText(stream, "network") == "xhttp") multiplexOnlyUdp(mux);
  return mux;
}

// Returns nullopt for an outbound for which a client's core would refuse the whole configuration.
std::optional<json::object> acceptable(json::object outbound) {
  if (!core::HasKnownTransport(outbound)) return std::nullopt;
  return core::OutboundForCore(std::move(outbound));
}

}  // namespace

std::optional<json::object> ProxyOutbound(const Entry& entry, const Endpoint& endpoint,
                                          const json::object& stream, const ClientTls& own,
                                          const json::object& mux) {
  // Keyed by the protocol of the inbound. Trojan and Shadowsocks share a writer because both list
  // servers with a password.
  constexpr std::pair<std::string_view, void (*)(Draft&)> writers[] = {
      {"vmess", genVnext},        {"vless", genVless}, {"trojan", genServer},
      {"shadowsocks", genServer}, {"hysteria", genHy}, {"masque", genMasque},
  };
  const std::string& protocol = entry.Inbound->Row.Protocol;
  // An endpoint without a port of its own uses the one on which the inbound listens.
  const std::int64_t port = endpoint.Port.value_or(entry.Inbound->Row.Port);
  if (protocol == "wireguard") return genWireguard(entry, JoinHostPort(endpoint.Address, port));
  const auto writer = std::ranges::find(writers, protocol, [](const auto& row) { return row.first; });
  // Reached by a protocol that has no client outbound here. The endpoint is then skipped without
  // an error.
  if (writer == std::end(writers)) return std::nullopt;

  // The address is a JSON field of its own here, so an IPv6 one goes without brackets. WireGuard
  // above instead needs host and port joined in one text.
  Draft draft{entry,
              endpoint,
              {{"address", WithoutBrackets(endpoint.Address)}, {"port", port}},
              EndpointStream(stream, endpoint, TlsAt(entry, endpoint, own)),
              muxOf(endpoint, stream, mux)};
  // Must run before the outbound is assembled, which moves the settings and stream out of the
  // draft.
  writer->second(draft);
  json::object outbound{{"protocol", protocol},
                        {"tag", "proxy"},
                        {"settings", std::move(draft.Settings)},
                        {"streamSettings", std::move(draft.Stream)}};
  SetIfGiven(outbound, "mux", std::move(draft.Mux));
  return acceptable(std::move(outbound));
}

std::optional<json::object> ParsedExternalOutbound(std::string_view link) {
  auto parsed = ParseLink(link);
  if (!parsed) return std::nullopt;
  // The template's rules send traffic to "proxy", so a tag that came with the link would leave the
  // outbound unmatched by them.
  parsed->Outbound["tag"] = "proxy";
  return acceptable(std::move(parsed->Outbound));
}

}  // namespace subscription
