// How a client secures its connection to a server.
//
// The settings of an inbound and those of an outbound hold these values in different places. Both are read
// into this form, and share links, Clash profiles and Xray configurations are written from it alone.
#pragma once

#include <optional>

#include "base/json/json.h"

// An optional member is nullopt where the settings lack it, which share links tell from an empty one.
struct ClientTls {
  std::string Security;  // "tls", "reality", "none" or ""; what is stored may be anything else

  std::optional<std::string> ServerName;
  std::optional<std::string> Fingerprint;  // of the browser to imitate
  std::vector<std::string> Alpn;
  std::string CipherSuites;
  std::string EchConfigList;
  std::string VerifyPeerCertByName;
  std::vector<std::string> Pins;  // the SHA-256 of certificates, in hex; what can't be read stays as it is
  bool AllowInsecure = false;  // the certificate is not checked
  bool IsSelfSigned = false;  // no authority vouches for the certificate: apps need a pin, or must accept any
  bool NeedsTls13 = false;  // the server speaks nothing older

  std::string PublicKey;  // of REALITY, as are ShortId, SpiderX and Mldsa65Verify
  std::string ShortId;
  std::string SpiderX;
  std::string Mldsa65Verify;
};

// Which of a REALITY inbound's server names and short ids a client is told.
enum class RealityNames { First, Random };

// Reads the stream settings of an inbound. `security` is "tls" for protocols that always use it.
ClientTls TlsOfInbound(std::string_view security, const json::value& stream, RealityNames names);

// Reads the stream settings of an outbound.
ClientTls TlsOfOutbound(const json::value& stream);

// Replaces a fingerprint that can't do TLS 1.3 where a connection needs that, as REALITY, ECH and flows do.
void FitFingerprint(ClientTls& tls, bool hasFlow);
