// The settings of an AmneziaWG inbound: normalizing them before they are stored, and reading them.
#pragma once

#include "model/protocols/amneziawg_obfuscation.h"

// The "server" object. Its clients are told the obfuscation and some other values.
struct AmneziaWGServer : Obfuscation31 {
  std::string PrivateKey;
  std::string PublicKey;
  std::string SubnetIP;
  std::int64_t SubnetCIDR = 0;  // 0 stands for 24
  std::int64_t MTU = 0;  // see EffectiveMTU
  std::string PrimaryDNS;
  std::string SecondaryDNS;
  std::string ExternalInterface;  // of the host: where a tunnel in the kernel leaves it
  bool IPv6Enabled = false;
  std::string IPv6Subnet;
  std::string IPv6ExternalInterface;  // of the host: has the clients' own IPv6 addresses
  bool RouteThroughXray = false;
  bool KernelMode = false;  // served by the host's kernel instead of the panel

  bool operator==(const AmneziaWGServer&) const = default;

  // Returns the fields without those of Obfuscation31, which have a list of their own.
  static std::span<const Field> Fields();
};

// Returns the configured MTU. Without one, returns the usual MTU less the prefix of data packets, but at
// least 1280.
std::int64_t EffectiveMTU(std::int64_t mtu, std::int64_t s4);

// Returns the server's own addresses in the tunnel, with prefix length: the first of each subnet.
std::vector<std::string> OwnAddresses(const AmneziaWGServer& server);

// Returns the host's interface that has the clients' own IPv6 addresses, or "" if they have none there.
std::string OwnIPv6Interface(const AmneziaWGServer& server);

// Fails for an MTU that no tunnel can have.
Result<void> ValidateMTU(std::int64_t mtu);

// Fails unless the name fits an interface of the host and the commands that get it.
Result<void> ValidateInterfaceName(std::string_view name);

// Fails unless that is true for the host's interfaces that the server names.
Result<void> ValidateInterfaces(const AmneziaWGServer& server);

// Returns nullopt if the settings have no "server". Fails if it is malformed.
Result<std::optional<AmneziaWGServer>> AmneziaWGServerOf(const json::value& settings);

// Returns the "server" object that a new inbound gets, and one that lacks it. It has fresh keys.
AmneziaWGServer DefaultAmneziaWGServer();

// Completes the keys, with those of `stored` where only they fit, and fails for values that no device can run
// with, or no client use. `stored` are the settings that these ones replace, or null.
Result<void> NormalizeAmneziaWGServer(const json::value& stored, AmneziaWGServer& server);

// Returns the object to store.
json::object ToStoredForm(const AmneziaWGServer& server);

// What keeps an inbound from being served by the kernel: features that it asks for and kernel mode lacks.
struct KernelWishes {
  std::vector<std::string> HostLacks;  // what the host lacks for it, in words
  bool IPv6 = false;
  bool ForwardedPorts = false;
  bool RouteThroughXray = false;
  std::string Listen;  // only a wildcard is supported
};

// Fails, listing every reason, unless the inbound can be served.
Result<void> ValidateKernelWishes(const KernelWishes& wishes);
