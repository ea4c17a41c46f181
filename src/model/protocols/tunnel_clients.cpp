#include "model/protocols/tunnel_clients.h"

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/emails.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/forwarded_ports.h"

namespace {

using Range = ClaimedAddresses::Range;

// Returns the subnet in the settings, or else the /24 of the first client with an IPv4 address, or else "".
std::string wireguardRange(const SettingsDocument& settings) {
  const std::string subnet = Trim(FindText(settings.Root(), "subnetIp"));
  const json::value* bits = FindMember(settings.Root(), "subnetCidr");
  if (!subnet.empty() && bits && bits->is_int64() && bits->get_int64() > 0)
    if (std::string range = fmt::format("{}/{}", subnet, bits->get_int64()); IsPrefix(range)) return range;
  for (const json::value& client : settings.Entries())
    for (const std::string& entry : TunnelAddressesOf(client))
      if (std::string range = WireguardAllocationBase(entry); !range.empty()) return range;
  return "";
}

Result<void> fillKeys(Client& client) {
  if (!client.PublicKey.empty()) return {};
  if (client.PrivateKey.empty()) {
    WireguardKeypair keys = GenerateWireguardKeypair();
    client.PrivateKey = std::move(keys.PrivateKey);
    client.PublicKey = std::move(keys.PublicKey);
    return {};
  }
  return DerivePublicKey(client);
}

Result<void> checkAddresses(std::string_view protocol, const ClaimedAddresses& claimed, Client& client) {
  client.AllowedIPs = TRY(NormalizeWireguardAllowedIPs(client.AllowedIPs));
  if (client.AllowedIPs.empty())
    return FailAt({"allowedIPs", "format"}, "{}: allowedIPs has no usable entry\n", protocol);
  const auto overlap = claimed.FindOverlap(client.AllowedIPs);
  if (!overlap) return {};
  return FailAt({"allowedIPs", "taken"}, "{}: allowedIPs entry {} overlaps {} used by {}\n", protocol,
                overlap->Entry, overlap->Claimed,
                overlap->Holder.empty() ? "another client" : "a client on " + overlap->Holder);
}

}  // namespace

Result<void> DerivePublicKey(Client& client) {
  client.PublicKey = TRY(Blame({"privateKey", "format"}, PublicKeyFromPrivate(client.PrivateKey)));
  return {};
}

bool IsTunnelProtocol(std::string_view protocol) {
  return ProtocolOf(protocol).ClientCredential == Credential::Key;
}

std::vector<std::string> TunnelAddressesOf(const json::value& entry) {
  std::vector<std::string> addresses;
  for (const json::value& address : Elements(entry, "allowedIPs"))
    if (address.is_string()) addresses.emplace_back(address.get_string());
  return addresses;
}

bool IsAmneziaWGPeer(const json::value& entry) {
  return At(entry, "enable") == true && !FindText(entry, "publicKey").empty() &&
         !Elements(entry, "allowedIPs").empty();
}

const json::value* FindPortForwarder(const json::value& settings, std::int64_t port) {
  if (RunsInKernel("amneziawg", settings) || !FindObject(settings, "server")) return nullptr;
  for (const json::value& client : Elements(settings, "clients"))
    if (IsAmneziaWGPeer(client) && ForwardedPorts(FindText(client, "forwardedPorts")).Include(port))
      return &client;
  return nullptr;
}

Result<void> CheckServerAddress(std::string_view protocol, const json::value& settings,
                                std::span<const Client> clients) {
  if (protocol != "amneziawg") return {};
  const auto server = TRY(AmneziaWGServerOf(settings));
  if (!server) return {};
  const auto hostOf = [](const std::string& entry) { return entry.substr(0, entry.find('/')); };
  std::unordered_set<std::string> taken;
  for (const std::string& own : OwnAddresses(*server)) taken.insert(hostOf(own));
  for (const Client& client : clients)
    for (const std::string& entry : client.AllowedIPs)
      if (taken.contains(hostOf(entry)))
        return FailAt({"allowedIPs", "taken"},
                      "amneziawg: client {}: allowedIPs entry {} is the server's own address",
                      Quoted(client.Email), entry);
  return {};
}

