// A subscription's link leads to the keys of its client. So whoever has the link is only locked out when the
// keys change with it, on all inbounds in one write.
#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/secrets/wireguard_keys.h"
#include "changes/clients/directory.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/shared.h"
#include "model/protocols/mtproto.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

constexpr std::size_t tunnelKeySize = 32;

// Returns another secret for the same domain, which follows a byte for the kind and a key.
std::string renewedSecret(const std::string& secret) {
  const std::string bytes = HexDecode(secret).value_or("");
  return GenerateFakeTLSSecret(bytes.size() > 17 ? bytes.substr(17) : "");
}

// What a client has in common on his inbounds.
Client freshAccess(const ClientRecord& client) {
  const WireguardKeypair keys = GenerateWireguardKeypair();
  Client fresh{.PrivateKey = keys.PrivateKey,
               .PublicKey = keys.PublicKey,
               .PreSharedKey = Base64Encode(RandomBytes(tunnelKeySize)),
               .SubID = RandomLowerText(16)};
  for (const SharedCredential& credential : SharedCredentials) fresh.*credential.Value = RandomText(32);
  fresh.ID = NewUuid();
  fresh.Secret = renewedSecret(client.Secret);
  return fresh;
}

// Replaces what there is, and adds nothing that the client has done without.
void replace(Client& client, std::string Client::*member, const std::string& next) {
  if (!(client.*member).empty()) client.*member = next;
}

Client withAccess(const ClientsEdit& edit, Client client, const Client& fresh) {
  client.SubID = fresh.SubID;
  for (const SharedCredential& credential : SharedCredentials)
    replace(client, credential.Value, fresh.*credential.Value);
  const std::string_view method = FindText(edit.Settings.Root(), "method");
  if (edit.Inbound.Protocol == "shadowsocks" && Shadowsocks2022KeyBytes(method))
    replace(client, &Client::Password, RandomShadowsocksClientKey(method));
  // Entries of other protocols may have keys too, which count again when their inbound becomes a tunnel.
  if (IsTunnelProtocol(edit.Inbound.Protocol) || !client.PublicKey.empty()) {
    const WireguardKeypair keys = GenerateWireguardKeypair();
    client.PrivateKey = keys.PrivateKey;
    client.PublicKey = keys.PublicKey;
  }
  replace(client, &Client::PreSharedKey, fresh.PreSharedKey);
  SetDates(client, ValueDates(DateDecision(client.UpdatedAt, edit.Now)));
  return client;
}

// The row follows the entries. What none of them had is still the old one, and would come back with the next
// inbound that the client joins.
Result<void> renewRow(store::Write& write, const ClientRecord& before, const ClientRecord& fresh) {
  ClientRecord row = TRY(store::GetRecordByID(write, before.Id));
  const auto renew = [&](std::string ClientRecord::*member) {
    if (!(row.*member).empty() && row.*member == before.*member) row.*member = fresh.*member;
  };
  for (const SharedCredential& credential : SharedCredentials) renew(credential.Stored);
  renew(&ClientRecord::SubID);
  renew(&ClientRecord::PreSharedKey);
  if (!row.PublicKey.empty() && row.PublicKey == before.PublicKey) {
    row.PrivateKey = fresh.PrivateKey;
    row.PublicKey = fresh.PublicKey;
  }
  return store::SaveClientRecord(write, row);
}

}  // namespace

Result<std::string> Directory::RenewAccessByEmail(const std::string& email) {
  return ChangingClients(hooks_, [&]() -> Result<std::string> {
    const auto turn = locks_.LockClients({email});
    ClientRecord before;
    Client fresh;
    const auto plan = [&](db::Handle&, const store::StoredClients& stored) -> Result<InboundIds> {
      const ClientRecord* client = stored.Find(email);
      if (!client) return FailAs(db::NotFound, "record not found");
      before = *client;
      fresh = freshAccess(before);
      return stored.InboundsOf(*client);
    };
    const auto edit = [&](ClientsEdit& inbound) {
      return UpdateClient(inbound, email, [&](const Client& client) -> Result<Client> {
        return withAccess(inbound, client, fresh);
      });
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      TRY(renewRow(write, before, ToRecord(fresh)));
      return store::DeleteLostDevices(write, {before.SubID});
    };
    TRY(NoneRefused(
        TRY(inbounds_.Change(turn, {.Emails = {email}, .Plan = plan, .Edit = edit, .Finish = finish}))));
    return fresh.SubID;
  });
}

}  // namespace changes
