#include "model/protocols/amneziawg.h"

#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/ports.h"
#include "model/protocols/tunnel_addresses.h"
#include "net/address_guard.h"

namespace {

constexpr std::int64_t usualMTU = 1420;
constexpr std::int64_t smallestUsualMTU = 1280;  // that IPv6 allows
constexpr std::int64_t smallestMTU = 576;
constexpr std::int64_t largestMTU = 65'535;

void takeKeys(const AmneziaWGServer& from, AmneziaWGServer& to) {
  to.PrivateKey = from.PrivateKey;
  to.PublicKey = from.PublicKey;
}

// A server keeps its keys over edits that don't send them.
Result<void> completeKeys(const json::value& stored, AmneziaWGServer& server) {
  if (server.PrivateKey.empty()) {
    if (const auto before = AmneziaWGServerOf(stored); before && *before) takeKeys(**before, server);
    if (server.PrivateKey.empty()) {
      const WireguardKeypair fresh = GenerateWireguardKeypair();
      server.PrivateKey = fresh.PrivateKey;
      server.PublicKey = fresh.PublicKey;
    }
  }
  if (!server.PublicKey.empty()) return {};
  server.PublicKey = TRY(Blame({"privateKey", "format"},
                               Wrap(PublicKeyFromPrivate(server.PrivateKey), "derive server public key")));
  return {};
}

// Returns nullopt if the subnet has no such address.
std::optional<std::string> firstHostOf(const std::string& subnet, std::size_t addressSize) {
  const auto prefix = net::Prefix::Parse(subnet);
  if (!prefix || !IsPrefix(subnet) || prefix->Network.Bytes.size() != addressSize) return std::nullopt;
  const int hostBits = static_cast<int>(addressSize) * 8 - prefix->Bits;
  if (hostBits == 0) return std::nullopt;
  std::string bytes = prefix->Network.Bytes;
  for (int bit = 0; bit < hostBits; ++bit)
    bytes[addressSize - 1 - static_cast<std::size_t>(bit) / 8] &= static_cast<char>(~(1 << bit % 8));
  bytes.back() = static_cast<char>(bytes.back() | 1);
  return fmt::format("{}/{}", net::Address{bytes}.Text(), prefix->Bits);
}

// What is stored already may stay, so that it blocks no other edit.
Result<void> checkUsefulness(const AmneziaWGServer& before, const AmneziaWGServer& server) {
  constexpr int longestPrefix = 30;  // leaves room for a client
  if (server.SubnetCIDR != before.SubnetCIDR && server.SubnetCIDR > longestPrefix)
    return FailAt({"subnetCidr"}, "invalid subnetCidr {}: must be 0..{}", server.SubnetCIDR, longestPrefix);
  using S = AmneziaWGServer;
  for (const auto& [name, value] :
       {std::pair("primaryDns", &S::PrimaryDNS), {"secondaryDns", &S::SecondaryDNS}})
    for (const std::string& address : Split(server.*value, ','))
      if (server.*value != before.*value && !Trim(address).empty() && !IsPrefix(Trim(address) + "/32"))
        return FailAt({name, "format"}, "invalid {} {}: not an IP address", name, Quoted(server.*value));
  return {};
}

Result<void> checkSubnets(const AmneziaWGServer& server) {
  constexpr const char* noPrefix = "no address with a prefix length";
  if (server.IPv6Enabled) {
    const std::string& subnet = server.IPv6Subnet;
    if (Trim(subnet).empty())
      return FailAt({"ipv6Subnet", "required"}, "ipv6Subnet is required when IPv6 is enabled");
    if (!IsPrefix(subnet))
      return FailAt({"ipv6Subnet"}, "invalid ipv6Subnet {}: {}", Quoted(subnet), noPrefix);
    if (!subnet.contains(':'))
      return FailAt({"ipv6Subnet"}, "invalid ipv6Subnet {}: not an IPv6 prefix", Quoted(subnet));
  }
  if (server.SubnetCIDR > 32)
    return FailAt({"subnetCidr"}, "invalid subnetCidr {}: must be 0..32", server.SubnetCIDR);
  const std::string& subnet = server.SubnetIP;
  if (!IsPrefix(subnet + "/24"))
    return FailAt({"subnetIp", "format"}, "invalid subnetIp {}: {}", Quoted(subnet), noPrefix);
  if (subnet.contains(':'))
    return FailAt({"subnetIp"}, "invalid subnetIp {}: not an IPv4 address", Quoted(subnet));
  return {};
}

Result<void> check(const AmneziaWGServer& server) {
  TRY(ValidateServerObfuscation(server));
  TRY(checkSubnets(server));
  TRY(ValidateInterfaces(server));
  for (const auto& [name, value] : ToStoredForm(server))
    if (value.is_string()) TRY(ValidateConfigValue(name, value.get_string()));
  if (server.MTU != 0) TRY(ValidateMTU(server.MTU));
  return Blame({"privateKey", "format"}, Wrap(KeyToHex(server.PrivateKey), "invalid privateKey"));
}

}  // namespace

std::span<const Field> AmneziaWGServer::Fields() {
  using S = AmneziaWGServer;
  static constexpr Field fields[] = {
      Key<&S::PrivateKey>("privateKey"),
      Key<&S::PublicKey>("publicKey"),
      Key<&S::SubnetIP>("subnetIp"),
      Key<&S::SubnetCIDR>("subnetCidr"),
      Key<&S::MTU>("mtu").OmitEmpty(),
      Key<&S::PrimaryDNS>("primaryDns"),
      Key<&S::SecondaryDNS>("secondaryDns"),
      Key<&S::ExternalInterface>("externalInterface").OmitEmpty(),
      Key<&S::IPv6Enabled>("ipv6Enabled").OmitEmpty(),
      Key<&S::IPv6Subnet>("ipv6Subnet").OmitEmpty(),
      Key<&S::IPv6ExternalInterface>("ipv6ExternalInterface").OmitEmpty(),
      Key<&S::RouteThroughXray>("routeThroughXray").OmitEmpty(),
      Key<&S::KernelMode>("kernelMode").OmitEmpty(),
  };
  return fields;
}

