#include "model/protocols/amneziawg.h"

#include "base/encoding.h"
#include "base/random.h"
#include "base/text.h"
#include "model/ports.h"

namespace {

constexpr std::size_t keyBytes = 32;
constexpr std::int64_t usualMTU = 1420;
constexpr std::int64_t smallestMTU = 1280;  // that IPv6 allows
constexpr std::int64_t headerBand = 536'870'910;  // a quarter of all header values

std::int64_t between(std::int64_t least, std::int64_t most) { return least + RandomBelow(most - least + 1); }

// A random range, whose lower bound and width are each drawn between two limits.
struct Range {
  Range(std::int64_t least, std::int64_t most, std::int64_t narrowest, std::int64_t widest)
      : Low(between(least, most)), High(Low + between(narrowest, widest)) {}
  std::string Text() const { return fmt::format("{}-{}", Low, High); }

  std::int64_t Low;
  std::int64_t High;
};

// Packet types are recognized by their length. A handshake initiation is 56 bytes longer than a response, and
// their prefixes must not cancel that out.
std::int64_t responsePrefix(std::int64_t first) {
  for (;;)
    if (const std::int64_t second = between(15, 150); second != first + 56) return second;
}

}  // namespace

std::span<const Field> AmneziaWGServer::Fields() {
  static constexpr Field fields[] = {
      Key<&AmneziaWGServer::PrivateKey>("privateKey"),
      Key<&AmneziaWGServer::PublicKey>("publicKey"),
      Key<&AmneziaWGServer::SubnetIP>("subnetIp"),
      Key<&AmneziaWGServer::SubnetCIDR>("subnetCidr"),
      Key<&AmneziaWGServer::IPv6Enabled>("ipv6Enabled"),
      Key<&AmneziaWGServer::IPv6Subnet>("ipv6Subnet"),
      Key<&AmneziaWGServer::KernelMode>("kernelMode"),
      Key<&AmneziaWGServer::RouteThroughXray>("routeThroughXray"),
      Key<&AmneziaWGServer::MTU>("mtu"),
      Key<&AmneziaWGServer::PrimaryDNS>("primaryDns"),
      Key<&AmneziaWGServer::SecondaryDNS>("secondaryDns"),
      Key<&AmneziaWGServer::Jc>("jc"),
      Key<&AmneziaWGServer::Jmin>("jmin"),
      Key<&AmneziaWGServer::Jmax>("jmax"),
      Key<&AmneziaWGServer::S1>("s1"),
      Key<&AmneziaWGServer::S2>("s2"),
      Key<&AmneziaWGServer::S3>("s3"),
      Key<&AmneziaWGServer::S4>("s4"),
      Key<&AmneziaWGServer::H1>("h1"),
      Key<&AmneziaWGServer::H2>("h2"),
      Key<&AmneziaWGServer::H3>("h3"),
      Key<&AmneziaWGServer::H4>("h4"),
      Key<&AmneziaWGServer::I1>("i1"),
      Key<&AmneziaWGServer::I2>("i2"),
      Key<&AmneziaWGServer::I3>("i3"),
      Key<&AmneziaWGServer::I4>("i4"),
      Key<&AmneziaWGServer::I5>("i5"),
      Key<&AmneziaWGServer::HeaderProtectionKey>("headerProtectionKey"),
      Key<&AmneziaWGServer::ContentPaddingAddition>("contentPaddingAddition"),
      Key<&AmneziaWGServer::RekeyAfterTime>("rekeyAfterTime"),
      Key<&AmneziaWGServer::RekeyTimeout>("rekeyTimeout"),
      Key<&AmneziaWGServer::RejectAfterTime>("rejectAfterTime"),
      Key<&AmneziaWGServer::KeepaliveTimeout>("keepaliveTimeout"),
      Key<&AmneziaWGServer::MaxHandshakeAttempts>("maxHandshakeAttempts"),
      Key<&AmneziaWGServer::RandomTrailers>("randomTrailers"),
      Key<&AmneziaWGServer::DisableCookies>("disableCookies"),
  };
  return fields;
}

std::int64_t EffectiveMTU(const AmneziaWGServer& server) {
  return server.MTU > 0 ? server.MTU : std::max(usualMTU - std::max<std::int64_t>(server.S4, 0), smallestMTU);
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

json::object GenerateObfuscation31() {
  const std::int64_t junk = between(40, 89);
  const std::int64_t prefix = between(15, 150);
  const Range rekey(100, 120, 10, 40);
  const Range reject(rekey.High + 30, rekey.High + 60, 30, 90);
  json::object parameters{{"jc", between(3, 6)},
                          {"jmin", junk},
                          {"jmax", junk + between(50, 250)},
                          {"s1", prefix},
                          {"s2", responsePrefix(prefix)},
                          {"s3", between(12, 55)},
                          {"s4", between(12, 27)},
                          {"i1", fmt::format("<r {}>", between(32, 256))},
                          {"headerProtectionKey", Base64Encode(RandomBytes(keyBytes))},
                          {"contentPaddingAddition", Range(8, 24, 8, 40).Text()},
                          {"rekeyAfterTime", rekey.Text()},
                          {"rejectAfterTime", reject.Text()},
                          {"rekeyTimeout", Range(3, 6, 1, 4).Text()},
                          {"keepaliveTimeout", Range(8, 12, 2, 8).Text()},
                          {"maxHandshakeAttempts", Range(15, 25, 5, 25).Text()},
                          {"randomTrailers", true},
                          {"disableCookies", true}};
  for (std::int64_t i = 0; i < 4; ++i)
    parameters[fmt::format("h{}", i + 1)] =
        std::to_string(between(5 + i * headerBand, 4 + (i + 1) * headerBand));
  return parameters;
}
