// What subscriptions need of an inbound, parsed once and shared by all requests.
#pragma once

#include <unordered_map>

#include "model/clients/client.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/inbound.h"
#include "net/served_certificates.h"
#include "subscription/collect/endpoint.h"

namespace subscription {

// The keys and addresses that a client has on one WireGuard or AmneziaWG inbound.
struct TunnelIdentity {
  std::string PrivateKey;
  std::string PublicKey;
  std::string PreSharedKey;
  std::vector<std::string> AllowedIPs;
  std::optional<KeepAliveValue> KeepAlive;
};

// An inbound that only listens internally and is the fallback of another one appears as clients reach it:
// with that inbound's listen address, port, security and external proxies.
//
// Settings holds the server's secrets, and Stream options of the server's side. Copy members out of them by
// name, never wholesale.
struct InboundView {
  Inbound Row;  // with empty Settings and StreamSettings
  json::value Settings;  // always an object; without "clients"
  json::value Stream;  // always an object; from ShareableStream, and without "externalProxy"
  std::string Network;  // Stream's "network", or ""
  std::string Security;  // Stream's "security", or ""
  std::string PublicKey;  // derived from the "secretKey" of a WireGuard inbound; "" if that fails

  // False if connections reach it only through another inbound, which is disabled or was deleted.
  bool IsReachable = true;

  std::vector<net::ServedCertificate> Certificates;  // what the server shows; see CertificatesOf

  std::vector<Endpoint> ExternalProxies;
  std::vector<Host> Hosts;  // disabled ones too, by sort order and id
  std::unordered_map<std::string, TunnelIdentity> Peers;  // by case-folded email; tunnels only
};

}  // namespace subscription
