/*
 * Parses a Clash profile and checks it as strictly as the tests need, returning the first problem
 * as an error. Every proxy is first compared with a table of keys and value types, then with the
 * rules of its type, cipher, transport and security. After that the names of proxies and groups
 * are collected, and the members of groups and the targets of rules are looked up among them. The
 * order matters: later checks count on the types that the table has established, and references
 * can be judged only when all names are known.
 */
#include "subscription/clash/mihomo_fixture.h"

#include <map>
#include <set>

#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "subscription/yaml/yaml.h"

namespace test {
namespace {

using Names = std::set<std::string, std::less<>>;

// The keys of each type of proxy and of each nested map. A key's first character tells its type: ! boolean,
// # integer, [ list of strings, { nested map, * map of strings. All others are strings.
const std::string common = "name type server #port ip-version ";
// Ends in a space, as common does, so that a type can append its own keys directly.
const std::string overStream =
    common +
    "!udp network !tls servername client-fingerprint [alpn !skip-cert-verify [pin-sha256 fingerprint "
    "{reality-opts {ws-opts {grpc-opts ";
// A nested map is listed twice: as a key with { in its parent and as an entry under the same name,
// where checkShape finds its keys. The table is built from common and overStream, so it has to
// stay below them.
const std::map<std::string, std::string, std::less<>> shapes = {
    {"socks5", common},
    {"vless", overStream + "uuid flow encryption {xhttp-opts"},
    {"vmess", overStream + "uuid #alterId cipher"},
    {"trojan", overStream + "password sni"},
    {"ss", common + "!udp network !tls cipher password plugin {plugin-opts"},
    {"hysteria2", common +
                      "!udp password sni [alpn !skip-cert-verify client-fingerprint fingerprint ports obfs "
                      "obfs-password #obfs-min-packet-size #obfs-max-packet-size"},
    {"tuic", common + "uuid password congestion-controller udp-relay-mode !reduce-rtt [alpn sni "
                      "!skip-cert-verify fingerprint"},
    {"wireguard", common +
                      "!udp private-key public-key pre-shared-key #persistent-keepalive ip ipv6 #mtu [dns "
                      "!remote-dns-resolve {amnezia-wg-option"},
    {"reality-opts", "public-key short-id !support-x25519mlkem768"},
    {"ws-opts", "path *headers !v2ray-http-upgrade"},
    {"grpc-opts", "grpc-service-name"},
    {"plugin-opts", "mode host"},
    {"xhttp-opts",
     "path mode host *headers x-padding-bytes uplink-http-method session-id-placement session-id-key "
     "session-id-table session-id-length session-placement session-key session-table session-length "
     "seq-placement seq-key uplink-data-placement uplink-data-key sc-max-each-post-bytes "
     "sc-min-posts-interval-ms !no-grpc-header !x-padding-obfs-mode x-padding-key x-padding-header "
     "x-padding-placement x-padding-method uplink-chunk-size {reuse-settings"},
    {"reuse-settings",
     "max-concurrency max-connections c-max-reuse-times h-max-request-times h-max-reusable-secs "
     "#h-keep-alive-period"},
    {"amnezia-wg-option",
     "#jc #jmin #jmax #s1 #s2 #s3 #s4 h1 h2 h3 h4 i1 i2 i3 i4 i5 header-protection-key "
     "content-padding-addition "
     "rekey-after-time rekey-timeout reject-after-time keepalive-timeout max-handshake-attempts "
     "!random-trailers !disable-cookies #version"},
};

// Keys needed besides name, server and port. A type without an entry here, such as hysteria2,
// needs just those three.
const std::map<std::string, std::string, std::less<>> requiredKeys = {
    {"vless", "uuid"},         {"vmess", "uuid alterId cipher"}, {"trojan", "password"},
    {"ss", "cipher password"}, {"tuic", "uuid password"},        {"wireguard", "private-key"}};

constexpr std::string_view fingerprints = "chrome firefox safari ios android edge 360 qq random randomized";

bool isOneOf(std::string_view word, std::string_view words) {
  // The spaces around both texts make whole words match, so ws isn't found in "ws-opts". A word
  // with a space is refused, or "tcp ws" would match as a part of the list.
  return !word.empty() && !word.contains(' ') &&
         fmt::format(" {} ", words).contains(fmt::format(" {} ", word));
}

// Numbers and strings are converted into each other.
bool isText(const json::value& value) { return value.is_string() || value.is_number(); }

bool hasType(const json::value& value, char type) {
  switch (type) {
    case '!': return value.is_bool();
    // A string passes if it's an integer, so '8080' is a valid port.
    case '#': return value.is_number() || (value.is_string() && ParseInteger(value.get_string()));
    case '[': return value.is_array() && std::ranges::all_of(value.get_array(), isText);
    case '{': return value.is_object();
    case '*':
      return value.is_object() && std::ranges::all_of(value.get_object(), [](const auto& member) {
               return isText(member.value());
             });
    default: return isText(value);
  }
}

// Checks nested maps by calling itself with the key as the shape. Missing keys aren't noticed
// here, that's up to checkProxy.
Result<void> checkShape(const json::object& map, std::string_view shape) {
  const auto keys = shapes.find(shape);
  if (keys == shapes.end()) return Fail("unsupported type {}", shape);
  for (const auto& [name, value] : map) {
    const std::string_view key = name;
    // A key listed without a mark gets 't', which hasType treats as text by default. 0 stands for
    // a key that isn't listed at all.
    char type = isOneOf(key, keys->second) ? 't' : 0;
    for (const char mark : std::string_view("!#[{*"))
      if (isOneOf(mark + std::string(key), keys->second)) type = mark;
    if (!type) return Fail("unknown key {}", key);
    if (!hasType(value, type)) return Fail("{} has the wrong type", key);
    if (type == '{') TRY(checkShape(value.get_object(), key));
  }
  return {};
}

// Text that can't be decoded counts as 0 bytes, so it fails for the sizes of 16 and 32 used here.
bool isBase64Of(std::size_t size, std::string_view text, Base64 form = Base64::Standard) {
  return Base64Decode(text, form).value_or("").size() == size;
}

// The older ciphers accept any password, so they return early. Only the 2022 ones have keys to
// check.
Result<void> checkShadowsocks(const json::object& proxy) {
  const std::string_view cipher = FindText(proxy, "cipher");
  if (isOneOf(
          cipher,
          "none rc4-md5 aes-128-gcm aes-192-gcm aes-256-gcm aes-128-cfb aes-192-cfb aes-256-cfb aes-128-ctr "
          "aes-192-ctr aes-256-ctr chacha20-ietf xchacha20 chacha20-ietf-poly1305 xchacha20-ietf-poly1305"))
    return {};
  if (!isOneOf(cipher, "2022-blake3-aes-128-gcm 2022-blake3-aes-256-gcm 2022-blake3-chacha20-poly1305"))
    return Fail("unknown cipher");
  // The password may be a chain of keys, such as server:client, and each has to be 16 bytes for
  // the AES-128 cipher or 32 for the others.
  const std::vector<std::string> keys = Split(FindText(proxy, "password"), ':');
  if (keys.size() > 1 && cipher.contains("chacha")) return Fail("the cipher takes one key");
  for (const std::string& key : keys)
    if (!isBase64Of(cipher.contains("128") ? 16 : 32, key)) return Fail("bad key");
  return {};
}

// One address family is enough. Absent keys are passed over here, and requiredKeys asks for
// private-key.
Result<void> checkWireguard(const json::object& proxy) {
  if (!proxy.contains("ip") && !proxy.contains("ipv6")) return Fail("missing local address");
  for (const char* key : {"private-key", "public-key", "pre-shared-key"})
    if (proxy.contains(key) && !isBase64Of(32, FindText(proxy, key))) return Fail("bad {}", key);
  return {};
}

Result<void> checkReality(const json::object& proxy, const json::object& options) {
  if (!isBase64Of(32, FindText(options, "public-key"), Base64::UrlUnpadded)) return Fail("bad REALITY key");
  const std::string_view shortId = FindText(options, "short-id");
  // 16 hex digits are the 8 bytes that a short id can have at most.
  if (shortId.size() > 16 || !HexDecode(shortId)) return Fail("bad short id");
  // An empty fingerprint fails too, as isOneOf refuses it, while checkWebSocket lets it pass.
  if (!isOneOf(FindText(proxy, "client-fingerprint"), fingerprints))
    return Fail("REALITY doesn't connect with this fingerprint");
  return {};
}

Result<void> checkWebSocket(const json::object& proxy) {
  if (proxy.contains("reality-opts")) return Fail("WebSocket takes REALITY for TLS");
  const json::value& options = At(proxy, "ws-opts");
  // With the upgrade on, a path such as '/p?ed=2048' is an error, but '/p?a=b' is fine.
  if (At(options, "v2ray-http-upgrade") == true && FindText(options, "path").contains("?ed="))
    return Fail("the first bytes are lost");
  const std::string_view fingerprint = FindText(proxy, "client-fingerprint");
  if (At(proxy, "tls") == true && !fingerprint.empty() && !isOneOf(fingerprint, fingerprints))
    return Fail("WebSocket has no TLS with this fingerprint");
  return {};
}

Result<void> checkStream(const json::object& proxy, std::string_view type) {
  // Only vless may use xhttp, and ss has nothing but tcp. A proxy without a network passes.
  const char* networks = type == "vless" ? "tcp ws grpc xhttp" : type == "ss" ? "tcp" : "tcp ws grpc";
  if (proxy.contains("network") && !isOneOf(FindText(proxy, "network"), networks))
    return Fail("the network is taken for TCP");
  // The type that fails depends on the value: ss for true and trojan for false. Trojan with tls:
  // true is therefore fine.
  if (const json::value* tls = FindMember(proxy, "tls"); tls && type == (*tls == true ? "ss" : "trojan"))
    return Fail("tls is ignored");
  if (type == "trojan" && proxy.contains("servername") && !proxy.contains("sni"))
    return Fail("servername is ignored");
  if (FindText(proxy, "network") == "ws") TRY(checkWebSocket(proxy));
  const json::object* reality = FindObject(proxy, "reality-opts");
  return reality ? checkReality(proxy, *reality) : Result<void>();
}

// The shape comes first, so the checks after it can rely on a known type and on values of the
// right kind.
Result<void> checkProxy(const json::object& proxy) {
  const std::string_view type = FindText(proxy, "type");
  TRY(checkShape(proxy, type));
  const auto own = requiredKeys.find(type);
  // For ss this splits "name server port cipher password" into the five keys to look for.
  for (const std::string& key :
       Split("name server port" + (own == requiredKeys.end() ? "" : " " + own->second), ' '))
    if (!proxy.contains(key)) return Fail("{} is missing", key);
  if (FindText(proxy, "server").contains('[')) return Fail("the server is in brackets");
  if (FindText(proxy, "ports").contains(':')) return Fail("bad ports");
  if (type == "vmess" &&
      !isOneOf(FindText(proxy, "cipher"), "auto none zero aes-128-gcm aes-128-cfb chacha20-poly1305"))
    return Fail("unknown cipher");
  if (type == "ss") TRY(checkShadowsocks(proxy));
  if (type == "wireguard") TRY(checkWireguard(proxy));
  return checkStream(proxy, type);
}

Result<void> checkRule(std::string_view rule, const Names& names, const json::object* providers) {
  std::vector<std::string> fields = CommaList(rule);
  while (!fields.empty() && isOneOf(fields.back(), "no-resolve src")) fields.pop_back();
  if (fields.size() < 2 ||
      !isOneOf(fields[0],
               "DOMAIN DOMAIN-SUFFIX DOMAIN-KEYWORD GEOSITE GEOIP IP-CIDR IP-CIDR6 DST-PORT "
               "PROCESS-NAME NETWORK RULE-SET AND OR NOT MATCH"))
    return Fail("unsupported rule {}", rule);
  if (!names.contains(fields.back())) return Fail("unknown target in {}", rule);
  // The second field names the rule set. A profile without providers fails for any such rule.
  if (fields[0] == "RULE-SET" && !(providers && providers->contains(fields[1])))
    return Fail("unknown rule set in {}", rule);
  return {};
}

}  // namespace

Result<json::value> ReadAsMihomo(std::string_view yaml) {
  json::value profile = TRY(subscription::ParseYaml(yaml));
  for (const json::value& proxy : Elements(profile, "proxies"))
    if (const auto checked = checkProxy(proxy.as_object()); !checked)
      return Wrap(checked.error(), "proxy {}", CompactJson(proxy));

  // The built-in targets are in the set from the start, so a proxy or group that is called DIRECT
  // counts as a duplicate.
  Names names = {"DIRECT", "REJECT", "REJECT-DROP", "PASS", "PASS-RULE", "COMPATIBLE"};
  // Proxies and groups share one set of names, and both are read before any reference is checked.
  // A group can thus list another that comes after it.
  for (const char* section : {"proxies", "proxy-groups"})
    for (const json::value& named : Elements(profile, section))
      if (!names.emplace(FindText(named, "name")).second)
        return Fail("duplicate name {}", FindText(named, "name"));
  for (const json::value& group : Elements(profile, "proxy-groups")) {
    // A group with include-all may list no proxies of its own. Only the presence of the key is
    // checked, not its value.
    if (Elements(group, "proxies").empty() && !FindMember(group, "include-all")) return Fail("empty group");
    for (const json::value& member : Elements(group, "proxies"))
      if (!member.is_string() || !names.contains(std::string_view(member.get_string())))
        return Fail("unknown member {}", CompactJson(member));
  }
  for (const json::value& rule : Elements(profile, "rules"))
    TRY(checkRule(rule.as_string(), names, FindObject(profile, "rule-providers")));
  return profile;
}

}  // namespace test
