#include "outbounds/vpn/pia/registration.h"

#include "base/encoding/encoding.h"
#include "base/json/fields.h"
#include "base/text/host_port.h"
#include "net/certificates.h"

namespace outbounds {
namespace {

constexpr std::size_t longestRegistration = 64 << 10;

struct Reply {
  std::string Status;
  std::string PeerAddress;
  std::string ServerKey;
  std::string ServerAddress;
  std::int64_t ServerPort = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Reply::Status>("status"),          Key<&Reply::PeerAddress>("peer_ip"),
        Key<&Reply::ServerKey>("server_key"),   Key<&Reply::ServerAddress>("server_ip"),
        Key<&Reply::ServerPort>("server_port"),
    };
    return fields;
  }
};

template <class... Args>
auto invalid(fmt::format_string<Args...> format, Args&&... args) {
  return FailAs(PiaRegistrationResponseInvalid, format, std::forward<Args>(args)...);
}

Result<void> check(const PiaKeyRequest& request) {
  if (!IsPiaAddress(request.Server.Address) || !IsPiaHost(request.Server.Host))
    return FailAs(PiaInvalidInput, "The selected PIA WireGuard server is invalid.");
  if (!IsPiaSecret(request.Token, 16, 4096))
    return FailAs(PiaTokenRejected, "The PIA authentication token is invalid.");
  if (!IsWireguardKey(request.PublicKey))
    return FailAs(PiaInvalidInput, "The WireGuard public key is invalid.");
  if (!net::CheckCertificateBundle(request.Authority))
    return FailAs(net::CertificateRefused, "The PIA certificate authority is invalid.");
  return {};
}

Result<PiaRegistration> read(const std::string& body) {
  const auto reply = FromJson<Reply>(body);
  if (!reply) return invalid("PIA key registration returned malformed JSON.");
  if (reply->Status != "OK")
    return FailAs(PiaRegistrationRejected, "The PIA server rejected WireGuard key registration.");
  std::string peer = reply->PeerAddress;
  if (peer.ends_with("/32")) peer.resize(peer.size() - 3);
  if (!IsPiaAddress(peer)) return invalid("PIA returned an invalid WireGuard peer address.");
  if (!IsWireguardKey(reply->ServerKey)) return invalid("PIA returned an invalid WireGuard server key.");
  if (!IsPiaAddress(reply->ServerAddress))
    return invalid("PIA returned an invalid WireGuard server address.");
  if (reply->ServerPort < 1 || reply->ServerPort > 65535)
    return invalid("PIA returned an invalid WireGuard server port.");
  return PiaRegistration{peer + "/32", reply->ServerKey,
                         JoinHostPort(reply->ServerAddress, reply->ServerPort)};
}

}  // namespace

Result<PiaRegistration> RegisterPiaKey(const Context& context, const PiaKeyRequest& request) {
  TRY(check(request));
  const Error unreachable{"The selected PIA WireGuard server could not be reached.",
                          {&PiaNetworkUnavailable}};
  const net::HttpClient http;  // ends its connection with the call
  const auto answer = TRY(AskPia(http, context,
                                 {.Url = fmt::format("https://{}/addKey?pt={}&pubkey={}",
                                                     JoinHostPort(request.Server.Host, request.Port),
                                                     UrlEncode(request.Token), UrlEncode(request.PublicKey)),
                                  .Headers = {{"Accept", "application/json"}},
                                  .Address = request.Server.Address,
                                  .Tls = {.CaPem = request.Authority},
                                  .ConnectTime = std::chrono::seconds(16),
                                  .BodyLimit = longestRegistration},
                                 unreachable));
  if (answer.Status == 401 || answer.Status == 403)
    return FailAs(PiaTokenRejected, "The PIA authentication token was rejected.");
  if (answer.Status != 200)
    return FailAs(PiaRegistrationRejected, "PIA key registration returned HTTP {}.", answer.Status);
  if (!HasMediaType(answer, {"application/json"}))
    return invalid("PIA key registration returned an unexpected content type.");
  if (answer.Body.size() > longestRegistration)
    return invalid("PIA key registration returned an invalid response.");
  return read(answer.Body);
}

}  // namespace outbounds
