#include "subscription/routing/json_routing.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "subscription/routing/resolver.h"

namespace subscription {
namespace {

using Spec = JsonRoutingSpec;
using Texts = std::vector<std::string>;

constexpr std::string_view defaultRemoteResolver = "1.1.1.1";
constexpr std::string_view defaultDomesticResolver = "9.9.9.9";

constexpr std::pair<const char*, std::string Spec::*> textFields[] = {
    {"DomainStrategy", &Spec::DomainStrategy},
    {"RemoteDNSDomain", &Spec::RemoteDNSDomain},
    {"RemoteDNSIP", &Spec::RemoteDNSIP},
    {"DomesticDNSDomain", &Spec::DomesticDNSDomain},
    {"DomesticDNSIP", &Spec::DomesticDNSIP}};

constexpr std::pair<const char*, Texts Spec::*> listFields[] = {
    {"DirectSites", &Spec::DirectSites}, {"DirectIp", &Spec::DirectIp},     {"ProxySites", &Spec::ProxySites},
    {"ProxyIp", &Spec::ProxyIp},         {"BlockSites", &Spec::BlockSites}, {"BlockIp", &Spec::BlockIp}};

// The rules that send to one outbound.
struct RouteGroup {
  std::string_view Outbound;
  Texts Spec::*Sites;
  Texts Spec::*Addresses;
};

// The groups in their default order.
constexpr RouteGroup routeOrderGroups[] = {{"block", &Spec::BlockSites, &Spec::BlockIp},
                                           {"direct", &Spec::DirectSites, &Spec::DirectIp},
                                           {"proxy", &Spec::ProxySites, &Spec::ProxyIp}};

const RouteGroup* findGroup(std::string_view name) {
  const RouteGroup* group = std::ranges::find(routeOrderGroups, name, &RouteGroup::Outbound);
  return group == std::end(routeOrderGroups) ? nullptr : group;
}

// A missing or null member is an empty T. `shape` describes T in the error.
template <class T>
Result<T> routingField(const json::object& profile, std::string_view key, std::string_view shape) {
  const json::value* member = FindMember(profile, key);
  if (!member || member->is_null()) return T();
  auto value = json::try_value_to<T>(*member);
  if (!value) return Fail("routing field {} must be {}", Quoted(key), shape);
  return std::move(*value);
}

Result<Spec> buildJsonRoutingSpec(const json::object& profile) {
  Spec spec;
  for (const auto& [key, field] : textFields)
    spec.*field = TRY(routingField<std::string>(profile, key, "a string"));
  for (const auto& [key, field] : listFields)
    spec.*field = TRY(routingField<Texts>(profile, key, "an array of strings"));
  spec.DnsHosts = TRY(routingField<decltype(spec.DnsHosts)>(profile, "DnsHosts", "a string-to-string map"));
  const std::string order = TRY(routingField<std::string>(profile, "RouteOrder", "a string"));
  for (const std::string& name : Split(order, '-'))
    if (findGroup(name)) spec.RouteOrder.push_back(name);
  return spec;
}

std::string resolverAddress(const std::string& address, std::string_view ip, std::string_view defaultIp) {
  if (!address.empty()) return address;
  if (ip.empty()) ip = defaultIp;
  const bool isBareIPv6 = std::ranges::count(ip, ':') > 1 && !ip.starts_with('[');
  return isBareIPv6 ? fmt::format("https://[{}]/dns-query", ip) : fmt::format("https://{}/dns-query", ip);
}

json::object dnsSection(const Spec& spec) {
  json::array servers;
  if (!spec.DirectSites.empty())
    servers.push_back(json::object{
        {"address", resolverAddress(spec.DomesticDNSDomain, spec.DomesticDNSIP, defaultDomesticResolver)},
        {"domains", json::value_from(spec.DirectSites)}});
  servers.push_back(json::object{
      {"address", resolverAddress(spec.RemoteDNSDomain, spec.RemoteDNSIP, defaultRemoteResolver)},
      {"skipFallback", false}});
  json::object dns{{"tag", "dns_out"}, {"queryStrategy", "UseIP"}, {"servers", std::move(servers)}};
  if (!spec.DnsHosts.empty()) dns["hosts"] = json::value_from(spec.DnsHosts);
  return dns;
}

json::array routingRules(const Spec& spec) {
  json::array rules;
  const auto add = [&](std::string_view key, json::value match, std::string_view outbound) {
    rules.push_back(json::object{{"type", "field"}, {key, std::move(match)}, {"outboundTag", outbound}});
  };
  const auto addGroup = [&](const RouteGroup& group) {
    if (const Texts& sites = spec.*group.Sites; !sites.empty())
      add("domain", json::value_from(sites), group.Outbound);
    if (const Texts& addresses = spec.*group.Addresses; !addresses.empty())
      add("ip", json::value_from(addresses), group.Outbound);
  };
  if (spec.RouteOrder.empty()) std::ranges::for_each(routeOrderGroups, addGroup);
  for (const std::string& name : spec.RouteOrder)
    if (const RouteGroup* group = findGroup(name)) addGroup(*group);
  add("network", "tcp,udp", "proxy");
  return rules;
}

// Base64 may contain line breaks, which a header can't.
bool isIncyHeader(std::string_view text) {
  const auto payload = RoutingDeeplinkPayload(text);
  if (!payload || text.find_first_of("\r\n") != text.npos) return false;
  const auto decoded = Base64DecodeAny(Trim(*payload));
  return decoded && ValidateAndCompactJSONObject(*decoded);
}

std::string headerOf(std::string_view value) {
  std::string header = Trim(value);
  if (!header.starts_with("incy://")) header = NormalizeHappRouting(header).value_or("");
  else if (!isIncyHeader(header)) return "";
  return header.size() <= LongestRoutingHeader ? header : "";
}

}  // namespace

Result<Spec> ParseJsonRoutingSpec(std::string_view text) {
  std::string payload = Trim(text);
  if (payload.empty()) return Spec();
  if (const auto encoded = RoutingDeeplinkPayload(payload)) {
    const auto decoded = TRY(Wrap(Base64DecodeAny(Trim(*encoded)), "invalid routing deeplink payload"));
    payload = decoded;
  } else if (!payload.starts_with('{')) {
    return Fail("routing payload must be a JSON object or a happ/incy deeplink");
  }
  const auto profile = TRY(Wrap(ParseJson(payload), "invalid routing payload JSON"));
  if (profile.is_null()) return Fail("routing payload must be a JSON object");
  if (!profile.is_object()) return Fail("invalid routing payload JSON: not a JSON object");
  return buildJsonRoutingSpec(profile.get_object());
}

void ApplyJsonRouting(json::object& configuration, const Spec& spec) {
  configuration["dns"] = dnsSection(spec);
  configuration["routing"] =
      json::object{{"domainStrategy", spec.DomainStrategy.empty() ? "IPIfNonMatch" : spec.DomainStrategy},
                   {"rules", routingRules(spec)}};
}

// All that follows from one resolved value of the setting.
struct JsonRouting::Profile {
  std::optional<std::string> Value;  // nullopt for a remote source without a value
  JsonRoutingSpec Spec;
  std::string Warning;
  std::string Header;

