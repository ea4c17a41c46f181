#include "core/assembly/inbound_config.h"

#include "base/json_members.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/config/placeholder.h"
#include "model/clients/keep_alive.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/socks.h"
#include "model/stream/finalmask.h"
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

// The core refuses the whole inbound for a reverse proxy without a tag.
void dropUntaggedReverse(json::object& client) {
  const json::object* reverse = FindObject(client, "reverse");
  if (reverse && FindText(*reverse, "tag").empty()) client.erase("reverse");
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

// Such clients were stored by earlier versions. Logs one line, as there may be thousands.
void dropUnreadableClients(const Inbound& inbound, json::object& settings) {
  json::array* clients = FindArray(settings, "clients");
  if (!clients || (!IdentifiesById(inbound.Protocol) && inbound.Protocol != "wireguard")) return;
  IdHolders holders(inbound.Protocol);
  std::string first;
  const auto isUnreadable = [&](const json::value& client) {
    Result<void> checked =
        client.is_object() ? CheckReadable(inbound.Protocol, client.get_object()) : Result<void>();
    if (checked) checked = holders.Claim(FindText(client, "id"), EmailOf(client));
    if (!checked && first.empty())
      first = fmt::format("client {} left out, {}", Quoted(EmailOf(client)), checked.error().Text);
    return !checked;
  };
  const auto kept = std::remove_if(clients->begin(), clients->end(), isUnreadable);
  const auto dropped = clients->end() - kept;
  clients->erase(kept, clients->end());
  if (dropped)
    logger::Warning("Inbound {}: {}{}", Quoted(inbound.Tag), first,
                    dropped > 1 ? fmt::format(" (and {} more)", dropped - 1) : "");
}

void rewriteSettings(const Inbound& inbound, json::object& settings) {
  const std::string& protocol = inbound.Protocol;
  dropUnreadableClients(inbound, settings);
  if (protocol == "vless") {
    settings.erase("encryption");
    forEachClient(settings, useCoreFlow);
    forEachClient(settings, dropUntaggedReverse);
  }
  if (protocol == "vmess") forEachClient(settings, [](json::object& client) { client.erase("security"); });
  if (protocol == "masque")
    forEachClient(settings, [](json::object& client) { renameMember(client, "password", "pass"); });
  if (protocol == "wireguard") clientsToPeers(settings);
  if (protocol == "shadowsocks") HealShadowsocksClientMethods(settings);
  if (protocol == "hysteria") settings["version"] = hysteriaVersion;
}

// Without clients, Shadowsocks 2022 lets in whoever has the inbound's own key, which is part of every
// client's password. Nor could it take its first client live.
void addPlaceholder(std::string_view protocol, json::value& settings) {
  if (LacksSocksAccounts(protocol, settings))
    settings.get_object()["accounts"] =
        json::array{json::object{{"user", PlaceholderName}, {"pass", PlaceholderPassword()}}};
  const std::string_view method = FindText(settings, "method");
  const std::size_t keyBytes = protocol == "shadowsocks" ? Shadowsocks2022KeyBytes(method) : 0;
  if (keyBytes && !Shadowsocks2022NoMultiUser(method) && Elements(settings, "clients").empty())
    settings.get_object()["clients"] =
        json::array{json::object{{"email", PlaceholderName}, {"password", PlaceholderPassword(keyBytes)}}};
}

// Beside a transport that listens on UDP itself, such as mKCP, the core would open the port once more for the
// protocol's own UDP. The kernel would then send about half of the apps to the wrong listener.
void leaveUdpToTransport(json::value& settings, const json::value& stream) {
  if (StreamUsesUdp(stream) && std::ranges::count(TextsOf(At(settings, "network")), "tcp"))
    settings.get_object()["network"] = "tcp";
}

void rewriteStream(json::object& stream, const std::string& tag) {
  CleanInboundStream(stream, tag);
  KeepUpgradesToHttp1(stream);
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

void CleanInboundStream(json::object& stream, const std::string& tag) {
  json::object* tls = FindObject(stream, "tlsSettings");
  json::object* reality = FindObject(stream, "realitySettings");
  if (json::object* security = tls ? tls : reality) security->erase("settings");
  stream.erase("externalProxy");

  const json::object* masks = FindObject(stream, "finalmask");
  const json::array* tcp = masks ? FindArray(*masks, "tcp") : nullptr;
  if (FindText(stream, "security") == "reality" && tcp && !tcp->empty()) {
    logger::Warning(
        "Inbound {}: dropping finalmask, incompatible with REALITY security (crashes Xray-core, see "
        "XTLS/Xray-core#6453)",
        Quoted(tag));
    stream.erase("finalmask");
  }
  if (const int stripped = StripIncompleteXmcMasks(stream))
    logger::Warning(
        "Inbound {}: dropping {} XMC finalmask mask(s) without complete Minecraft profiles — reconfigure "
        "them to restore the obfuscation (see XTLS/Xray-core#6487)",
        Quoted(tag), stripped);
  if (json::value* finalmask = stream.if_contains("finalmask")) {
    DropEmptyRandPackets(*finalmask);
    UpgradeLegacyXdns(*finalmask);
  }
  LiftXhttpSessionIDKeys(stream);
}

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
  if (json::object* object = settings.if_object()) rewriteSettings(inbound, *object);
  addPlaceholder(inbound.Protocol, settings);
  leaveUdpToTransport(settings, stream);
  if (json::object* object = stream.if_object()) rewriteStream(*object, inbound.Tag);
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
