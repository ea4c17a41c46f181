// An endpoint is one address under which an inbound is offered, together with what differs there from the
// inbound's own settings. Every share link, Clash proxy and Xray configuration is written for one endpoint.
#pragma once

#include <optional>

#include "base/json/json.h"

namespace subscription {

// An empty or false member means "as the inbound has it".
struct Endpoint {
  enum class Source {
    Inbound,  // the inbound's own address and port; overrides nothing
    ExternalProxy,  // an element of "externalProxy" in the stream settings
    Host,
  };

  Source From = Source::Inbound;
  std::string Address;  // an IPv6 address may be in brackets
  std::optional<std::int64_t> Port;  // missing only in a malformed external proxy
  std::string Remark;  // a part of the name, see Names
  bool RemarkFinal = false;  // the remark is the whole name
  std::string ServerDescription;

  std::string ForceTls;  // "same", "tls" or "none"; an external proxy may hold anything
  std::string Sni;
  std::string Fingerprint;
  std::string CipherSuites;
  std::vector<std::string> Alpn;
  std::vector<std::string> PinnedPeerCertSha256;
  std::string EchConfigList;
  std::string VerifyPeerCertByName;
  bool AllowInsecure = false;

  std::string HostHeader;
  std::string Path;
  std::string SockoptParams;  // JSON, not validated
  std::string MuxParams;  // JSON, not validated
  std::string FinalMask;  // JSON, not validated
  std::string VlessRoute;
  std::string MihomoIpVersion;
  bool MihomoX25519 = false;
};

// Reads an element of "externalProxy". Members of the wrong type count as missing.
Endpoint ExternalProxyToEndpoint(const json::object& element);

}  // namespace subscription
