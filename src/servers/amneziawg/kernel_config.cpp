#include "servers/amneziawg/kernel_config.h"

#include "base/encoding/encoding.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/ports.h"
#include "model/protocols/amneziawg_config.h"
#include "net/address_guard.h"
#include "servers/amneziawg/device_text.h"

namespace servers::amneziawg {
namespace {

constexpr std::string_view namePrefix = "tolvi-awg";
constexpr std::string_view peerKeys[] = {"PublicKey", "PresharedKey", "AllowedIPs"};

// The parameters of the obfuscation are called as in JSON, but with a capital.
bool isInterfaceKey(std::string_view key) {
  const auto isCalled = [&](const Field& field) {
    std::string name = field.Json;
    name[0] = static_cast<char>(std::toupper(name[0]));
    return name == key;
  };
  return key == "PrivateKey" || key == "ListenPort" || std::ranges::any_of(Obfuscation31::Fields(), isCalled);
}

std::string markerOf(std::string_view interface) {
  return fmt::format("# korvo-owned-amneziawg: {}\n", interface);
}

void appendEntry(std::string& text, std::string_view key, const auto& value) {
  fmt::format_to(std::back_inserter(text), "{} = {}\n", key, value);
}

Result<void> checkValues(const Instance& instance) {
  for (const auto& [name, value] : ToStoredForm(instance.Server))
    if (value.is_string()) TRY(ValidateConfigValue(name, value.get_string()));
  for (const Peer& peer : instance.Peers) TRY(ValidateConfigValue("email", peer.Email));
  return {};
}

// `awg syncconf` leaves a preshared key in force unless the file has another one. Zeros stand for none.
std::string presharedKeyOf(const UsablePeer& peer) {
  return peer.PresharedKey.empty() ? Base64Encode(std::string(32, '\0'))
                                   : KeyToBase64(peer.PresharedKey).value();
}

void appendPeers(std::string& text, std::span<const UsablePeer> peers) {
  for (const UsablePeer& peer : peers) {
    if (peer.Prefixes.empty()) continue;
    text += "\n[Peer]\n";
    text += fmt::format("# {}\n", peer.Email);
    appendEntry(text, "PublicKey", KeyToBase64(peer.PublicKey).value());
    appendEntry(text, "PresharedKey", presharedKeyOf(peer));
    std::vector<std::string> prefixes;
    for (const net::Prefix& prefix : peer.Prefixes)
      prefixes.push_back(fmt::format("{}/{}", prefix.Network.Text(), prefix.Bits));
    appendEntry(text, "AllowedIPs", Join(prefixes, ", "));
  }
}

Result<std::string> renderFile(const Instance& instance, std::vector<std::string>& warnings) {
  if (instance.Server.PrivateKey.empty()) return Fail("inbound {} has no private key", instance.Id);
  TRY(checkValues(instance));
  std::string text = markerOf(KernelInterfaceName(instance.Id)) + "[Interface]\n";
  appendEntry(text, "PrivateKey", TRY(KeyToBase64(instance.Server.PrivateKey)));
  appendEntry(text, "ListenPort", instance.Port);
  Obfuscation31 obfuscation = instance.Server;
  obfuscation.HeaderProtectionKey = TRY(KeyToBase64(Trim(obfuscation.HeaderProtectionKey)));
  for (const ObfuscationLine& line : ObfuscationLines(obfuscation)) text += line.Text + '\n';
  appendPeers(text, UsablePeers(instance, warnings));
  return text;
}

Result<std::vector<std::string>> ownAddresses(const Instance& instance) {
  std::vector<std::string> addresses;
  for (const std::string& entry : instance.Addresses()) {
    const auto prefix = TRY(Wrap(net::Prefix::Parse(entry), "parse interface address {}", Quoted(entry)));
    if (entry.contains(':'))
      return Fail("inbound {}: kernel mode is IPv4-only, got {}", instance.Id, Quoted(entry));
    addresses.push_back(fmt::format("{}/{}", prefix.Network.Text(), prefix.Bits));
  }
  if (addresses.empty()) return Fail("inbound {} has no interface address", instance.Id);
  return addresses;
}

// nft takes a prefix only with its host bits cleared.
std::string networkOf(const std::string& address) {
  const net::Prefix prefix = net::Prefix::Parse(address).value();
  return fmt::format("{}/{}", prefix.First().Text(), prefix.Bits);
}

// The input is one transaction, so the old table's rules hold until the new ones do.
std::string natInput(std::int64_t inboundId, const KernelConfig& config) {
  std::string text = NatRemoval(inboundId) + fmt::format("table ip {} {{\n", NatTable(inboundId));
  text += "\tchain postrouting {\n\t\ttype nat hook postrouting priority 100; policy accept;\n";
  for (const std::string& address : config.Addresses) {
    const std::string clients = networkOf(address);
    // At such addresses a cloud tells its servers their secrets, and may answer questions of DNS.
    text += fmt::format("\t\tip saddr {} ip daddr 169.254.0.0/16 tcp dport != 53 drop\n", clients);
    text += fmt::format("\t\tip saddr {} oifname {} masquerade\n", clients, Quoted(config.Egress));
  }
  return text + "\t}\n}\n";
}

Result<KernelConfig> makeConfig(const Instance& instance, const std::function<std::string()>& defaultEgress) {
  const AmneziaWGServer& server = instance.Server;
  if (instance.Id <= 0) return Fail("invalid inbound id {}", instance.Id);
  KernelConfig config{.Name = KernelInterfaceName(instance.Id)};
  TRY(Wrap(ValidateInterfaceName(config.Name), "inbound {}", instance.Id));
  if (!IsAnyListen(Trim(instance.Listen)))
    return Fail("kernel mode cannot bind to listen address {}; clear it or use a wildcard",
                Quoted(instance.Listen));
  config.File = TRY(renderFile(instance, config.Warnings));
  config.Addresses = TRY(ownAddresses(instance));
  config.MTU = EffectiveMTU(server.MTU, server.S4);
  config.Nat = NatRemoval(instance.Id);
  if (server.RouteThroughXray) return config;
  config.Egress = EgressOf(server, defaultEgress);
  TRY(ValidateInterfaceName(config.Egress));
  config.Nat = natInput(instance.Id, config);
  return config;
}

}  // namespace

bool KernelConfig::HasStructureOf(const KernelConfig& other) const {
  return InterfaceSection(File) == InterfaceSection(other.File) && Addresses == other.Addresses &&
         MTU == other.MTU;
}

Result<KernelConfig> MakeKernelConfig(const Instance& instance,
                                      const std::function<std::string()>& defaultEgress) {
  return Wrap(makeConfig(instance, defaultEgress), "amneziawgkern");
}

std::string EgressOf(const AmneziaWGServer& server, const std::function<std::string()>& defaultEgress) {
  if (server.RouteThroughXray) return "";
  return server.ExternalInterface.empty() ? defaultEgress() : server.ExternalInterface;
}

std::string KernelInterfaceName(std::int64_t inboundId) { return fmt::format("{}{}", namePrefix, inboundId); }

std::optional<std::int64_t> InboundOfKernelInterface(std::string_view name) {
  if (!name.starts_with(namePrefix)) return std::nullopt;
  const auto id = ParseInteger(name.substr(namePrefix.size()));
  if (!id || *id <= 0 || KernelInterfaceName(*id) != name) return std::nullopt;
  return id;
}

std::string NatTable(std::int64_t inboundId) { return fmt::format("tolvi_awg{}", inboundId); }

// Adding the table first keeps the removal from failing where there is none.
std::string NatRemoval(std::int64_t inboundId) {
  return fmt::format("add table ip {0}\ndelete table ip {0}\n", NatTable(inboundId));
}

std::string_view InterfaceSection(std::string_view file) { return file.substr(0, file.find("\n[Peer]")); }

bool IsKernelFile(std::string_view file, std::string_view interface) {
  const std::string marker = markerOf(interface);
  if (!file.starts_with(marker) || file.find_first_of(std::string_view("\r\0", 2)) != file.npos) return false;
  enum { Start, Interface, Peer } section = Start;
  for (const std::string& line : Split(file.substr(marker.size()), '\n')) {
    if (line.empty()) continue;
    if (line == "[Interface]") {
      if (section != Start) return false;
      section = Interface;
    } else if (line == "[Peer]") {
      if (section == Start) return false;
      section = Peer;
    } else if (line.starts_with('#')) {
      if (section != Peer) return false;
    } else {
      const std::size_t equals = line.find(" = ");
      if (section == Start || equals == line.npos || equals + 3 == line.size()) return false;
      const std::string key = line.substr(0, equals);
      if (section == Peer ? !std::ranges::count(peerKeys, key) : !isInterfaceKey(key)) return false;
    }
  }
  return section != Start;
}

Result<std::string> PublicKeyOfKernelFile(std::string_view file) {
  constexpr std::string_view start = "PrivateKey = ";
  std::string key;
  for (const std::string& line : Split(file, '\n')) {
    if (!line.starts_with(start)) continue;
    if (!key.empty()) return Fail("owned config has multiple private keys");
    key = line.substr(start.size());
  }
  return Wrap(PublicKeyFromPrivate(key), "owned config has an invalid private key");
}

}  // namespace servers::amneziawg
