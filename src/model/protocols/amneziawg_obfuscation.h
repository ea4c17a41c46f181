// The obfuscation parameters of AmneziaWG, which disguise a tunnel's packets. Server and clients must use the
// same values.
//
// A "range" is a number such as "5", or two such as "5-9"; "" leaves the default in force. A "chain" is a
// text such as "<b 0xc700><r 8>", which net/wireguard/chain.h explains.
#pragma once

#include "base/json/fields.h"

struct Obfuscation31 {
  std::int64_t Jc = 0, Jmin = 0, Jmax = 0;  // junk packets before a handshake: their number and size
  std::int64_t S1 = 0, S2 = 0, S3 = 0, S4 = 0;  // the length of each message type's random prefix
  std::string H1, H2, H3, H4;  // each message type's header value, or a range of them
  std::string I1, I2, I3, I4, I5;  // chains, for special packets before a handshake
  std::string HeaderProtectionKey;
  std::string ContentPaddingAddition;
  std::string RekeyAfterTime;
  std::string RekeyTimeout;
  std::string RejectAfterTime;
  std::string KeepaliveTimeout;
  std::string MaxHandshakeAttempts;
  bool RandomTrailers = false;
  bool DisableCookies = false;

  bool operator==(const Obfuscation31&) const = default;
  static std::span<const Field> Fields();
};

// Returns random parameters that keep a server's packets from looking like WireGuard.
Obfuscation31 GenerateObfuscation31();

// Trims the header protection key, and removes blanks from the ranges of padding and timers.
void NormalizeObfuscation(Obfuscation31& parameters);

// Returns the parameters as devices and apps read them: a blank text is "", and a range is "5" or "5-9".
Obfuscation31 CanonicalForm(Obfuscation31 parameters);

// Whether nothing disguises the packets, so that apps for plain WireGuard can connect.
bool IsPlainWireguard(const Obfuscation31& parameters);

// Fails for parameters with which no tunnel works.
Result<void> ValidateObfuscation(const Obfuscation31& parameters);

// Like ValidateObfuscation, but also fails for sizes that not every client can send or receive.
Result<void> ValidateServerObfuscation(const Obfuscation31& parameters);

// Rejects control characters, which could inject lines. Apply it to every value that is written to a
// configuration file of the kernel or of a client. `name` is for the error message.
Result<void> ValidateConfigValue(std::string_view name, std::string_view value);
