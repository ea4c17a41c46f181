/*
 * Rewrites a stored inbound's settings and stream settings in place, as JSON, until the core can
 * read them. GenXrayInboundConfig parses both texts and passes them to ToCoreForm, which fits the
 * clients, adds a placeholder user where one is needed, cleans the stream and writes both back as
 * text. ToCoreUser sends a single client's entry through the same rewriteSettings, so a user who
 * is added live gets the account that the full configuration would give him. The steps depend on
 * their order: clients are filtered while their entries still have the panel's fields, and are
 * renamed or moved afterwards.
 */
#include "core/assembly/inbound_config.h"

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "core/config/placeholder.h"
#include "model/clients/keep_alive.h"
#include "model/inbounds/settings.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"

namespace core {
namespace {

// Written both into the settings and into the stream's "hysteriaSettings", so that the two agree.
constexpr int hysteriaVersion = 2;

// Entries that aren't objects are passed over and stay as they are.
template <class Change>
void forEachClient(json::object& settings, Change change) {
  for (json::value& client : Elements(settings, "clients"))
    if (json::object* object = client.if_object()) change(*object);
}

void keepMembers(json::object& client, const std::vector<std::string_view>& members) {
  // Erasing invalidates the iterator, so the loop goes on from the one that erase returns and
  // steps forward itself only past a member that it keeps.
  for (auto member = client.begin(); member != client.end();) {
    const std::string_view key = member->key();
    const bool isKept = key == "email" || std::ranges::find(members, key) != members.end();
    member = isKept ? std::next(member) : client.erase(member);
  }
}

void fitVlessClient(json::object& client, bool carriesFlow) {
  const std::string_view flow = FindText(client, "flow");
  if (flow.empty() || !carriesFlow) client.erase("flow");  // with the flow, it couldn't connect
  else if (CoreFlow(flow) != flow) client["flow"] = std::string(CoreFlow(flow));
  // The core refuses the whole inbound for a reverse proxy without a tag.
  const json::object* reverse = FindObject(client, "reverse");
  if (!reverse || FindText(*reverse, "tag").empty()) client.erase("reverse");
}

// A whole number is taken as it is. Anything else is read as text, which KeepAliveValue turns into
// seconds.
std::int64_t keepAliveSeconds(const json::object& client) {
  const json::value* value = client.if_contains("keepAlive");
  if (value && value->is_int64()) return value->get_int64();
  return KeepAliveValue{std::string(FindText(client, "keepAlive"))}.Seconds();
}

// Builds the peer from nothing, so a client's member reaches the core only if it is copied here.
// Empty keys and an empty address list are left out and not written as blanks.
json::object wireguardPeer(const json::object& client) {
  json::object peer{{"email", FindText(client, "email")}, {"level", 0}};
  for (const std::string_view key : {"publicKey", "preSharedKey"})
    if (const std::string_view text = FindText(client, key); !text.empty()) peer[key] = text;
  if (const json::array* ips = FindArray(client, "allowedIPs"); ips && !ips->empty())
    peer["allowedIPs"] = *ips;
  // 25 is written as 25, while 0 or less leaves the member out.
  if (const std::int64_t seconds = keepAliveSeconds(client); seconds > 0) peer["keepAlive"] = seconds;
  return peer;
}

// Replaces any "peers" that the settings already have. Without "clients" it changes nothing, so
// such peers stay.
void clientsToPeers(json::object& settings) {
  if (!settings.contains("clients")) return;
  json::array peers;
  forEachClient(settings, [&](const json::object& client) { peers.push_back(wireguardPeer(client)); });
  settings["peers"] = std::move(peers);
  settings.erase("clients");
}

// These fields only matter to client apps, but the core still refuses some of their values in an inbound.
void dropClientSideXhttp(json::object& stream) {
  json::object* xhttp = FindObject(stream, "xhttpSettings");
  if (!xhttp) return;
  // "extra" has its turn first: erasing members of the outer object can move those that remain,
  // and the pointer to "extra" would then be stale.
  for (json::object* object : {FindObject(*xhttp, "extra"), xhttp})
    for (const std::string_view key :
         {"headers", "xmux", "downloadSettings", "scMinPostsIntervalMs", "uplinkChunkSize", "noGRPCHeader"})
      if (object) object->erase(key);
}

// An empty password would let anybody in, and an empty id or an invalid Shadowsocks 2022 key would keep the
// core from starting.
Result<void> checkClient(const std::string& protocol, std::string_view method, const json::object& client) {
  // Requires a protocol that has a credential, as the result is dereferenced unchecked.
  // dropUnservedClients returns early for the others.
  const std::string_view name = LogsInWith(protocol)->Key;
  const std::string_view credential = FindText(client, name);
  // Under a 2022 method the password has to be a key that fits the method. Under the older ones,
  // whatever isn't empty will do.
  const bool isKey = protocol == "shadowsocks" && Shadowsocks2022KeyBytes(method);
  if (isKey ? !ValidShadowsocks2022Key(method, credential) : credential.empty())
    return Fail("it has no valid {}", name);
  return CheckReadable(protocol, client);
}

// Logs one line about the clients that are left out, as there may be thousands.
class LeftOut {
 public:
  // Keeps a reference, so the inbound has to outlive this object.
  explicit LeftOut(const Inbound& inbound) : inbound_(inbound) {}
  // The line is written when the object goes out of scope, after the last Add. With three clients
  // left out it names the first and ends in "(and 2 more)".
  ~LeftOut() {
    if (!count_) return;
    logger::Warning("Inbound {}: {}{}", Quoted(inbound_.Tag), first_,
                    count_ > 1 ? fmt::format(" (and {} more)", count_ - 1) : "");
  }
  void Add(const json::object& client, const Error& reason) {
    if (++count_ == 1) first_ = fmt::format("client {} left out, {}", Quoted(EmailOf(client)), reason.Text);
  }

