// The settings of an MTProto inbound, and the secrets of its clients. A secret is "ee", a key of 32 hex
// digits, and the hex-encoded fake-TLS domain, to which the connection pretends to go.
#pragma once

#include <string>
#include <string_view>

#include "base/json/fields.h"

// How the inbound's proxy behaves.
struct MtprotoServer {
  // Where connections without a valid secret are sent, instead of the domain that they pretend to go to.
  struct Fronting {
    std::string IP;
    std::int64_t Port = 0;  // 0 for the usual one
    bool ProxyProtocol = false;

    bool operator==(const Fronting&) const = default;
    static std::span<const Field> Fields();
  };

  bool Debug = false;
  bool ProxyProtocolListener = false;  // connections begin with a PROXY protocol header
  std::string PreferIP;  // "" or for example "prefer-ipv4"
  Fronting DomainFronting;
  std::int64_t ThrottleMaxConnections = 0;  // 0 for no limit
  std::int64_t PendingHandshakesMaxPerIP = 0;  // 0 for no limit
  std::string PublicIPv4;
  std::string PublicIPv6;
  bool RouteThroughXray = false;
  std::int64_t RouteXrayPort = 0;  // of loopback, where outgoing connections then enter the core

  bool operator==(const MtprotoServer&) const = default;
  static std::span<const Field> Fields();
};

// Fails for values that can't be read, and for those with which no proxy would start.
Result<MtprotoServer> MtprotoServerOf(const json::value& settings);

// Whether the text is a secret in its full form.
bool IsFakeTLSSecret(std::string_view text);

// Returns a secret with a random key.
std::string GenerateFakeTLSSecret(std::string_view domain);

// Returns the secret with the same key and this domain.
std::string WithFakeTlsDomain(std::string_view secret, std::string_view domain);

// Rewrites each client's secret in the full form, with the inbound's domain if it has no domain and a new key
// if it has no valid key. A secret for which there is no domain at all is left alone. Returns whether any
// changed.
bool HealMtprotoClientSecrets(json::object& settings);

// Removes the inbound's own "secret", as secrets belong to clients. Returns whether there was one.
bool StripMtprotoInboundSecret(json::object& settings);

// Removes the inbound's own "adTag", as ad tags belong to clients. Returns whether there was one.
bool StripMtprotoInboundAdTag(json::object& settings);
