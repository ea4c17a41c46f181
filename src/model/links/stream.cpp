#include "model/links/stream.h"

#include "base/text/text.h"
#include "model/stream/transports.h"

namespace {

std::int64_t numberWithin(std::string_view text, std::int64_t least, std::int64_t most,
                          std::int64_t fallback) {
  const auto number = ParseSignedInteger(text);
  return number && *number >= least && *number <= most ? *number : fallback;
}

json::object httpSettings(const LinkQuery& query) {
  return {{"path", query.Get("path", "/")}, {"host", query.Get("host")}, {"headers", json::object()}};
}

json::object wsSettings(const LinkQuery& query) {
  json::object settings = httpSettings(query);
  settings["heartbeatPeriod"] = 0;
  return settings;
}

json::object xhttpSettings(const LinkQuery& query) {
  json::object settings = httpSettings(query);
  settings["mode"] = query.Get("mode", "auto");
  settings["xPaddingBytes"] = query.Get("x_padding_bytes", "100-1000");
  if (auto extra = ParseJsonObject(query.Get("extra")))
    for (auto& member : *extra) settings[member.key()] = std::move(member.value());
  for (const char* key : {"xPaddingBytes", "scMaxEachPostBytes", "scMinPostsIntervalMs", "uplinkChunkSize"})
    if (const std::string_view value = query.Get(key); !value.empty()) settings[key] = value;
  return settings;
}

json::object kcpSettings(const LinkQuery& query) {
  return {{"mtu", numberWithin(query.Get("mtu"), 21, std::numeric_limits<std::int32_t>::max(), 1350)},
          {"tti", numberWithin(query.Get("tti"), 10, 1000, 20)},
          {"uplinkCapacity", 5},
          {"downlinkCapacity", 20},
          {"cwndMultiplier", 1},
          {"maxSendingWindow", 2 << 20}};
}

json::object grpcSettings(const LinkQuery& query) {
  return {{"serviceName", query.GetAny({"serviceName", "path"})},
          {"authority", query.Get("authority")},
          {"multiMode", query.Get("mode") == "multi"}};
}

json::object tcpSettings(std::string_view network, const LinkQuery& query) {
  if (network != "tcp" || query.Get("headerType") != "http") return {{"header", {{"type", "none"}}}};
  json::object request{{"version", "1.1"},
                       {"method", "GET"},
                       {"path", CommaArray(query.Get("path", "/"))},
                       {"headers", json::object{{"Host", CommaArray(query.Get("host"))}}}};
  return {{"header", {{"type", "http"}, {"request", std::move(request)}}}};
}

void applyTransport(json::object& stream, std::string_view network, const LinkQuery& query) {
  if (network == "ws") stream["wsSettings"] = wsSettings(query);
  else if (network == "httpupgrade") stream["httpupgradeSettings"] = httpSettings(query);
  else if (network == "xhttp") stream["xhttpSettings"] = xhttpSettings(query);
  else if (network == "kcp") stream["kcpSettings"] = kcpSettings(query);
  else if (network == "grpc") stream["grpcSettings"] = grpcSettings(query);
  else stream["tcpSettings"] = tcpSettings(network, query);
}

// Apps take the transport's host where a link has no name for TLS.
std::string serverNameOf(const LinkQuery& query) {
  const std::string_view name = query.GetAny({"sni", "peer"});
  const json::array hosts = name.empty() ? CommaArray(query.Get("host")) : json::array{name};
  return hosts.empty() ? "" : std::string(hosts.front().get_string());
}

json::object tlsSettings(const LinkQuery& query) {
  return {{"serverName", serverNameOf(query)},        {"fingerprint", query.Get("fp")},
          {"alpn", CommaArray(query.Get("alpn"))},    {"echConfigList", query.Get("ech")},
          {"verifyPeerCertByName", query.Get("vcn")}, {"pinnedPeerCertSha256", query.Get("pcs")},
          {"cipherSuites", query.Get("cs")}};
}

json::object realitySettings(const LinkQuery& query) {
  return {{"serverName", query.Get("sni")}, {"fingerprint", query.Get("fp", "chrome")},
          {"publicKey", query.Get("pbk")},  {"shortId", query.Get("sid")},
          {"spiderX", query.Get("spx")},    {"mldsa65Verify", query.Get("pqv")}};
}

}  // namespace

json::object StreamOfQuery(const LinkQuery& query, std::string_view defaultSecurity) {
  std::string_view network = query.Get("type", "tcp");
  if (const StreamTransport* transport = FindTransport(network)) network = transport->Name;
  const std::string_view security = query.Get("security", defaultSecurity);
  json::object stream{{"network", network}, {"security", security}};
  applyTransport(stream, network, query);
  if (security == "tls") stream["tlsSettings"] = tlsSettings(query);
  if (security == "reality") stream["realitySettings"] = realitySettings(query);
  ApplyFinalMask(stream, query);
  return stream;
}

bool AllowsInsecure(const LinkQuery& query) {
  const std::string_view value = query.GetAny({"allowInsecure", "insecure", "allow_insecure"});
  return value == "1" || value == "true";
}

json::array CommaArray(std::string_view text, json::array fallback) {
  const std::vector<std::string> items = CommaList(text);
  if (items.empty()) return fallback;
  return json::array(items.begin(), items.end());
}
