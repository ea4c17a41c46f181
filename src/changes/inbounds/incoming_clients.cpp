/*
 * Brings the clients in an inbound's settings into the form in which they may be stored. For new
 * clients it fills in what is missing, checks them and reconciles them with what the directory
 * knows of the same emails. For an inbound that is being replaced, it takes over the earlier
 * clients, refits them if the protocol or the kind of keys changes, and checks the outcome.
 * Clients are read from the draft as a list, changed there, and put back by `writeBack`, so a
 * change that isn't written back is lost. The last two functions work inside the write, where
 * values spread to other inbounds and ports in use are looked up.
 */
#include "changes/inbounds/incoming_clients.h"

#include "base/json/json_members.h"
#include "base/random.h"
#include "base/text/text.h"
#include "changes/clients/fit.h"
#include "model/clients/dates.h"
#include "model/clients/emails_of.h"
#include "model/clients/record.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/emails.h"
#include "model/inbounds/repairs.h"
#include "model/protocols.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/directory/spread.h"
#include "store/nodes/pending.h"

namespace changes {
namespace {

// Protocols without tunnels pass untouched. Only for amneziawg does the error get the client's
// name in front; for other tunnels it is returned as it came.
Result<void> normalizeAddresses(const std::string& protocol, Client& client) {
  if (!IsTunnelProtocol(protocol)) return {};
  auto addresses = NormalizeWireguardAllowedIPs(client.AllowedIPs);
  if (!addresses && protocol == "amneziawg")
    return Wrap(std::move(addresses).error(), "amneziawg: client {}", Quoted(client.Email));
  client.AllowedIPs = TRY(std::move(addresses));
  return {};
}

// The protocols whose clients may have been stored before credentials were validated. If an inbound keeps
// such a protocol, they aren't validated again.
constexpr std::string_view withOldClients[] = {"vmess",     "vless",     "trojan", "shadowsocks",
                                               "wireguard", "amneziawg", "mtproto"};

// Returns the clients without flows that the inbound doesn't carry, as the core gets them.
std::vector<Client> withCoreFlows(const Draft& draft, std::vector<Client> clients) {
  // The list is a copy, so the flows are cleared only for the check and stay in the draft.
  if (!CarriesFlow(draft.Inbound, draft.Settings.Root()))
    for (Client& client : clients) client.Flow.clear();
  return clients;
}

// `clients` are those of the settings, in their order.
Result<void> writeBack(Draft& draft, const std::vector<Client>& clients) {
  // The list and the entries are walked in step, so there must be one client for each entry, in
  // the same order. The iterator moves on even past an entry that isn't an object; otherwise every
  // later client would land in the wrong entry.
  if (clients.empty()) return {};
  auto client = clients.begin();
  for (json::value& entry : Elements(draft.Settings.Edit(), "clients")) {
    if (json::object* object = entry.if_object())
      TRY(WriteClientEntry(draft.Inbound.Protocol, draft.Settings.Root(), *client, *object));
    ++client;
  }
  return {};
}

// In Shadowsocks 2022 a client's password is a key for that inbound alone, not its password elsewhere.
bool hasOwnKeys(const std::string& protocol, const SettingsDocument& settings) {
  return protocol == "shadowsocks" && Shadowsocks2022KeyBytes(FindText(settings.Root(), "method"));
}

// The public key alone decides, and the three values are taken over together, because a private
// key from one source doesn't fit a public key from another.
void keepKeys(Client& client, const ClientRecord& stored) {
  if (!client.PublicKey.empty()) return;
  client.PrivateKey = stored.PrivateKey;
  client.PublicKey = stored.PublicKey;
  client.PreSharedKey = stored.PreSharedKey;
}

// Whether nothing speaks against it: the core lets one person in with the same credentials everywhere.
bool mayBeSame(const Client& client, const ClientRecord& known, bool hasOwnKeys) {
  // A value that either side lacks contradicts nothing. A client with password "a" and no id
  // matches a record with password "a" and any UUID, but not one with password "b", unless the
  // inbound has its own keys.
  const auto agree = [](const std::string& a, const std::string& b) {
    return a.empty() || b.empty() || a == b;
  };
  return agree(client.ID, known.UUID) && agree(client.Auth, known.Auth) &&
         (hasOwnKeys || agree(client.Password, known.Password));
}

// Somebody else of the same name gets an id of his own, for which the write refuses him.
Result<void> giveSubscriptions(db::Handle& handle, const Draft& draft, std::vector<Client>& clients) {
  std::vector<std::string> emails;
  // Only clients without a subscription id are looked up, and if there are none, the database
  // isn't asked at all.
  for (const Client& client : clients)
    if (client.SubID.empty()) emails.push_back(client.Email);
  if (emails.empty()) return {};
  const auto records = TRY(store::ClientRecordsByEmail(handle, emails));
  const bool ownKeys = hasOwnKeys(draft.Inbound.Protocol, draft.Settings);
  for (Client& client : clients) {
    if (!client.SubID.empty()) continue;
    const auto known = records.find(client.Email);
    if (known != records.end() && mayBeSame(client, known->second, ownKeys))
      client.SubID = known->second.SubID;
    // This catches three cases: an unknown email, a known one whose credentials differ, and a
    // record that has no subscription id itself.
    if (client.SubID.empty()) client.SubID = RandomLowerText(16);
  }
  return {};
}

// Used when clients move to another protocol or away from keys of their own. What the directory
// stores for an email comes first, and only what is still missing is made up.
Result<void> giveCredentials(db::Handle& handle, const Earlier& earlier, const Draft& draft,
                             std::vector<Client>& clients) {
  const auto records = TRY(store::ClientRecordsByEmail(handle, EmailsOf(clients)));
  const std::string& protocol = draft.Inbound.Protocol;
  const bool hadOwnKeys = hasOwnKeys(earlier.Protocol, earlier.Settings);
  const std::string domain = FakeTlsDomain(draft.Settings.Root());
  for (Client& client : clients) {
    if (const auto record = records.find(client.Email); record != records.end()) {
      // The key of the former inbound has to go before KeepCredentials is called, or it would be
      // taken for the client's own password.
      if (hadOwnKeys) client.Password.clear();
      KeepCredentials(client, record->second);
      if (IsTunnelProtocol(protocol)) keepKeys(client, record->second);
    }
    // Clients without a record come here too, and so get credentials as well.
    FillCredentials(protocol, domain, client);
  }
  return {};
}

// Clients of a former tunnel keep their addresses, which they may have in other tunnels too. Addresses of
// other clients are leftovers and are dropped.
Result<void> giveAddresses(db::Handle& handle, const Earlier& earlier, const Draft& draft,
                           std::vector<Client>& clients) {
  std::unordered_set<std::string> peers;
  for (Client& client : clients) {
    // Leftovers are cleared before the next line looks at the addresses. Only clients who really
    // keep theirs become `peers`, whose addresses in other tunnels are then not held against them.
    if (!IsTunnelProtocol(earlier.Protocol)) client.AllowedIPs.clear();
    if (!client.AllowedIPs.empty()) peers.insert(FoldedEmail(client.Email));
  }
  // This is a copy without the clients, which are passed separately as `clients`; the draft itself
  // stays as it is.
  json::object settings = draft.Settings.Root().get_object();
  settings.erase("clients");
  const Inbound& inbound = draft.Inbound;
  ClaimedAddresses others =
      TRY(store::OtherTunnelAllowedIPs(handle, {inbound.NodeID.value_or(0)}, inbound.Id, peers));
  return DefaultTunnelClients(inbound.Protocol, TRY(SettingsDocument::Parse(CompactJson(settings))),
                              std::move(others), clients);
}

// Earlier versions stored what they didn't read as clients, and the core may serve it. Nobody else comes in
// by the core's names for clients.
void keepUntranslated(const Earlier& earlier, Draft& draft) {
  if (!ProtocolOf(draft.Inbound.Protocol).HasClients()) return;
  for (const char* key : {"users", "peers"}) {
    const json::value& stored = At(earlier.Settings.Root(), key);
    if (At(draft.Settings.Root(), key) == stored) continue;
    // What was sent never wins here. If nothing was stored under the key, or the protocol has
    // changed, the key is removed; otherwise the stored value returns. So `peers` that are sent
    // for an inbound that had none disappear.
    if (stored.is_null() || draft.Inbound.Protocol != earlier.Protocol) draft.Settings.Edit().erase(key);
    else draft.Settings.Edit()[key] = stored;
  }
}

// Clients of one protocol may share what tells them apart on another. Those who did so before go on.
Result<void> checkIdentities(const Earlier& earlier, const std::string& protocol,
                             const std::vector<Client>& clients) {
  // The emails that already shared an identity under the earlier protocol are collected first. A
  // clash on the new protocol is an error only for a client who isn't among them.
  const auto namesakes = EmailsOfNamesakes(earlier.Protocol, earlier.Settings);
  IdentityHolders holders(protocol);
  for (const Client& client : clients)
    if (auto claimed = holders.Claim(IdentityOf(protocol, client), client.Email);
        !claimed && !namesakes.contains(client.Email))
      return Wrap(std::move(claimed).error(), "client {}", Quoted(client.Email));
  return {};
}

}  // namespace

Result<std::vector<Client>> PrepareNewClients(db::Handle& handle, Draft& draft, Sender sender, UnixMs now) {
  const std::string& protocol = draft.Inbound.Protocol;
  // Both repairs change the settings themselves, so they must come before the clients are read
  // from them.
  NormalizeLegacyClientSettings(draft.Settings);
  NormalizeShadowsocksClientKeys(draft.Settings);
  std::vector<Client> clients = TRY(draft.Settings.Clients());
  for (const Client& client : clients) TRY(ValidateClientRenewal(client));
  TRY(ValidateClientsKeepAlive(protocol, clients));
  for (Client& client : clients) {
    client.Email = Trim(client.Email);
    client.Group = Trim(client.Group);
    // The core writes names into its log, where the next line would be a visit of somebody else.
    if (sender == Sender::Panel && client.Email.find_first_of("\r\n") != std::string::npos)
      return Fail("client email contains a line break: {}", Quoted(client.Email));
    TRY(CheckBroughtCredentials(protocol, client));
    TRY(normalizeAddresses(protocol, client));
    if (draft.Inbound.DisableFlow) client.Flow.clear();
    // A creation date that was brought along is kept. The dates of values are set to now for the
    // panel, whereas a master's client keeps its own if it says when it was updated, since they
    // later decide whose values are newer.
    if (!client.CreatedAt) client.CreatedAt = now;
    if (sender == Sender::Panel || !client.UpdatedAt) SetDates(client, ValueDates(now));
  }
  // This needs the trimmed emails from the loop above, because records are looked up by email.
  // Clients of a master keep an empty subscription id.
  if (sender == Sender::Panel) TRY(giveSubscriptions(handle, draft, clients));
  TRY(writeBack(draft, clients));
  return clients;
}

Result<void> CheckNewClients(const Draft& draft, const std::vector<Client>& clients) {
  TRY(CheckListedClients(draft.Inbound.Protocol, withCoreFlows(draft, clients)));
  if (draft.Inbound.Protocol != "amneziawg") return {};
  ClaimedAddresses claimed;
  for (const Client& client : clients) {
    const std::string name = fmt::format("amneziawg: client {}", Quoted(client.Email));
    // A disabled client may be without addresses, an enabled one may not.
    if (client.Enable && client.AllowedIPs.empty()) return Fail("{}: allowedIPs is required", name);
    if (const auto overlap = claimed.FindOverlap(client.AllowedIPs))
      return Fail("{}: allowedIPs entry {} overlaps {} used by another client", name, overlap->Entry,
                  overlap->Claimed);
    claimed.Claim(client.AllowedIPs);
  }
  return CheckServerAddress(draft.Inbound.Protocol, draft.Settings.Root(), clients);
}

// The directory is the measure for clients it already knows. From the panel, the stored values are
// taken over each time; from a master, only if the record has something later than what was sent.
Result<void> KeepKnownClients(db::Handle& handle, Draft& draft, Sender sender, std::vector<Client>& clients) {
  const auto records = TRY(store::ClientRecordsByEmail(handle, EmailsOf(clients)));
  if (records.empty()) return {};
  const bool keepsPasswords = hasOwnKeys(draft.Inbound.Protocol, draft.Settings);
  bool isAny = false;
  for (Client& client : clients) {
    const auto record = records.find(client.Email);
    if (record == records.end()) continue;
    if (sender == Sender::Master && !DatesOf(record->second).HasLater(DatesOf(client))) continue;
    isAny = true;
    // In an inbound with keys of its own, the flag `keepsPasswords` is set, because the password
    // there belongs to that inbound and not to the person.
    Client next = WithSharedValues(client, record->second, keepsPasswords);
    SetDates(next, DatesOf(record->second));
    // `known` holds the state as the directory has it, before newer values of the master are laid
    // over it. DateChanges needs both to see which values differ.
    const Client known = next;
    if (sender == Sender::Master) next = WithValues(next, client, LaterValues(next, client));
    DateChanges(known, next, DatesOf(client));
    client = std::move(next);
  }
  // If no client was touched, the draft is left alone. Otherwise the settings have changed, and so
  // Finish is called after the write back.
  if (!isAny) return {};
  TRY(writeBack(draft, clients));
  draft.Finish();
  return {};
}

// Starts from the stored clients. If the protocol stays and no keys of the inbound's own are given
// up, nothing more is needed; otherwise each client has to be made fit for the new settings.
Result<void> KeepEarlierClients(db::Handle& handle, const Earlier& earlier, Draft& draft) {
  const std::string& protocol = draft.Inbound.Protocol;
  draft.Settings.KeepStoredClients(earlier.Settings);
  keepUntranslated(earlier, draft);
  // This covers a change within one protocol: from a Shadowsocks 2022 method to an older one the
  // protocol stays the same, yet the clients' passwords are keys that no longer apply.
  const bool dropsOwnKeys =
      hasOwnKeys(earlier.Protocol, earlier.Settings) && !hasOwnKeys(protocol, draft.Settings);
  if (protocol == earlier.Protocol && !dropsOwnKeys) return {};

  std::vector<Client> clients = TRY(draft.Settings.Clients());
  TRY(giveCredentials(handle, earlier, draft, clients));
  // The order matters: credentials and addresses are settled first, since checkIdentities compares
  // what the clients will really have, and the write back comes last so that a failure leaves the
  // entries unchanged.
  FitToInbound(draft.Inbound, draft.Settings.Root(), clients);
  if (IsTunnelProtocol(protocol)) TRY(giveAddresses(handle, earlier, draft, clients));
  TRY(checkIdentities(earlier, protocol, clients));
  return writeBack(draft, clients);
}

Result<void> CheckReplacedClients(const Earlier& earlier, Draft& draft) {
  const std::string& protocol = draft.Inbound.Protocol;
  const bool isSame = protocol == earlier.Protocol;
  std::vector<Client> clients = TRY(draft.Settings.Clients());
  for (const Client& client : clients) TRY(ValidateClientRenewal(client));
  // After a change of protocol the list to compare with is empty, so no earlier value excuses one
  // that is wrong now.
  if (IsTunnelProtocol(protocol))
    TRY(ValidateClientsKeepAliveAgainstExisting(
        protocol, clients, isSame ? TRY(earlier.Settings.Clients()) : std::vector<Client>()));
  bool isNormal = true;
  for (Client& client : clients) {
    // Credentials are checked unless the protocol stays and is one of those above, whose stored
    // clients may be older than the check.
    if (!isSame || !std::ranges::count(withOldClients, protocol))
      TRY(CheckBroughtCredentials(protocol, client));
    // The addresses are compared before and after. One client whose addresses were rewritten is
    // enough for the whole list to be written back; if none was, the draft isn't edited.
    const std::vector<std::string> before = client.AllowedIPs;
    TRY(normalizeAddresses(protocol, client));
    isNormal &= client.AllowedIPs == before;
  }
  // The new server address is held against the clients only if they agreed with the earlier one. A
  // clash that was there before thus doesn't block an unrelated edit.
  if (CheckServerAddress(protocol, earlier.Settings.Root(), clients))
    TRY(CheckServerAddress(protocol, draft.Settings.Root(), clients));
  return isNormal ? Result<void>() : writeBack(draft, clients);
}

Result<void> CheckSentClients(const Earlier& earlier, const Draft& draft) {
  // If the earlier clients can't be read, they count as none, and the check goes on without them.
  return CheckChangedClients(draft.Inbound.Protocol, withCoreFlows(draft, TRY(draft.Settings.Clients())),
                             earlier.Settings.Clients().value_or(std::vector<Client>()));
}

Result<std::vector<Inbound>> SpreadSentValues(store::Write& write, const SettingsDocument& before,
                                              const Draft& draft) {
  std::vector<std::string> changed;
  for (const json::value& entry : draft.Settings.Entries()) {
    const std::string email(EmailOf(entry));
    const json::object* old = before.FindClient(email);
    // Entries without an email can't be matched to anybody, and equal ones have nothing to spread.
    // A new client has no old entry, so it is spread but skips the storing of emptied values
    // below.
    if (email.empty() || (old && EqualJson(*old, entry))) continue;
    changed.push_back(email);
    if (old) TRY(store::StoreEmptiedValues(write, TRY(FromJson<Client>(entry.get_object()))));
  }
  // Runs once for all changed emails. The inbounds that it altered are returned to the caller, and
  // their nodes are marked so that they get synchronized.
  auto others = TRY(store::SpreadSharedValues(write, draft.Inbound.Id, changed));
  for (const Inbound& other : others) TRY(store::MarkNodeDirty(write, other.NodeID));
  return others;
}

Result<void> CheckAmneziaWGClients(store::Write& write, const Draft& draft, const store::BuiltInPorts& ports,
                                   const std::vector<std::string>& kernelModeLacks) {
  if (draft.Inbound.Protocol != "amneziawg") return {};
  const std::vector<Client> clients = TRY(draft.Settings.Clients());
  TRY(ValidateAmneziaWGClientWrite(draft.Inbound, draft.Settings.Root(), clients, kernelModeLacks));
  const auto inUse = TRY(store::GetPortsInUse(write, draft.Inbound.NodeID, ports));
  for (const Client& client : clients) {
    // A client without forwarded ports is checked with an empty text. The first conflict ends the
    // check, and its description goes into the error.
    const std::string conflict = store::FindForwardConflict(inUse, client.ForwardedPorts.value_or(""));
    if (!conflict.empty())
      return Fail("amneziawg: client {} forwardedPorts collides with {}", Quoted(client.Email), conflict);
  }
  return {};
}

}  // namespace changes