  explicit Profile(std::optional<std::string> value) : Value(std::move(value)) {
    if (!Value) {
      Warning = "remote source unavailable, emitting default routing";
      return;
    }
    Header = headerOf(*Value);
    if (auto spec = ParseJsonRoutingSpec(*Value)) Spec = std::move(*spec);
    else Warning = spec.error().Text;
  }
};

std::shared_ptr<const Spec> JsonRouting::ResolveJsonRoutingSpec(const std::string& setting) {
  const auto profile = profileOf(setting);
  UniqueLock lock(mutex_);
  const bool isNew = std::exchange(lastWarning_, profile->Warning) != profile->Warning;
  lock.unlock();
  if (isNew && !profile->Warning.empty()) logger::Warning("subJsonRoutingRules: {}", profile->Warning);
  return {profile, &profile->Spec};
}

std::string JsonRouting::JsonRoutingHeaderSource(const std::string& setting) {
  return profileOf(setting)->Header;
}

auto JsonRouting::profileOf(const std::string& setting) -> std::shared_ptr<const Profile> {
  auto resolved = resolver_.ResolveRoutingSource(RemoteRoutingKind::JsonHapp, setting);
  auto value = resolved ? std::optional(std::move(*resolved)) : std::nullopt;
  const LockGuard lock(mutex_);
  if (!lastProfile_ || lastProfile_->Value != value)
    lastProfile_ = std::make_shared<const Profile>(std::move(value));
  return lastProfile_;
}

}  // namespace subscription
