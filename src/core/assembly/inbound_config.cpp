#include "core/assembly/inbound_config.h"

#include "base/text.h"
#include "model/clients/keep_alive.h"
#include "model/stream/rules.h"

namespace core {
namespace {

constexpr int hysteriaVersion = 2;

void renameMember(json::object& object, std::string_view from, std::string_view to) {
  const json::value* old = object.if_contains(from);
  if (!old) return;
  object.insert_or_assign(to, json::value(*old));
  object.erase(from);
}

template <class Change>
void forEachClient(json::object& settings, Change change) {
  for (json::value& client : Elements(settings, "clients"))
    if (json::object* object = client.if_object()) change(*object);
}

void useCoreFlow(json::object& client) {
  const std::string_view flow = FindText(client, "flow");
  if (CoreFlow(flow) != flow) client["flow"] = std::string(CoreFlow(flow));
}

std::int64_t keepAliveSeconds(const json::object& client) {
  const json::value* value = client.if_contains("keepAlive");
  if (value && value->is_int64()) return value->get_int64();
  return KeepAliveValue{std::string(FindText(client, "keepAlive"))}.Seconds();
}

json::object wireguardPeer(const json::object& client) {
  json::object peer{{"email", FindText(client, "email")}, {"level", 0}};
  for (const std::string_view key : {"publicKey", "preSharedKey"})
    if (const std::string_view text = FindText(client, key); !text.empty()) peer[key] = text;
  if (const json::array* ips = FindArray(client, "allowedIPs"); ips && !ips->empty())
    peer["allowedIPs"] = *ips;
  if (const std::int64_t seconds = keepAliveSeconds(client); seconds > 0) peer["keepAlive"] = seconds;
  return peer;
}

void clientsToPeers(json::object& settings) {
  if (!settings.contains("clients")) return;
  json::array peers;
  forEachClient(settings, [&](const json::object& client) {
    const json::value* enable = client.if_contains("enable");
    if (!enable || *enable != false) peers.push_back(wireguardPeer(client));
  });
  settings["peers"] = std::move(peers);
  settings.erase("clients");
}

// These fields only matter to client apps, but the core still refuses some of their values in an inbound.
void dropClientSideXhttp(json::object& stream) {
  json::object* xhttp = FindObject(stream, "xhttpSettings");
  if (!xhttp) return;
  for (json::object* object : {FindObject(*xhttp, "extra"), xhttp})
    for (const std::string_view key :
         {"headers", "xmux", "downloadSettings", "scMinPostsIntervalMs", "uplinkChunkSize", "noGRPCHeader"})
      if (object) object->erase(key);
}

void rewriteSettings(std::string_view protocol, json::object& settings) {
  if (protocol == "vless") {
    settings.erase("encryption");
    forEachClient(settings, useCoreFlow);
  }
  if (protocol == "vmess") forEachClient(settings, [](json::object& client) { client.erase("security"); });
  if (protocol == "masque")
    forEachClient(settings, [](json::object& client) { renameMember(client, "password", "pass"); });
  if (protocol == "wireguard") clientsToPeers(settings);
  if (protocol == "shadowsocks") HealShadowsocksClientMethods(settings);
  if (protocol == "hysteria") settings["version"] = hysteriaVersion;
}

// A client that offers HTTP/2 too would agree on it, and WebSocket can't speak it.
void dropHttp2OfWebSocket(json::object& stream) {
  const std::string_view network = FindText(stream, "network");
  json::object* tls = FindObject(stream, "tlsSettings");
  json::array* alpn = tls ? FindArray(*tls, "alpn") : nullptr;
  if ((network != "ws" && network != "websocket") || !alpn || alpn->empty()) return;
  alpn->erase(std::remove(alpn->begin(), alpn->end(), "h2"), alpn->end());
  if (alpn->empty()) alpn->push_back("http/1.1");  // the core's default list has "h2"
}

void rewriteStream(json::object& stream) {
  dropHttp2OfWebSocket(stream);
  dropClientSideXhttp(stream);
  if (json::object* hysteria = FindObject(stream, "hysteriaSettings"))
    (*hysteria)["version"] = hysteriaVersion;
}

std::string quoted(std::string_view text) {
  std::string json;
  AppendJsonString(json, text);
  return json;
}

}  // namespace

bool HealShadowsocksClientMethods(json::object& settings) {
  const std::string stored(FindText(settings, "method"));
  const std::string method = stored == "none" || stored == "plain" ? "chacha20-ietf-poly1305" : stored;
  if (method.empty()) return false;
  bool changed = method != stored;
  settings["method"] = method;
  const bool clientsHaveNone = method.starts_with("2022-blake3-");
  forEachClient(settings, [&](json::object& client) {
    if (clientsHaveNone) {
      changed |= client.erase("method") > 0;
    } else if (FindText(client, "method") != method) {
      client["method"] = method;
      changed = true;
    }
  });
  return changed;
}

Result<json::value> ReadDocument(const RawJson& document) {
  if (Trim(document.Text).empty()) return json::object();
  return TRY(ParseJsonObject(document.Text));
}

InboundConfig ToCoreForm(const Inbound& inbound, json::value settings, json::value stream) {
  if (json::object* object = settings.if_object()) rewriteSettings(inbound.Protocol, *object);
  if (json::object* object = stream.if_object()) rewriteStream(*object);
  const bool hasStream = stream != json::object();
  return {.Listen = {quoted(inbound.Listen.empty() ? "0.0.0.0" : inbound.Listen)},
          .Port = inbound.Port,
          .Protocol = inbound.Protocol,
          .Settings = {SortedJson(settings)},
          .StreamSettings = {hasStream ? SortedJson(stream) : ""},
          .Tag = inbound.Tag,
          .Sniffing = {CheckJson(inbound.Sniffing.Text) ? inbound.Sniffing.Text : ""}};
}

InboundConfig GenXrayInboundConfig(const Inbound& inbound) {
  const auto read = [](const RawJson& document) {
    return ReadDocument(document).value_or(json::value(document.Text));
  };
  return ToCoreForm(inbound, read(inbound.Settings), read(inbound.StreamSettings));
}

}  // namespace core
