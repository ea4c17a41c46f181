// The settings of an AmneziaWG inbound: reading and validating them, and generating obfuscation parameters.
#pragma once

#include "base/fields.h"
#include "base/json.h"

// The fields of the "server" object that the panel's rules depend on.
struct AmneziaWGServer {
  std::string SubnetIP;
  std::int64_t SubnetCIDR = 0;  // 0 stands for 24
  bool IPv6Enabled = false;
  std::string IPv6Subnet;
  bool KernelMode = false;  // served by the host's kernel instead of the panel
  bool RouteThroughXray = false;

  static std::span<const Field> Fields();
};

// Returns nullopt if the settings have no "server". Fails if it is malformed.
Result<std::optional<AmneziaWGServer>> AmneziaWGServerOf(const json::value& settings);

// Rejects control characters, which could inject lines. Apply it to every value that is written to a
// configuration file of the kernel or of a client. `name` is for the error message.
Result<void> ValidateConfigValue(std::string_view name, std::string_view value);

// The features that an inbound asks for and that kernel mode doesn't support.
struct KernelWishes {
  bool IPv6 = false;
  bool ForwardedPorts = false;
  bool RouteThroughXray = false;
  std::string Listen;  // only a wildcard is supported
};

// Fails, listing every reason, if any unsupported feature is requested.
Result<void> ValidateKernelWishes(const KernelWishes& wishes);

// Returns random parameters that keep a server's packets from looking like WireGuard. They are fields of the
// server's settings, and its clients must use the same values.
json::object GenerateObfuscation31();
