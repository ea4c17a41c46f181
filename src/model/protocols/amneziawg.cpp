#include "model/protocols/amneziawg.h"

#include "base/text.h"
#include "model/ports.h"

std::span<const Field> AmneziaWGServer::Fields() {
  static constexpr Field fields[] = {
      Key<&AmneziaWGServer::SubnetIP>("subnetIp"),
      Key<&AmneziaWGServer::SubnetCIDR>("subnetCidr"),
      Key<&AmneziaWGServer::IPv6Enabled>("ipv6Enabled"),
      Key<&AmneziaWGServer::IPv6Subnet>("ipv6Subnet"),
      Key<&AmneziaWGServer::KernelMode>("kernelMode"),
      Key<&AmneziaWGServer::RouteThroughXray>("routeThroughXray"),
  };
  return fields;
}

Result<std::optional<AmneziaWGServer>> AmneziaWGServerOf(const json::value& settings) {
  const json::value* server = FindMember(settings, "server");
  if (!server || server->is_null()) return std::nullopt;
  if (!server->is_object()) return Fail("amneziawg: invalid settings: server is no object");
  auto read = FromJson<AmneziaWGServer>(server->get_object());
  if (!read) return Wrap(std::move(read).error(), "amneziawg: invalid settings");
  return *std::move(read);
}

Result<void> ValidateConfigValue(std::string_view name, std::string_view value) {
  const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7F; };
  if (std::ranges::any_of(value, isControl))
    return Fail("invalid {}: control characters are not allowed", name);
  return {};
}

Result<void> ValidateKernelWishes(const KernelWishes& wishes) {
  std::vector<std::string> reasons;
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
  return Fail("kernel mode unavailable: {}", Join(reasons, "; "));
}
