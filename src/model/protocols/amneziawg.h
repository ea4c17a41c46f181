// The settings of an AmneziaWG inbound: reading and validating them, and generating obfuscation parameters.
#pragma once

#include "base/fields.h"
#include "base/json.h"

// The "server" object, as far as the panel's rules and the clients' configurations depend on it.
struct AmneziaWGServer {
  std::string PrivateKey;
  std::string PublicKey;
  std::string SubnetIP;
  std::int64_t SubnetCIDR = 0;  // 0 stands for 24
  bool IPv6Enabled = false;
  std::string IPv6Subnet;
  bool KernelMode = false;  // served by the host's kernel instead of the panel
  bool RouteThroughXray = false;
  std::int64_t MTU = 0;  // see EffectiveMTU
  std::string PrimaryDNS;
  std::string SecondaryDNS;

  // The obfuscation, which server and clients must agree on.
  std::int64_t Jc = 0, Jmin = 0, Jmax = 0;  // junk packets before a handshake: their number and size
  std::int64_t S1 = 0, S2 = 0, S3 = 0, S4 = 0;  // the length of each message type's random prefix
  std::string H1, H2, H3, H4;  // each message type's header value, or a range of them
  std::string I1, I2, I3, I4, I5;  // special packets before a handshake
  std::string HeaderProtectionKey;
  std::string ContentPaddingAddition;
  std::string RekeyAfterTime;
  std::string RekeyTimeout;
  std::string RejectAfterTime;
  std::string KeepaliveTimeout;
  std::string MaxHandshakeAttempts;
  bool RandomTrailers = false;
  bool DisableCookies = false;

  static std::span<const Field> Fields();
};

// Returns the configured MTU. Without one, leaves room for the prefix of data packets, but is at least 1280.
std::int64_t EffectiveMTU(const AmneziaWGServer& server);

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