Result<AmneziaWGSubnets> DefaultAmneziaWGSubnetBases(const json::value& settings) {
  const auto server = TRY(AmneziaWGServerOf(settings));
  if (!server) return Fail("amneziawg: settings missing server block");
  return AmneziaWGSubnets{
      .IPv4 = fmt::format("{}/{}", server->SubnetIP, server->SubnetCIDR > 0 ? server->SubnetCIDR : 24),
      .IPv6 = server->IPv6Enabled ? server->IPv6Subnet : ""};
}

Result<void> DefaultTunnelClients(std::string_view protocol, const SettingsDocument& settings,
                                  ClaimedAddresses claimed, std::vector<Client>& clients,
                                  const std::unordered_set<std::string>& returning) {
  if (!IsTunnelProtocol(protocol)) return {};
  const bool isPlain = protocol == "wireguard";
  const AmneziaWGSubnets subnets = isPlain ? AmneziaWGSubnets{.IPv4 = wireguardRange(settings)}
                                           : TRY(DefaultAmneziaWGSubnetBases(settings.Root()));
  for (const json::value& client : settings.Entries()) claimed.Claim(TunnelAddressesOf(client));

  const auto returns = [&](const Client& client) { return returning.contains(FoldedEmail(client.Email)); };
  const auto canKeep = [&](const Client& client) {
    const auto isInRange = [&](const std::string& address) { return LiesIn(address, subnets.IPv4); };
    return !claimed.FindOverlap(client.AllowedIPs) &&
           (!isPlain || subnets.IPv4.empty() || std::ranges::all_of(client.AllowedIPs, isInRange)) &&
           CheckServerAddress(protocol, settings.Root(), {&client, 1});
  };
  // Claim the explicit addresses first, so that none of them is given to an earlier client in the list.
  for (Client& client : clients) {
    TRY(fillKeys(client));
    if (client.AllowedIPs.empty() || returns(client)) continue;
    TRY(checkAddresses(protocol, claimed, client));
    claimed.Claim(client.AllowedIPs);
  }
  for (Client& client : clients) {
    if (!returns(client)) continue;
    if (!canKeep(client)) client.AllowedIPs.clear();
    claimed.Claim(client.AllowedIPs);
  }
  TRY(CheckServerAddress(protocol, settings.Root(), clients));
  const Range range = isPlain ? Range::MayWiden : Range::Fixed;
  for (Client& client : clients) {
    if (!client.AllowedIPs.empty()) continue;
    client.AllowedIPs.push_back(TRY(claimed.AllocateWireguardAddress(subnets.IPv4, range)));
    if (!subnets.IPv6.empty())
      client.AllowedIPs.push_back(TRY(claimed.AllocateWireguardAddress(subnets.IPv6, range)));
    claimed.Claim(client.AllowedIPs);
  }
  return {};
}

Result<void> ValidateAmneziaWGClientWrite(const Inbound& inbound, const json::value& settings,
                                          const std::vector<Client>& clients,
                                          const std::vector<std::string>& hostLacks) {
  if (inbound.Protocol != "amneziawg") return {};
  const auto server = TRY(AmneziaWGServerOf(settings));
  KernelWishes wishes{.HostLacks = hostLacks, .Listen = inbound.Listen};
  const auto check = [&](const Client& client) -> Result<void> {
    TRY(ValidateConfigValue("email", client.Email));
    TRY(ValidateConfigValue("publicKey", client.PublicKey));
    TRY(ValidateConfigValue("preSharedKey", client.PreSharedKey));
    for (const std::string& entry : client.AllowedIPs) {
      TRY(ValidateConfigValue("allowedIPs", entry));
      wishes.IPv6 |= entry.contains(':');
    }
    wishes.ForwardedPorts |= !Trim(client.ForwardedPorts.value_or("")).empty();
    return {};
  };
  for (const Client& client : clients)
    if (auto checked = check(client); !checked)
      return Wrap(std::move(checked).error(), "amneziawg: client {}", Quoted(client.Email));
  if (!server || !server->KernelMode) return {};
  wishes.IPv6 |= server->IPv6Enabled;
  wishes.RouteThroughXray = server->RouteThroughXray;
  return ValidateKernelWishes(wishes);
}