 private:
  const Inbound& inbound_;
  std::string first_;
  int count_ = 0;
};

// The device of a peer that is left out goes on under the one that has the same key.
void shareAddresses(const json::value& peer, json::array& peers) {
  // Keys are compared in their hex form and not as the stored text.
  const auto keyOf = [](const json::value& one) { return KeyToHex(FindText(one, "publicKey")).value_or(""); };
  for (json::value& other : peers)
    if (json::array* addresses = FindArray(other, "allowedIPs"); addresses && keyOf(other) == keyOf(peer))
      for (const json::value& address : Elements(peer, "allowedIPs")) addresses->push_back(address);
}

// Earlier versions stored several clients with one identity, such as Ann and Bob with the same UUID. Ann is
// let in for both, as the first by name: then it doesn't depend on the order in which they are listed.
void dropNamesakes(const std::string& protocol, json::array& clients, LeftOut& leftOut) {
  // The first pass just looks for shared identities. If there are none, which needs no sorting,
  // the clients keep their stored order.
  IdentityHolders all(protocol);
  for (const json::value& client : clients) std::ignore = all.Claim(client);
  if (all.Namesakes().empty()) return;
  std::ranges::stable_sort(clients, {}, [](const json::value& client) { return EmailOf(client); });
  // Starts afresh, as `all` already holds the claims of the first pass and would refuse them here.
  IdentityHolders holders(protocol);
  json::array kept;
  for (json::value& client : clients) {
    const Result<void> claimed = holders.Claim(client);
    if (claimed) {
      kept.push_back(std::move(client));
      continue;
    }
    // The entry was not moved in this case, so it can still be read for the warning and for its
    // addresses.
    leftOut.Add(client.get_object(), claimed.error());
    // The holder of the key is already in `kept`, because his claim came earlier in this loop.
    if (protocol == "wireguard") shareAddresses(client, kept);
  }
  clients = std::move(kept);
}

// Removes the clients that are switched off, and those whom the core can't read or tell apart.
void dropUnservedClients(const Inbound& inbound, json::object& settings) {
  const std::string& protocol = inbound.Protocol;
  json::array* clients = FindArray(settings, "clients");
  if (!clients || !LogsInWith(protocol)) return;
  const std::string method(FindText(settings, "method"));
  // Shared by the check of single clients and by dropNamesakes, so both end up in one warning when
  // this function returns.
  LeftOut leftOut(inbound);
  const auto isUnserved = [&](const json::value& value) {
    const json::object* client = value.if_object();
    if (!client) return false;
    // A client without "enable" counts as switched on. One who is switched off goes without a
    // warning, since that is what the operator asked for.
    if (const json::value* enable = client->if_contains("enable"); enable && *enable == false) return true;
    const Result<void> checked = checkClient(protocol, method, *client);
    if (!checked) leftOut.Add(*client, checked.error());
    return !checked;
  };
  // This comes before the search for namesakes, or a client who is switched off could hold an
  // identity against one who isn't. If Ann is off and Bob has the same UUID, Bob gets in.
  clients->erase(std::remove_if(clients->begin(), clients->end(), isUnserved), clients->end());
  dropNamesakes(protocol, *clients, leftOut);
}

// The core no longer supports "none" and "plain". Clients need the inbound's method, or none under a 2022
// one.
void healMethods(json::object& settings) {
  // An inbound without a method is left alone, and so are the methods of its clients.
  std::string method(FindText(settings, "method"));
  if (method.empty()) return;
  if (method == "none" || method == "plain") method = "chacha20-ietf-poly1305";
  settings["method"] = method;
  forEachClient(settings, [&](json::object& client) {
    if (method.starts_with("2022-blake3-")) client.erase("method");
    else client["method"] = method;
  });
}

void rewriteSettings(const Inbound& inbound, const json::value& stream, json::object& settings) {
  const std::string& protocol = inbound.Protocol;
  // Has to come first: it reads "enable", which keepMembers removes.
  dropUnservedClients(inbound, settings);
  // An empty list means that the protocol has no credential, not that everything should go, so the
  // entries are then left whole.
  if (const auto members = ClientMembersOf(protocol); !members.empty())
    forEachClient(settings, [&](json::object& client) { keepMembers(client, members); });
  if (protocol == "vless") {
    // Decided once for the inbound, and before "encryption" is erased, so that the check sees the
    // settings complete.
    const bool carriesFlow = !inbound.DisableFlow && InboundCanEnableTlsFlow(protocol, stream, settings);
    forEachClient(settings, [&](json::object& client) { fitVlessClient(client, carriesFlow); });
    settings.erase("encryption");
  }
  // Follows keepMembers, which goes by the stored names and would remove "pass".
  if (protocol == "masque")
    forEachClient(settings, [](json::object& client) { RenameMember(client, "password", "pass"); });
  // After this step the entries are in "peers", so whatever looks for "clients" has to run
  // earlier.
  if (protocol == "wireguard") clientsToPeers(settings);
  if (protocol == "shadowsocks") healMethods(settings);
  if (protocol == "hysteria") settings["version"] = hysteriaVersion;
}

// Without clients, Shadowsocks 2022 lets in whoever has the inbound's own key, which is part of every
// client's password. Nor could it take its first client live.
void addPlaceholder(std::string_view protocol, json::value& settings) {
  if (LacksSocksAccounts(protocol, settings))
    settings.get_object()["accounts"] =
        json::array{json::object{{"user", PlaceholderName}, {"pass", PlaceholderPassword()}}};
  // Looks at the clients that are left after rewriteSettings. An inbound whose clients were all
  // switched off therefore gets the placeholder too.
  const std::string_view method = FindText(settings, "method");
  const std::size_t keyBytes = protocol == "shadowsocks" ? Shadowsocks2022KeyBytes(method) : 0;
  if (keyBytes && !Shadowsocks2022NoMultiUser(method) && Elements(settings, "clients").empty())
    settings.get_object()["clients"] =
        json::array{json::object{{"email", PlaceholderName}, {"password", PlaceholderPassword(keyBytes)}}};
}

// Beside a transport that listens on UDP itself, such as mKCP, the core would open the port once more for the
// protocol's own UDP. The kernel would then send about half of the apps to the wrong listener.
void leaveUdpToTransport(json::value& settings, const json::value& stream) {
  // An inbound for both "tcp" and "udp" is narrowed to "tcp". One for "udp" alone keeps it, as
  // there would be nothing left to serve.
  if (StreamUsesUdp(stream) && std::ranges::count(TextsOf(At(settings, "network")), "tcp"))
    settings.get_object()["network"] = "tcp";
}

void rewriteStream(json::object& stream, const std::string& tag) {
  CleanInboundStream(stream, tag);
  KeepUpgradesToHttp1(stream);
  DropKeyLogs(stream);
  dropClientSideXhttp(stream);
  if (json::object* hysteria = FindObject(stream, "hysteriaSettings"))
    (*hysteria)["version"] = hysteriaVersion;
}

// Returns the text as a JSON string with its quotes, because the listen address is stored as raw
// JSON.
std::string quoted(std::string_view text) {
  std::string json;
  AppendJsonString(json, text);
  return json;
}

}  // namespace

// A member that is missing here is removed by keepMembers. For WireGuard the list also tells
// TunnelIdentities what to copy, and wireguardPeer must pass a new member on as well.
std::vector<std::string_view> ClientMembersOf(std::string_view protocol) {
  const Identity* credential = LogsInWith(protocol);
  if (!credential) return {};
  if (protocol == "vless") return {credential->Key, "flow", "reverse"};
  if (protocol == "shadowsocks") return {credential->Key, "method"};
  if (protocol == "wireguard") return {credential->Key, "preSharedKey", "allowedIPs", "keepAlive"};
  return {credential->Key};
}

void CleanInboundStream(json::object& stream, const std::string& tag) {
  json::object* tls = FindObject(stream, "tlsSettings");
  json::object* reality = FindObject(stream, "realitySettings");
  if (json::object* security = tls ? tls : reality) security->erase("settings");
  stream.erase("externalProxy");

  const json::object* masks = FindObject(stream, "finalmask");
  const json::array* tcp = masks ? FindArray(*masks, "tcp") : nullptr;
  // Masks for UDP alone don't count here, but once there is a TCP mask, the whole "finalmask" goes
  // with it.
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
  // Looked up again, since the REALITY case above may have erased it.
  if (json::value* finalmask = stream.if_contains("finalmask")) {
    DropEmptyRandPackets(*finalmask);
    UpgradeLegacyXdns(*finalmask);
  }
  LiftXhttpSessionIDKeys(stream);
}

Result<json::value> ReadDocument(const RawJson& document) {
  if (Trim(document.Text).empty()) return json::object();
  return TRY(ParseJsonObject(document.Text));
}

// Settings or a stream that came in as a JSON string skip the rewriting, and are written out as
// that string.
InboundConfig ToCoreForm(const Inbound& inbound, json::value settings, json::value stream) {
  if (json::object* object = settings.if_object()) rewriteSettings(inbound, stream, *object);
  addPlaceholder(inbound.Protocol, settings);
  leaveUdpToTransport(settings, stream);
  if (json::object* object = stream.if_object()) rewriteStream(*object, inbound.Tag);
  // Compared after the cleaning, so a stream that has lost its last member also becomes "" and not
  // "{}".
  const bool hasStream = stream != json::object();
  // Without a listen address the inbound listens on all IPv4 addresses. Sniffing that isn't valid
  // JSON is dropped, whereas broken settings are passed on.
  return {.Listen = {quoted(inbound.Listen.empty() ? "0.0.0.0" : inbound.Listen)},
          .Port = inbound.Port,
          .Protocol = inbound.Protocol,
          .Settings = {SortedJson(settings)},
          .StreamSettings = {hasStream ? SortedJson(stream) : ""},
          .Tag = inbound.Tag,
          .Sniffing = {CheckJson(inbound.Sniffing.Text) ? inbound.Sniffing.Text : ""},
          .InboundID = inbound.Id};
}

std::optional<json::object> ToCoreUser(const Inbound& inbound, const json::value& stream,
                                       json::object settings) {
  rewriteSettings(inbound, stream, settings);
  const auto users = Elements(settings, inbound.Protocol == "wireguard" ? "peers" : "clients");
  // The list is empty if rewriteSettings dropped the client. No placeholder is added on this path,
  // so it can't be mistaken for him.
  if (users.empty() || !users.front().is_object()) return std::nullopt;
  json::object user = users.front().get_object();
  // Read after healMethods: an inbound stored with "none" gives "chacha20-ietf-poly1305" here, as
  // it does in the configuration.
  if (inbound.Protocol == "shadowsocks") user["cipher"] = FindText(settings, "method");
  return user;
}

InboundConfig GenXrayInboundConfig(const Inbound& inbound) {
  const auto read = [](const RawJson& document) {
    return ReadDocument(document).value_or(json::value(document.Text));
  };
  return ToCoreForm(inbound, read(inbound.Settings), read(inbound.StreamSettings));
}

}  // namespace core
