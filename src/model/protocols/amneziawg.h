// What the panel's rules need to know of an AmneziaWG inbound's settings.
#pragma once

#include "base/fields.h"
#include "base/json.h"

struct AmneziaWGServer {
  std::string SubnetIP;
  std::int64_t SubnetCIDR = 0;  // 0 stands for 24
  bool IPv6Enabled = false;
  std::string IPv6Subnet;
  bool KernelMode = false;  // served by the host's kernel in place of the panel
  bool RouteThroughXray = false;

  static std::span<const Field> Fields();
};
Result<std::optional<AmneziaWGServer>> AmneziaWGServerOf(const json::value& settings);  // absent as there

// Every value that gets into a configuration of the kernel or of a client passes it.
Result<void> ValidateConfigValue(std::string_view name, std::string_view value);

// What the kernel can't do. A listen address is fine as long as it is every address.
struct KernelWishes {
  bool IPv6 = false;
  bool ForwardedPorts = false;
  bool RouteThroughXray = false;
  std::string Listen;
};
Result<void> ValidateKernelWishes(const KernelWishes& wishes);

// What makes the packets of an AmneziaWG server look like no WireGuard: members of its settings, which its
// clients must have alike.
json::object GenerateObfuscation31();
