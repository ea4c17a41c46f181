#include "subscription/collect/hosts.h"

#include "base/random.h"
#include "base/text/text.h"
#include "model/inbounds/host_groups.h"
#include "subscription/collect/cidr.h"

namespace subscription {
namespace {

std::vector<std::string> withoutEmpty(std::vector<std::string> texts) {
  std::erase(texts, "");
  return texts;
}

// Sets everything but the address, the port and the server name.
Endpoint overridesOf(const Host& host) {
  return {
      .From = Endpoint::Source::Host,
      .Remark = host.Remark,
      .ServerDescription = host.ServerDescription,
      .ForceTls = host.Security == "tls" || host.Security == "none" ? host.Security : "same",
      .Fingerprint = host.Fingerprint,
      .CipherSuites = host.CipherSuites,
      .Alpn = withoutEmpty(host.Alpn),
      .PinnedPeerCertSha256 = withoutEmpty(host.PinnedPeerCertSha256),
      .EchConfigList = host.EchConfigList,
      .VerifyPeerCertByName = host.VerifyPeerCertByName,
      .AllowInsecure = host.AllowInsecure,
      .HostHeader = host.HostHeader,
      .Path = host.Path,
      .SockoptParams = host.SockoptParams,
      .MuxParams = host.MuxParams,
      .FinalMask = host.FinalMask,
      .VlessRoute = host.VlessRoute,
      .MihomoIpVersion = host.MihomoIpVersion,
      .MihomoX25519 = host.MihomoX25519,
  };
}

}  // namespace

Hosts UsableHosts(const InboundView& inbound, Format format) {
  const std::string_view word =
      std::ranges::find(SubscriptionFormats(), format, &FormatSettings::Format)->Word;
  Hosts usable;
  for (const Host& host : inbound.Hosts)
    if (!host.IsDisabled && std::ranges::count(host.ExcludeFromSubTypes, word) == 0) usable.push_back(&host);
  return usable;
}

std::optional<Hosts> ClientHostBinding(const std::vector<std::int64_t>& rules,
                                       const store::HostPlaces& places, std::int64_t inboundId,
                                       const Hosts& usable) {
  Hosts bound;
  bool namesAnyHost = false;
  bool namesThisInbound = false;
  for (const std::int64_t id : rules) {
    const auto place = places.find(id);
    if (place == places.end()) continue;
    namesAnyHost = true;
    namesThisInbound |= place->second == inboundId;
    if (const auto host = std::ranges::find(usable, id, &Host::Id); host != usable.end())
      bound.push_back(*host);
  }
  // Rules whose hosts were deleted, or never existed, must not give the client more than it had.
  if (rules.empty() || (namesAnyHost && !namesThisInbound)) return std::nullopt;
  return bound;
}

std::vector<Endpoint> HostEndpoints::Of(const Host& host, const std::string& address, std::int64_t port) {
  std::vector<std::string> addresses = RandomIPsFromCIDR(host.Address, host.RandomCount);
  if (addresses.empty()) addresses = {host.Address.empty() ? address : host.Address};

  std::vector<Endpoint> endpoints(addresses.size(), overridesOf(host));
  for (std::size_t i = 0; i < endpoints.size(); ++i) {
    Endpoint& endpoint = endpoints[i];
    endpoint.Address = std::move(addresses[i]);
    endpoint.Port = host.Port ? host.Port : port;
    if (!host.KeepSniBlank) endpoint.Sni = host.OverrideSniFromAddress ? endpoint.Address : endpointSni(host);
    if (endpoints.size() > 1) endpoint.Remark += fmt::format("{}{}", host.Remark.empty() ? "" : " - ", i + 1);
  }
  return endpoints;
}

std::string HostEndpoints::endpointSni(const Host& host) {
  if (host.Snis.size() < 2) return host.Sni;
  const std::string& drawn = host.Snis[RandomBelow(std::ssize(host.Snis))];
  return host.SniSharedRandom ? sharedGroupSni_.try_emplace(HostGroupKey(host), drawn).first->second : drawn;
}

std::unordered_map<std::int64_t, HostEntryOrder> OrderHosts(std::vector<const InboundView*> inbounds) {
  std::ranges::sort(inbounds, {}, [](const InboundView* inbound) { return inbound->Row.Id; });
  std::unordered_map<std::string, HostEntryOrder> groups;
  for (const InboundView* inbound : inbounds)
    for (const Host& host : inbound->Hosts) {
      const std::string key = HostGroupKey(host);
      HostEntryOrder& group = groups.try_emplace(key, host.SortOrder, host.Remark, key).first->second;
      group.SortOrder = std::min(group.SortOrder, host.SortOrder);
    }

  std::unordered_map<std::int64_t, HostEntryOrder> orders;
  for (const InboundView* inbound : inbounds)
    for (const Host& host : inbound->Hosts) {
      HostEntryOrder& order = orders[host.Id] = groups[HostGroupKey(host)];
      order.InboundSort = inbound->Row.SubSortIndex;
      order.InboundId = inbound->Row.Id;
      order.HostId = host.Id;
    }
  return orders;
}

}  // namespace subscription
