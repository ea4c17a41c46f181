// What a proxy is told: its configuration file, and the secrets that it is given while it runs. Both are read
// strictly, so that no mistake leaves a client without its limits.
#pragma once

#include <map>
#include <optional>

#include "base/json/json.h"
#include "base/time/time.h"
#include "net/io/endpoint.h"

namespace servers::mtproto {

struct ClientTerms {
  std::string Key;  // 16 bytes
  std::string Domain;  // to which its connections pretend to go, in lower case
  bool HasAdTag = false;
  std::int64_t Quota = 0;  // bytes; 0 for none
  UnixMs Expires = 0;  // 0 for never

  bool operator==(const ClientTerms&) const = default;
};

using ClientList = std::map<std::string, ClientTerms>;  // by name

// The order in which the addresses of a server are tried.
enum class AddressChoice { PreferIPv4, PreferIPv6, OnlyIPv4, OnlyIPv6 };

struct Config {
  // The site to which strangers are led.
  struct Fronting {
    std::string Host;  // "" for the domain of the secrets
    std::uint16_t Port = 443;
    bool ProxyProtocol = false;
  };

  net::Endpoint BindTo;
  bool Debug = false;
  bool ProxyProtocolListener = false;
  AddressChoice Addresses = AddressChoice::PreferIPv4;
  net::Endpoint ApiBindTo;
  std::string ApiToken;
  Fronting DomainFronting;
  std::optional<net::Endpoint> Upstream;  // a SOCKS5 server on the way to the data centres
  std::int64_t MaxConnections = 0;  // 0 for no limit
  std::int64_t MaxPendingPerIP = 0;  // connections in their handshake; 0 for no limit
  ClientList Clients;

  // Where the proxy keeps what Whereabouts and Replays need, or "". They aren't in the configuration file.
  std::string WhereaboutsFile;
  std::string ReplaysFile;
};

Result<Config> ReadConfig(std::string_view toml);

// Takes, for example, {"NAME": {"secret": "ee...", "ad_tag": "...", "quota": "5B", "expires":
// "2027-01-01T00:00:00Z"}}.
Result<ClientList> ReadClients(const json::object& secrets);

}  // namespace servers::mtproto
