#include "subscription/xray/client_template.h"

#include "base/logger.h"
#include "core/template/dns.h"

namespace subscription {
namespace {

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

void prepend(json::value& list, json::array front) {
  json::array& elements = list.as_array();
  elements.insert(elements.begin(), std::move_iterator(front.begin()), std::move_iterator(front.end()));
}

std::optional<json::object> dnsOf(const std::string& setting) {
  const auto dns = core::ParseDNS(setting);
  if (!dns) logger::Warning("subJsonDns: {}; keeping the template DNS", dns.error().Text);
  return dns.value_or(std::nullopt);
}

json::object plainTemplate(const AllSetting& settings, const std::optional<json::object>& dns) {
  json::object frame = ParseJsonObject(builtIn).value();
  const auto rules = ParseJson(settings.SubJsonRules);
  if (settings.SubJsonRoutingRules.empty() && rules && rules->is_array())
    prepend(frame.at("routing").at("rules"), rules->get_array());
  if (dns) frame["dns"] = *dns;
  return frame;
}

}  // namespace

ClientTemplate::ClientTemplate(const AllSetting& settings, JsonRouting& routing)
    : routing_(routing),
      routingRules_(settings.SubJsonRoutingRules),
      dns_(dnsOf(settings.SubJsonDns)),
      plain_(std::make_shared<json::object>(plainTemplate(settings, dns_))),
      baked_(plain_) {}

std::shared_ptr<const json::object> ClientTemplate::Baked() {
  if (routingRules_.empty()) return plain_;
  const auto spec = routing_.ResolveJsonRoutingSpec(routingRules_);
  const std::lock_guard lock(mutex_);
  if (spec == bakedSpec_ || spec->Empty()) return baked_;
  json::object frame = *plain_;
  ApplyJsonRouting(frame, *spec);
  if (dns_) frame["dns"] = *dns_;
  bakedSpec_ = spec;
  return baked_ = std::make_shared<json::object>(std::move(frame));
}

json::object Configuration(const json::object& frame, std::string_view remarks, json::array proxies) {
  json::object configuration = frame;
  configuration["remarks"] = remarks;
  prepend(configuration.at("outbounds"), std::move(proxies));
  return configuration;
}

}  // namespace subscription
