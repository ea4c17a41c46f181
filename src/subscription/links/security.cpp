#include "subscription/links/security.h"

#include "base/json_members.h"
#include "base/random.h"
#include "base/text.h"
#include "model/stream/client_values.h"

namespace subscription {
namespace {

// Unlike SetIfGiven, also sets the parameter if the value is present but empty.
void setIfFound(LinkParams& params, std::string_view name, const json::value* value) {
  if (value) params[name] = TextOf(value);
}

// Returns null unless `list` is an array with elements.
const json::value* anyElement(const json::value* list) {
  if (!list || !list->is_array()) return nullptr;
  const json::array& elements = list->get_array();
  return elements.if_contains(elements.size() > 1 ? RandomBelow(std::ssize(elements)) : 0);
}

// The core reads hex with or without colons, but refuses base64.
std::string joinPins(std::vector<std::string> pins) {
  for (std::string& pin : pins)
    if (pin.find_first_not_of("0123456789ABCDEFabcdef:") != pin.npos) pin = HysteriaPinHex(pin);
  return Join(pins, ",");
}

}  // namespace

void ApplyShareTLSParams(const json::value& stream, LinkParams& params) {
  if (!FindObject(stream, "tlsSettings")) return;
  const json::value& tls = stream.at("tlsSettings");
  std::vector<std::string> protocols;
  for (const json::value& protocol : Elements(tls, "alpn"))
    if (protocol.is_string()) protocols.emplace_back(protocol.get_string());
  if (!protocols.empty()) params["alpn"] = Join(protocols, ",");
  setIfFound(params, "sni", SearchKey(&tls, "serverName"));
  SetIfGiven(params, "cs", TextOf(SearchKey(&tls, "cipherSuites")));

  const json::value* forClients = SearchKey(&tls, "settings");
  setIfFound(params, "fp", SearchKey(forClients, "fingerprint"));
  SetIfGiven(params, "ech", TextOf(SearchKey(forClients, "echConfigList")));
  SetIfGiven(params, "vcn", VerifyPeerCertByNameValue(forClients));
  SetIfGiven(params, "pcs", joinPins(PinnedSha256List(forClients)));
}

void ApplyShareRealityParams(const json::value& stream, std::string_view clientKey, LinkParams& params) {
  if (!FindObject(stream, "realitySettings")) return;
  const json::value& reality = stream.at("realitySettings");
  setIfFound(params, "sni", anyElement(SearchKey(&reality, "serverNames")));
  setIfFound(params, "sid", anyElement(SearchKey(&reality, "shortIds")));

  const json::value* forClients = SearchKey(&reality, "settings");
  setIfFound(params, "pbk", SearchKey(forClients, "publicKey"));
  SetIfGiven(params, "fp", TextOf(SearchKey(forClients, "fingerprint")));
  SetIfGiven(params, "pqv", TextOf(SearchKey(forClients, "mldsa65Verify")));
  params["spx"] = DeriveSpiderX(TextOf(SearchKey(forClients, "spiderX")), clientKey);
}

void ApplyExternalProxyTLSParams(const Endpoint& endpoint, LinkParams& params) {
  SetIfGiven(params, "sni", endpoint.Sni);
  SetIfGiven(params, "fp", endpoint.Fingerprint);
  SetIfGiven(params, "alpn", endpoint.Alpn);
  SetIfGiven(params, "pcs", joinPins(endpoint.PinnedPeerCertSha256));
  SetIfGiven(params, "vcn", endpoint.VerifyPeerCertByName);
  SetIfGiven(params, "ech", endpoint.EchConfigList);
  SetIfGiven(params, "cs", endpoint.CipherSuites);
}

}  // namespace subscription
