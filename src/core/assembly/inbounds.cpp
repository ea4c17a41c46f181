/*
 * Fills the draft with inbounds built from the store's data. AddInbounds parses each inbound that
 * the core serves, replaces its clients and fallbacks with those from the data, and has ToCoreForm
 * do the rest. One that can't be parsed goes to LeaveOutInbounds, which keeps the reason in the
 * draft. DropInboundsRefusedByXDrive reads the finished texts in the draft, so it only sees
 * inbounds that were added before it runs.
 */
#include "core/assembly/inbounds.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/inbound_config.h"
#include "model/emails.h"
#include "model/protocols.h"
#include "model/protocols/credentials.h"
#include "model/stream/rules.h"
#include "store/inbounds/fallbacks.h"

namespace core {
namespace {

using store::CoreClient;

// One inbound with its documents parsed.
struct Parsed {
  // A reference into the store's data, which has to outlive this object.
  const Inbound& Stored;
  json::value Settings;
  json::value Stream;
};

// The clients come from the directory. Those in the settings are nearly all of the text, so they are parsed
// only where their identities count.
Result<json::value> readSettings(const Inbound& inbound) {
  // WireGuard needs its clients for TunnelIdentities. Text that doesn't start with a brace, such
  // as a blank one, is left to ReadDocument to accept or refuse.
  if (inbound.Protocol == "wireguard" || !inbound.Settings.Text.starts_with('{'))
    return ReadDocument(inbound.Settings);
  json::object settings;
  // "clients" is not parsed but becomes an empty array. The key has to stay, because build() looks
  // for it.
  for (const RawMember& member : TRY(SplitJsonObject(inbound.Settings.Text)))
    settings[member.Key] = member.Key == "clients" ? json::array() : TRY(ParseJson(member.Value));
  return settings;
}

Result<Parsed> parse(const Inbound& inbound) {
  json::value settings = TRY(Wrap(readSettings(inbound), "its settings can't be read"));
  json::value stream = TRY(Wrap(ReadDocument(inbound.StreamSettings), "its stream settings can't be read"));
  return Parsed{inbound, std::move(settings), std::move(stream)};
}

// Clients -------------------------------------------------------------------------------------------------

// `key` is that of LogsInWith.
const std::string& credentialOf(const CoreClient& client, std::string_view key) {
  // Any key but "id", "auth" and "password" ends at the public key.
  if (key == "id") return client.UUID;
  if (key == "auth") return client.Auth;
  return key == "password" ? client.Password : client.PublicKey;
}

void addVlessMembers(json::object& entry, const CoreClient& client) {
  if (!client.Flow.empty()) entry["flow"] = client.Flow;
  if (client.Reverse.empty()) return;
  // A reverse proxy that doesn't parse to an object is left out, and the client still connects
  // without it.
  Result<json::value> reverse = ParseJson(client.Reverse);
  if (reverse && reverse->is_object()) entry["reverse"] = *std::move(reverse);
}

void addTunnelMembers(json::object& entry, const CoreClient& client) {
  json::array ips;
  // Skips empty parts, so "a,,b" gives two addresses.
  for (const std::string& ip : Split(client.AllowedIPs, ','))
    if (!ip.empty()) ips.emplace_back(ip);
  entry["allowedIPs"] = std::move(ips);
  entry["preSharedKey"] = client.PreSharedKey;
  entry["keepAlive"] = client.KeepAlive;
}

// Tunnel clients have keys and addresses of their own in each inbound, which only its settings hold.
class TunnelIdentities {
 public:
  // The map points into the parsed settings, so their "clients" mustn't change while it is in use.
  // If an email occurs twice, the later entry counts.
  explicit TunnelIdentities(const json::array* clients) {
    if (!clients) return;
    for (const json::value& client : *clients)
      if (client.is_object()) byEmail_[FoldedEmail(FindText(client, "email"))] = &client.get_object();
  }

  // Overwrites what addTunnelMembers and the credential set from the directory. Without an entry
  // under this email, the directory's values stay.
  void Apply(json::object& entry, const std::string& email) const {
    const auto found = byEmail_.find(FoldedEmail(email));
    if (found == byEmail_.end()) return;
    for (const std::string_view key : ClientMembersOf("wireguard")) entry[key] = At(*found->second, key);
  }

