// Finds sites that a REALITY inbound can pose as: they negotiate TLS 1.3, HTTP/2 and X25519, and have a valid
// certificate.
#pragma once

#include "base/json/fields.h"
#include "net/dial.h"
#include "store/panel/settings.h"

namespace outbounds {

struct RealityScanResult {
  std::string Target;  // "host:port"; by the name in the certificate if none was given
  std::string Host;
  std::string IP;  // "" if a name was dialled
  std::int64_t Port = 0;
  bool Feasible = false;
  bool PrivateTarget = false;
  bool TLS13 = false;
  std::string TLSVersion;  // "" if no handshake was completed
  bool H2 = false;
  std::string ALPN;
  bool X25519 = false;
  std::string CurveID;  // the name of the key exchange
  bool CertValid = false;
  bool CertChainValid = false;  // whatever its name
  std::int64_t CertChainBytes = 0;
  std::string CertSubject;
  std::string CertIssuer;
  std::string NotAfter;
  std::vector<std::string> ServerNames;
  std::int64_t LatencyMs = 0;
  std::string Reason;  // why it isn't feasible

  static std::span<const Field> Fields();
};

struct RealityTarget {
  std::string Address;  // "host:port" or a host, whose port is 443
  std::string ServerName;  // "" to send none
  int ProxyProtocol = 0;  // the version of the header that the target expects; 0 for none
  net::Reach Reach = net::Reach::Public;
};

// Takes at most 10 s. Fails only if the target can't be understood; else the result tells what is wrong.
Result<RealityScanResult> ScanRealityTarget(const Context& context, const RealityTarget& target);

// Scans targets and ranges such as "192.0.2.0/24", and returns the best first. Private addresses are refused.
// May take some minutes.
std::vector<RealityScanResult> ScanRealityTargets(const Context& context,
                                                  const std::vector<std::string>& targets);

// Splits a comma-separated list for ScanRealityTargets. Returns the candidates in the settings if it is
// empty.
std::vector<std::string> RealityTargets(const store::Settings& settings, const std::string& list);

}  // namespace outbounds
