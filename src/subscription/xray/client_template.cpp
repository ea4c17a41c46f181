/*
 * Makes the frame that client configurations share, and fills it with proxies. A built-in JSON
 * text is combined with the rules and DNS from the settings into the plain template, and Baked
 * adds the routing profile to a copy of that. Configuration then copies a frame for each
 * configuration and puts the proxies in front of its outbounds. The finished templates are
 * immutable and shared by pointer, so the mutex covers just the choice of the current one.
 */
#include "subscription/xray/client_template.h"

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "core/template/dns.h"
#include "net/address_guard.h"

namespace subscription {
namespace {

// The closing rule sends all TCP and UDP to "proxy", an outbound that is absent here and comes
// with the proxies given to Configuration. Level 8 of the policy is the user level that the
// generated outbounds name.
constexpr std::string_view builtIn = R"({
  "remarks": "",
  "dns": {"tag": "dns_out", "queryStrategy": "UseIP", "servers": [{"address": "1.1.1.1", "skipFallback": false}]},
  "inbounds": [
    {"tag": "mixed", "listen": "127.0.0.1", "port": 10808, "protocol": "socks",
     "settings": {"auth": "noauth", "udp": true, "userLevel": 8},
     "sniffing": {"enabled": true, "destOverride": ["http", "tls", "quic", "fakedns"]}},
    {"tag": "http", "listen": "127.0.0.1", "port": 10809, "protocol": "http", "settings": {"userLevel": 8}}
  ],
  "log": {"loglevel": "warning"},
  "outbounds": [
    {"tag": "direct", "protocol": "freedom", "settings": {"redirect": "", "noises": []}},
    {"tag": "block", "protocol": "blackhole", "settings": {"response": {"type": "http"}}}
  ],
  "policy": {
    "levels": {"8": {"connIdle": 300, "downlinkOnly": 1, "handshake": 4, "uplinkOnly": 1}},
    "system": {"statsOutboundUplink": true, "statsOutboundDownlink": true}
  },
  "routing": {"domainStrategy": "AsIs", "rules": [{"type": "field", "network": "tcp,udp", "outboundTag": "proxy"}]},
  "stats": {}
})";

// Keeps the order of `front`. The list must already be an array.
void prepend(json::value& list, json::array front) {
  json::array& elements = list.as_array();
  elements.insert(elements.begin(), std::move_iterator(front.begin()), std::move_iterator(front.end()));
}

// Returns nullopt both for a setting that fails to parse, which is logged, and for one that parses
// to no DNS section. Either way the template's own DNS stays.
std::optional<json::object> dnsOf(const std::string& setting) {
  const auto dns = core::ParseDNS(setting);
  if (!dns) logger::Warning("subJsonDns: {}; keeping the template DNS", dns.error().Text);
  return dns.value_or(std::nullopt);
}

// The names of the servers of WireGuard outbounds, as the DNS section matches them.
json::array tunnelServers(const json::object& configuration) {
  // A literal IP address needs no lookup and is left out. An endpoint with host "vpn" and port
  // 51820 gives "full:vpn", which matches that exact name and no subdomain.
  json::array names;
  for (const json::value& outbound : Elements(configuration, "outbounds")) {
    if (FindText(outbound, "protocol") != "wireguard") continue;
    for (const json::value& peer : Elements(At(outbound, "settings"), "peers"))
      if (const auto server = SplitHostPort(FindText(peer, "endpoint"));
          server && !net::Address::Parse(server->Host))
        names.emplace_back(fmt::format("full:{}", server->Host));
  }
  return names;
}

// Unlike other outbounds, WireGuard looks its server up through the DNS section, whose own queries would go
// into the tunnel that isn't up yet.
void resolveTunnelServersLocally(json::object& configuration) {
  json::array names = tunnelServers(configuration);
  if (names.empty()) return;
  // "localhost" stands for the system's resolver, which works without the tunnel. With
  // skipFallback it answers for the listed names and isn't tried for the others.
  json::object resolver{{"address", "localhost"}, {"domains", std::move(names)}, {"skipFallback", true}};
  prepend(configuration.at("dns").at("servers"), json::array({std::move(resolver)}));
}

json::object plainTemplate(const AllSetting& settings, const std::optional<json::object>& dns) {
  json::object frame = ParseJsonObject(builtIn).value();
  const auto rules = ParseJson(settings.SubJsonRules);
  // The rules go in front because the core takes the first that matches, and the built-in one
  // matches everything. They are passed over when a routing profile is set, or when they aren't a
  // JSON array.
  if (settings.SubJsonRoutingRules.empty() && rules && rules->is_array())
    prepend(frame.at("routing").at("rules"), rules->get_array());
  if (dns) frame["dns"] = *dns;
  return frame;
}

}  // namespace

// The order of the fields in the class matters: plain_ is built from dns_, and baked_ starts as
// plain_, so there is a template to return before any profile has arrived.
ClientTemplate::ClientTemplate(const AllSetting& settings, JsonRouting& routing)
    : routing_(routing),
      routingRules_(settings.SubJsonRoutingRules),
      dns_(dnsOf(settings.SubJsonDns)),
      plain_(std::make_shared<json::object>(plainTemplate(settings, dns_))),
      baked_(plain_) {}

std::shared_ptr<const json::object> ClientTemplate::Baked() {
  if (routingRules_.empty()) return plain_;
  // Resolved before the lock is taken, so a slow lookup doesn't hold up other threads at the
  // mutex.
  const auto spec = routing_.ResolveJsonRoutingSpec(routingRules_);
  const LockGuard lock(mutex_);
  // The same pointer means that the profile is already applied. An empty one leaves the last baked
  // template in place.
  if (spec == bakedSpec_ || spec->Empty()) return baked_;
  // Starts from the plain template and not from the baked one, or the rules of successive profiles
  // would pile up.
  json::object frame = *plain_;
  ApplyJsonRouting(frame, *spec);
  // Set after the profile, so that subJsonDns has the last word on the DNS section.
  if (dns_) frame["dns"] = *dns_;
  bakedSpec_ = spec;
  return baked_ = std::make_shared<json::object>(std::move(frame));
}

json::object SampleConfiguration(AllSetting settings) {
  settings.SubJsonRoutingRules.clear();  // they would replace subJsonRules
  json::object proxy = ParseJsonObject(R"({"protocol": "vless", "tag": "proxy", "settings": {
    "address": "127.0.0.1", "port": 443, "id": "sample", "encryption": "none"}})")
                           .value();
  if (auto mux = ParseJsonObject(settings.SubJsonMux)) proxy["mux"] = *std::move(mux);
  if (auto masks = ParseJsonObject(settings.SubJsonFinalMask))
    proxy["streamSettings"] = json::object{{"finalmask", *std::move(masks)}};
  json::array proxies;
  proxies.push_back(std::move(proxy));
  return Configuration(plainTemplate(settings, dnsOf(settings.SubJsonDns)), "sample", std::move(proxies));
}

// The proxies must be in place before the lookup step, which searches the outbounds for WireGuard
// servers. They go in front because the core sends unmatched traffic to the first outbound, and
// the balancers' code takes the first one as the proxy.
json::object Configuration(const json::object& frame, std::string_view remarks, json::array proxies) {
  json::object configuration = frame;
  configuration["remarks"] = remarks;
  prepend(configuration.at("outbounds"), std::move(proxies));
  resolveTunnelServersLocally(configuration);
  return configuration;
}

}  // namespace subscription
