#include "standin_core/document.h"

#include <set>

#include "base/encoding.h"

namespace standin {
namespace {

using Names = std::set<std::string_view>;

const Names inboundProtocols{"vless", "vmess",  "trojan", "shadowsocks",   "socks",    "mixed",    "http",
                             "tun",   "masque", "tunnel", "dokodemo-door", "hysteria", "wireguard"};
const Names outboundProtocols{"freedom",   "direct",   "blackhole", "block",    "dns",
                              "vless",     "vmess",    "trojan",    "socks",    "http",
                              "wireguard", "hysteria", "masque",    "loopback", "shadowsocks"};
const Names transports{"",    "tcp",  "raw",   "ws",        "websocket", "grpc",   "httpupgrade",
                       "kcp", "mkcp", "xhttp", "splithttp", "hysteria",  "xdrive", "masque"};
const Names ciphers{"aes-128-gcm",
                    "aead_aes_128_gcm",
                    "aes-256-gcm",
                    "aead_aes_256_gcm",
                    "chacha20-poly1305",
                    "chacha20-ietf-poly1305",
                    "aead_chacha20_poly1305",
                    "xchacha20-poly1305",
                    "xchacha20-ietf-poly1305",
                    "aead_xchacha20_poly1305",
                    "none",
                    "plain"};
const Names conditions{"domain", "domains",    "ip",      "port",       "network",
                       "source", "sourceIP",   "user",    "inboundTag", "protocol",
                       "attrs",  "sourcePort", "localIP", "localPort",  "process"};

bool is2022(std::string_view method) { return method.starts_with("2022-blake3-"); }

Result<void> checkStream(const json::object& handler) {
  const json::object* stream = FindObject(handler, "streamSettings");
  if (!stream) return {};
  const std::string_view network = FindText(*stream, "network");
  if (!transports.contains(network))
    return Fail("infra/conf: Config: unknown transport protocol: {}", network);
  const std::string_view security = FindText(*stream, "security");
  if (!Names{"", "none", "tls", "reality"}.contains(security))
    return Fail("infra/conf: Unknown security \"{}\".", security);
  return {};
}

Result<void> checkSecretKey(const json::object& settings) {
  const std::string_view key = FindText(settings, "secretKey");
  const auto bytes = key.size() == 64 ? HexDecode(key) : Base64Decode(key);
  if (!bytes || bytes->size() != 32)
    return FailAs(Panic, "panic: runtime error: index out of range [31] with length {}", key.size());
  return {};
}

Result<void> checkInbound(const json::object& inbound) {
  const std::string_view protocol = FindText(inbound, "protocol");
  if (!inboundProtocols.contains(protocol)) return Fail("infra/conf: unknown config id: {}", protocol);
  const json::value* listen = inbound.if_contains("listen");
  if (listen && listen->is_string() && listen->get_string().empty())
    return FailAs(Panic, "panic: runtime error: index out of range [0] with length 0");
  TRY(checkStream(inbound));

  const json::object& settings = Member(inbound, "settings");
  if (protocol == "vless" && FindText(settings, "decryption").empty())
    return Fail("infra/conf: VLESS settings: please add/set \"decryption\":\"none\" to every settings");
  if (protocol == "shadowsocks") {
    const std::string method = std::string(FindText(settings, "method"));
    if (!ciphers.contains(method) && !is2022(method))
      return Fail("infra/conf: unknown cipher method: {}", method);
  }
  if (protocol == "wireguard") TRY(checkSecretKey(settings));
  return {};
}

Result<void> checkOutbound(const json::object& outbound) {
  const std::string_view protocol = FindText(outbound, "protocol");
  if (!outboundProtocols.contains(protocol)) return Fail("infra/conf: unknown config id: {}", protocol);
  TRY(checkStream(outbound));
  if (protocol == "wireguard") TRY(checkSecretKey(Member(outbound, "settings")));
  return {};
}

Result<void> checkRouting(const json::object& routing) {
  for (const json::object* rule : Objects(routing, "rules"))
    if (FindText(*rule, "outboundTag").empty() && FindText(*rule, "balancerTag").empty())
      return Fail("infra/conf: neither outboundTag nor balancerTag is specified in routing rule");
  return {};
}

Result<void> checkTags(const json::object& document, std::string_view list) {
  std::set<std::string_view> tags;
  for (const json::object* handler : Objects(document, list)) {
    const std::string_view tag = FindText(*handler, "tag");
    if (!tag.empty() && !tags.insert(tag).second) return Fail("app/proxyman: existing tag found: {}", tag);
  }
  return {};
}

Result<void> checkClients(const json::object& inbound) {
  const json::object& settings = Member(inbound, "settings");
  const std::string_view protocol = FindText(inbound, "protocol");
  const std::string_view method = FindText(settings, "method");
  const bool sharedKeys = protocol == "shadowsocks" && is2022(method);
  const std::size_t keyLength = method == "2022-blake3-aes-128-gcm" ? 16 : 32;
  std::set<std::string_view> emails;
  for (const json::object* client : Objects(settings, "clients")) {
    const std::string_view email = FindText(*client, "email");
    const bool unique = protocol == "vless" || protocol == "vmess" || protocol == "trojan" || sharedKeys;
    if (unique && !email.empty() && !emails.insert(email).second)
      return Fail("proxy/{}: User {} already exists.", protocol, email);
    if (!sharedKeys) continue;
    const auto key = Base64Decode(FindText(*client, "password"));
    if (!key || key->size() != keyLength) return Fail("proxy/shadowsocks_2022: create service > bad key");
  }
  return {};
}

Result<void> checkRules(const json::object& document) {
  const json::object& routing = Member(document, "routing");
  for (const json::object* rule : Objects(routing, "rules")) {
    const auto isCondition = [](const auto& member) { return conditions.contains(member.key()); };
    if (std::ranges::none_of(*rule, isCondition))
      return Fail("app/router: this rule has no effective fields");
  }
  for (const json::object* balancer : Objects(routing, "balancers")) {
    const bool observed = document.contains("observatory") || document.contains("burstObservatory");
    if (FindText(Member(*balancer, "strategy"), "type") == "leastPing" && !observed)
      return Fail("core: not all dependencies are resolved.");
  }
  return {};
}

}  // namespace

const json::object& Member(const json::object& parent, std::string_view key) {
  static const json::object none;
  const json::object* member = FindObject(parent, key);
  return member ? *member : none;
}

std::vector<const json::object*> Objects(const json::object& parent, std::string_view key) {
  std::vector<const json::object*> objects;
  if (const json::array* list = FindArray(parent, key))
    for (const json::value& element : *list)
      if (element.is_object()) objects.push_back(&element.get_object());
  return objects;
}

std::vector<std::string> Texts(const json::object& parent, std::string_view key) {
  std::vector<std::string> texts;
  if (const std::string_view text = FindText(parent, key); !text.empty()) texts.emplace_back(text);
  if (const json::array* list = FindArray(parent, key))
    for (const json::value& element : *list)
      if (element.is_string()) texts.emplace_back(element.get_string());
  return texts;
}

std::int64_t Number(const json::object& parent, std::string_view key) {
  const json::value* value = FindMember(parent, key);
  if (value && value->is_int64()) return value->get_int64();
  if (value && value->is_string()) return std::atoll(value->get_string().c_str());
  return 0;
}

Result<void> CheckPieces(const json::object& document) {
  for (const json::object* inbound : Objects(document, "inbounds")) TRY(checkInbound(*inbound));
  for (const json::object* outbound : Objects(document, "outbounds")) TRY(checkOutbound(*outbound));
  return checkRouting(Member(document, "routing"));
}

Result<void> CheckWhole(const json::object& document) {
  TRY(checkTags(document, "inbounds"));
  TRY(checkTags(document, "outbounds"));
  for (const json::object* inbound : Objects(document, "inbounds")) TRY(checkClients(*inbound));
  return checkRules(document);
}

}  // namespace standin
