#include "changes/clients/fit.h"

#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "model/stream/rules.h"

namespace changes {
namespace {

bool addressesFitAmneziaWGInbound(const json::value& settings, const std::vector<std::string>& addresses) {
  const auto subnets = DefaultAmneziaWGSubnetBases(settings);
  return subnets && std::ranges::all_of(addresses, [&](const std::string& address) {
           return LiesIn(address, subnets->IPv4) || LiesIn(address, subnets->IPv6);
         });
}

void fitAddresses(const Inbound& inbound, const json::value& settings, Client& client) {
  const auto own = client.AllowedIPsByInbound.find(inbound.Id);
  if (own != client.AllowedIPsByInbound.end()) client.AllowedIPs = own->second;
  else if (inbound.Protocol == "amneziawg" && !addressesFitAmneziaWGInbound(settings, client.AllowedIPs))
    client.AllowedIPs.clear();
  client.AllowedIPsByInbound.clear();
}

}  // namespace

bool CarriesFlow(const Inbound& inbound, const json::value& settings) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  return !inbound.DisableFlow && InboundCanEnableTlsFlow(inbound.Protocol, stream, settings);
}

void FitToInbound(const Inbound& inbound, const json::value& settings, std::span<Client> clients) {
  const bool keepsFlow = CarriesFlow(inbound, settings);
  const std::string_view method = FindText(settings, "method");
  for (Client& client : clients) {
    fitAddresses(inbound, settings, client);
    if (!keepsFlow) client.Flow.clear();
    if (inbound.Protocol == "shadowsocks" && !ValidShadowsocksClientKey(method, client.Password))
      client.Password = RandomShadowsocksClientKey(method);
  }
}

}  // namespace changes
