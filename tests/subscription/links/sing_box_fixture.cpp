/*
 * Decides whether a client could use a share link, without connecting: the scheme picks a reader,
 * which returns success or the first reason to refuse. VMess links are decoded from their own
 * form, the others are parsed as URLs. VMess, VLESS and Trojan then share one check of transport
 * and TLS values, while Shadowsocks and the QUIC protocols have rules of their own.
 */
#include "subscription/links/sing_box_fixture.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/links/forms.h"
#include "model/links/url.h"

namespace test {
namespace {

// The spaces around both sides make this a whole-word match: "tc" isn't found in "tcp ws". An
// empty word becomes two spaces, so it matches no list that has single spaces.
bool isOneOf(std::string_view word, std::string_view words) {
  return fmt::format(" {} ", words).contains(fmt::format(" {} ", word));
}

// The values that all links have, whatever their form.
struct Server {
  std::string Network;
  std::string Security;
  std::string Fingerprint;
  std::string Pins;
  bool HasFlow = false;
};

Result<void> check(const Server& server) {
  if (!isOneOf(server.Network, "tcp ws grpc httpupgrade"))
    return Fail("unknown transport {}", server.Network);
  // Without TLS, pins and fingerprint have no effect, so even unknown values pass.
  if (!isOneOf(server.Security, "tls reality")) return {};
  if (!server.Pins.empty()) return Fail("it can't check a pinned certificate");
  if (server.Fingerprint.empty()) return {};
  if (!isOneOf(server.Fingerprint, "chrome firefox edge safari 360 qq ios android random randomized"))
    return Fail("unknown fingerprint {}", server.Fingerprint);
  // With plain TLS, "360" passes as long as there is no flow; with a flow or REALITY it fails.
  if ((server.HasFlow || server.Security == "reality") && isOneOf(server.Fingerprint, "360 android"))
    return Fail("the fingerprint has no TLS 1.3");
  return {};
}

Result<void> readVmess(const std::string& link) {
  const json::object members = VmessLinkMembers(link).value_or(json::object());
  const auto text = [&](std::string_view key) { return std::string(FindText(members, key)); };
  if (text("tls") == "tls" && text("scy") == "auto")
    return Fail("\"auto\" becomes \"zero\", which servers refuse");
  if (text("type") == "http" && text("tls") == "tls") return Fail("an HTTP header can't have TLS");
  return check({text("net"), text("tls"), text("fp"), text("pcs")});
}

Result<void> readShadowsocks(const LinkUrl& url) {
  if (url.Query.Get("type", "tcp") != "tcp" || !url.Query.Get("security").empty())
    return Fail("Shadowsocks has neither transports nor TLS");
  return {};
}

Result<void> readQuic(const LinkUrl& url, std::string_view insecure) {
  if (url.Query.Get("alpn").empty() && url.Query.Get("congestion_control") != "") return Fail("no ALPN");
  // A pin is tolerated once the link also turns certificate checks off, under a key that differs
  // by scheme.
  if (!url.Query.Get("pinSHA256").empty() && url.Query.Get(insecure) != "1")
    return Fail("it can't check a pinned certificate");
  if (!isOneOf(url.Query.Get("congestion_control", "cubic"), "cubic new_reno bbr"))
    return Fail("unknown congestion control");
  if (!isOneOf(url.Query.Get("obfs", "salamander"), "salamander")) return Fail("unknown obfuscation");
  return {};
}

}  // namespace

Result<void> ReadAsSingBox(const std::string& link) {
  // Without a colon, find gives npos and the whole link counts as the scheme.
  const std::string scheme = link.substr(0, link.find(':'));
  if (scheme == "vmess") return readVmess(link);
  if (!isOneOf(scheme, "vless trojan ss hysteria2 tuic wireguard")) return Fail("unknown scheme {}", scheme);
  const LinkUrl url = TRY(LinkUrl::Parse(link));
  if (scheme == "wireguard") return {};
  if (scheme == "ss") return readShadowsocks(url);
  if (scheme == "hysteria2") return readQuic(url, "insecure");
  if (scheme == "tuic") return readQuic(url, "allow_insecure");
  const auto value = [&](std::string_view key, std::string_view usual = "") {
    return std::string(url.Query.Get(key, usual));
  };
  if (value("encryption", "none") != "none") return Fail("VLESS has no encryption");
  // The default lets an absent flow pass here. HasFlow below reads the key without a default, so
  // that absence doesn't count as a flow.
  if (!isOneOf(value("flow", "xtls-rprx-vision"), "xtls-rprx-vision")) return Fail("unknown flow");
  return check({value("type", "tcp"), value("security"), value("fp"), value("pcs"), !value("flow").empty()});
}

}  // namespace test