std::int64_t EffectiveMTU(std::int64_t mtu, std::int64_t s4) {
  return mtu > 0 ? mtu : std::max(usualMTU - std::max<std::int64_t>(s4, 0), smallestUsualMTU);
}

std::vector<std::string> OwnAddresses(const AmneziaWGServer& server) {
  const std::string subnet =
      fmt::format("{}/{}", server.SubnetIP, server.SubnetCIDR > 0 ? server.SubnetCIDR : 24);
  std::vector<std::string> addresses{firstHostOf(subnet, 4).value_or(subnet)};
  if (server.IPv6Enabled)
    if (auto address = firstHostOf(server.IPv6Subnet, 16)) addresses.push_back(*std::move(address));
  return addresses;
}

std::string OwnIPv6Interface(const AmneziaWGServer& server) {
  if (!server.IPv6Enabled) return "";
  return server.IPv6ExternalInterface.empty() ? server.ExternalInterface : server.IPv6ExternalInterface;
}

Result<void> ValidateMTU(std::int64_t mtu) {
  if (mtu >= smallestMTU && mtu <= largestMTU) return {};
  return FailAt({"mtu"}, "invalid mtu {}: must be 0 or {}..{}", mtu, smallestMTU, largestMTU);
}

Result<std::optional<AmneziaWGServer>> AmneziaWGServerOf(const json::value& settings) {
  const json::value* block = FindMember(settings, "server");
  if (!block || block->is_null()) return std::nullopt;
  if (!block->is_object()) return Fail("amneziawg: invalid settings: server is no object");
  AmneziaWGServer server;
  Obfuscation31& obfuscation = server;
  auto read = ReadJson(Obfuscation31::Fields(), block->get_object(), &obfuscation);
  if (read) read = ReadJson(AmneziaWGServer::Fields(), block->get_object(), &server);
  TRY(Wrap(std::move(read), "amneziawg: invalid settings"));
  return server;
}

Result<void> ValidateInterfaceName(std::string_view name) {
  const auto fits = [](unsigned char c) {
    return c < 128 && (std::isalnum(c) || std::string_view("_.@:-").contains(c));
  };
  if (!name.empty() && name.size() <= 15 && std::ranges::all_of(name, fits)) return {};
  return Fail(
      "invalid interface name {}: must be 1-15 characters of letters, digits, '.', '_', '@', ':' or '-'",
      Quoted(name));
}

Result<void> ValidateInterfaces(const AmneziaWGServer& server) {
  for (const auto& [key, name] : {std::pair("externalInterface", &server.ExternalInterface),
                                  std::pair("ipv6ExternalInterface", &server.IPv6ExternalInterface)})
    if (!name->empty()) TRY(Blame({key}, Wrap(ValidateInterfaceName(*name), "{}", key)));
  return {};
}

AmneziaWGServer DefaultAmneziaWGServer() {
  AmneziaWGServer server{GenerateObfuscation31()};
  const WireguardKeypair keys = GenerateWireguardKeypair();
  server.PrivateKey = keys.PrivateKey;
  server.PublicKey = keys.PublicKey;
  server.SubnetIP = "10.8.1.0";
  server.SubnetCIDR = 24;
  server.PrimaryDNS = "8.8.8.8";
  server.SecondaryDNS = "8.8.4.4";
  return server;
}

Result<void> NormalizeAmneziaWGServer(const json::value& stored, AmneziaWGServer& server) {
  const AmneziaWGServer before = AmneziaWGServerOf(stored).value_or(std::nullopt).value_or(AmneziaWGServer());
  auto completed = completeKeys(stored, server);
  if (completed) NormalizeObfuscation(server);
  if (completed) completed = check(server);
  if (completed) completed = checkUsefulness(before, server);
  return Wrap(std::move(completed), "amneziawg");
}

json::object ToStoredForm(const AmneziaWGServer& server) {
  json::object stored = ParseJsonObject(ToJson(server).Text).Take();
  const Obfuscation31& obfuscation = server;
  for (auto& member : ParseJsonObject(ToJson(obfuscation).Text).Take()) stored.insert(std::move(member));
  return stored;
}

Result<void> ValidateKernelWishes(const KernelWishes& wishes) {
  std::vector<std::string> reasons = wishes.HostLacks;
  if (wishes.IPv6)
    reasons.push_back(
        "per-peer IPv6 egress is not supported in kernel mode yet; disable IPv6 on this inbound first");
  if (wishes.ForwardedPorts)
    reasons.push_back(
        "per-client port forwarding is not supported in kernel mode yet; clear the forwarded ports first");
  if (wishes.RouteThroughXray)
    reasons.push_back(
        "routeThroughXray has no kernel-mode implementation; it would leave the tunnel with no egress path "
        "-- turn it off first");
  if (!IsAnyListen(wishes.Listen))
    reasons.push_back(
        fmt::format("kernel mode cannot bind to the configured listen address {}; clear it or "
                    "use a wildcard",
                    Quoted(wishes.Listen)));
  if (reasons.empty()) return {};
  return FailAt({"kernelMode"}, "kernel mode unavailable: {}", Join(reasons, "; "));
}