 private:
  std::unordered_map<std::string, const json::object*> byEmail_;
};

json::array buildClients(const Parsed& inbound, const std::vector<CoreClient>& clients) {
  const std::string& protocol = inbound.Stored.Protocol;
  const bool isTunnel = protocol == "wireguard";
  const TunnelIdentities identities(isTunnel ? FindArray(inbound.Settings, "clients") : nullptr);
  const Identity* credential = LogsInWith(protocol);

  json::array entries;
  for (const CoreClient& client : clients) {
    // These clients are dropped here because the new entries have no "enable" by which ToCoreForm
    // could tell.
    if (client.UsedUp || !client.Enable) continue;
    json::object entry{{"email", client.Email}};
    if (credential) entry[credential->Key] = credentialOf(client, credential->Key);
    if (protocol == "vless") addVlessMembers(entry, client);
    if (isTunnel) {
      addTunnelMembers(entry, client);
      identities.Apply(entry, client.Email);
    }
    entries.push_back(std::move(entry));
  }
  return entries;
}

// One inbound -----------------------------------------------------------------------------------------------

template <class Map>
const typename Map::mapped_type& partOf(const Map& parts, std::int64_t inboundId) {
  // One shared empty value for inbounds without an entry, so that a reference can be returned in
  // both cases.
  static const typename Map::mapped_type none;
  const auto found = parts.find(inboundId);
  return found == parts.end() ? none : found->second;
}

InboundConfig build(Parsed inbound, const store::CoreData& data) {
  const std::string& protocol = inbound.Stored.Protocol;
  // Can't fail, as parse() lets through nothing but objects.
  json::object& settings = inbound.Settings.get_object();

  json::array clients = buildClients(inbound, partOf(data.Clients, inbound.Stored.Id));
  // An empty list is written only where the settings had one, or for WireGuard: clientsToPeers
  // needs "clients" there to replace stored "peers".
  if (!clients.empty() || settings.contains("clients") || protocol == "wireguard")
    settings["clients"] = std::move(clients);

  const json::array& fallbacks = partOf(data.Fallbacks, inbound.Stored.Id);
  // Checked while the stream is still here, as the return below moves it away.
  if (!fallbacks.empty() && store::MayHaveFallbacks(protocol, inbound.Stream))
    settings["fallbacks"] = fallbacks;

  return ToCoreForm(inbound.Stored, std::move(inbound.Settings), std::move(inbound.Stream));
}

}  // namespace

// Tag and id must both match, so another inbound with the same tag stays. The reasons are noted
// even for inbounds that never reached the draft, as AddInbounds relies on.
void LeaveOutInbounds(Draft& draft, RefusedInbounds inbounds) {
  std::erase_if(draft.Inbounds, [&](const InboundConfig& inbound) {
    return std::ranges::any_of(inbounds, [&](const RefusedPart& refused) {
      return refused.Tag == inbound.Tag && refused.InboundID == inbound.InboundID;
    });
  });
  std::ranges::move(inbounds, std::back_inserter(draft.Rest.LeftOutInbounds));
}

void AddInbounds(Draft& draft, const store::CoreData& data) {
  for (const Inbound& inbound : data.Inbounds) {
    if (!IsServedByCore(inbound.Protocol)) continue;
    if (Result<Parsed> parsed = parse(inbound)) draft.Inbounds.push_back(build(*std::move(parsed), data));
    else LeaveOutInbounds(draft, {{inbound.Tag, parsed.error().Text, inbound.Id}});
  }
}

void DropInboundsRefusedByXDrive(Draft& draft) {
  // Collected first and removed after the loop, since erasing from the draft's list would upset
  // the iteration over it.
  RefusedInbounds refused;
  for (const InboundConfig& inbound : draft.Inbounds) {
    // An empty or unreadable text becomes null, which names no network, so the inbound is passed
    // over.
    const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
    if (FindText(stream, "network") != "xdrive") continue;  // the settings may hold thousands of clients
    const json::value settings = ParseJson(inbound.Settings.Text).value_or(nullptr);
    if (const auto checked = ValidateXDriveInbound(inbound.Protocol, settings, stream); !checked)
      refused.push_back({inbound.Tag, Trim(checked.error().Text), inbound.InboundID});
  }
  LeaveOutInbounds(draft, std::move(refused));
}

}  // namespace core
