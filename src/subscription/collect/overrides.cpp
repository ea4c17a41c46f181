#include "subscription/collect/overrides.h"

namespace subscription {
namespace {

json::object& objectAt(json::object& parent, std::string_view key) {
  json::value& member = parent[key];
  return member.is_object() ? member.get_object() : member.emplace_object();
}

void setIfGiven(json::object& target, std::string_view key, const std::string& text) {
  if (!text.empty()) target[key] = text;
}

void setIfGiven(json::object& target, std::string_view key, const std::vector<std::string>& texts) {
  if (!texts.empty()) target[key] = json::array(texts.begin(), texts.end());
}

// Returns an empty object unless the text is a JSON object.
json::object objectOf(const std::string& text) {
  return text.empty() ? json::object() : ParseJsonObject(text).value_or(json::object());
}

bool isMaskList(std::string_view key) { return key == "tcp" || key == "udp"; }

}  // namespace

void ApplyForceTls(const Endpoint& endpoint, json::object& stream) {
  const std::string& forced = endpoint.ForceTls;
  if ((forced != "tls" && forced != "none") || FindText(stream, "security") == forced) return;
  stream["security"] = forced;
  stream.erase("realitySettings");
  if (forced == "tls") stream["tlsSettings"] = json::object();
  else stream.erase("tlsSettings");
}

void ApplyExternalProxyTLSToStream(const Endpoint& endpoint, json::object& stream) {
  if (endpoint.From == Endpoint::Source::Inbound || FindText(stream, "security") != "tls") return;
  json::object& tls = objectAt(stream, "tlsSettings");
  setIfGiven(tls, "serverName", endpoint.Sni);
  setIfGiven(tls, "fingerprint", endpoint.Fingerprint);
  setIfGiven(tls, "alpn", endpoint.AlpnList);
  setIfGiven(tls, "cipherSuites", endpoint.CipherSuites);

  json::object verification;
  setIfGiven(verification, "pinnedPeerCertSha256", endpoint.PinnedPeerCertSha256);
  setIfGiven(verification, "echConfigList", endpoint.EchConfigList);
  setIfGiven(verification, "verifyPeerCertByName", endpoint.VerifyPeerCertByName);
  if (endpoint.AllowInsecure) verification["allowInsecure"] = true;
  for (auto& member : verification) objectAt(tls, "settings")[member.key()] = std::move(member.value());
}

void ApplyHostStreamOverrides(const Endpoint& endpoint, json::object& stream) {
  for (const char* key : {"wsSettings", "httpupgradeSettings", "xhttpSettings"})
    if (json::object* transport = FindObject(stream, key)) {
      setIfGiven(*transport, "host", endpoint.HostHeader);
      setIfGiven(*transport, "path", endpoint.Path);
    }

  if (json::object options = objectOf(endpoint.SockoptParams); !options.empty())
    stream["sockopt"] = std::move(options);

  if (const json::object masks = objectOf(endpoint.FinalMask); !masks.empty()) {
    const json::value* current = FindMember(stream, "finalmask");
    json::object merged = MergeFinalMask(current ? *current : json::value(), masks);
    if (!merged.empty()) stream["finalmask"] = std::move(merged);
  }

  json::object* reality = FindObject(stream, "realitySettings");
  if (reality && endpoint.From == Endpoint::Source::Host && FindText(stream, "security") == "reality") {
    setIfGiven(*reality, "serverName", endpoint.Sni);
    setIfGiven(*reality, "fingerprint", endpoint.Fingerprint);
  }
}

json::object MergeFinalMask(const json::value& base, const json::object& added) {
  json::object merged;
  if (base.is_object())
    for (const auto& member : base.get_object())
      if (!isMaskList(member.key()) || member.value().is_array()) merged[member.key()] = member.value();

  for (const auto& member : added) {
    const std::string_view key = member.key();
    if (isMaskList(key))
      for (const json::value& mask : Elements(added, key))
        merged.emplace(key, json::array()).first->value().get_array().push_back(mask);
    else if (key == "quicParams") merged.emplace(key, member.value());
    else merged[key] = member.value();
  }
  return merged;
}

}  // namespace subscription
