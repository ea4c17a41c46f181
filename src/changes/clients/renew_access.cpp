// A subscription's link leads to the keys of its client. So whoever has the link is only locked out when the
// keys change with it, on all inbounds in one write.
#include "base/encoding.h"
#include "base/random.h"
#include "base/wireguard_keys.h"
#include "changes/clients/directory.h"
#include "db/record.h"
#include "model/protocols/mtproto.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/clients/devices.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

constexpr std::size_t tunnelKeySize = 32;

std::string newPassword() { return RandomText(32); }

// Returns another secret for the same domain, which follows a byte for the kind and a key.
std::string renewedSecret(const std::string& secret) {
  const std::string bytes = HexDecode(secret).value_or("");
  return GenerateFakeTLSSecret(bytes.size() > 17 ? bytes.substr(17) : "");
}

// What a client has in common on his inbounds.
Client freshAccess(const ClientRecord& client) {
  return {.ID = NewUuid(),
          .Password = newPassword(),
          .Auth = newPassword(),
          .Secret = renewedSecret(client.Secret),
          .SubID = RandomLowerText(16)};
}

// Replaces what there is, and adds nothing that the client has done without.
void replace(Client& client, std::string Client::*member, const std::string& next) {
  if (!(client.*member).empty()) client.*member = next;
}

Client withAccess(const ClientsEdit& edit, Client client, const Client& fresh) {
  client.SubID = fresh.SubID;
  replace(client, &Client::ID, fresh.ID);
  replace(client, &Client::Auth, fresh.Auth);
  replace(client, &Client::Secret, fresh.Secret);
  const std::string_view method = FindText(edit.Settings.Root(), "method");
  const bool hasOwnKey = edit.Inbound.Protocol == "shadowsocks" && Shadowsocks2022KeyBytes(method);
  replace(client, &Client::Password, hasOwnKey ? RandomShadowsocksClientKey(method) : fresh.Password);
  if (IsTunnelProtocol(edit.Inbound.Protocol)) {
    const WireguardKeypair keys = GenerateWireguardKeypair();
    client.PrivateKey = keys.PrivateKey;
    client.PublicKey = keys.PublicKey;
    replace(client, &Client::PreSharedKey, Base64Encode(RandomBytes(tunnelKeySize)));
  }
  client.UpdatedAt = std::max(edit.Now, client.UpdatedAt + 1);
  return client;
}

}  // namespace

Result<std::string> Directory::RenewAccessByEmail(const std::string& email) {
  return ChangingClients(hooks_, [&]() -> Result<std::string> {
    const auto turn = locks_.LockClients({email});
    ClientRecord before;
    Client fresh;
    InboundIds attached;
    const auto plan = [&](db::Handle&, const store::StoredClients& stored) -> Result<InboundIds> {
      const ClientRecord* client = stored.Find(email);
      if (!client) return FailAs(db::NotFound, "record not found");
      before = *client;
      fresh = freshAccess(before);
      return attached = stored.InboundsOf(*client);
    };
    const auto edit = [&](ClientsEdit& inbound) {
      return UpdateClient(inbound, email, [&](const Client& client) -> Result<Client> {
        return withAccess(inbound, client, fresh);
      });
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      TRY(store::ClearClientHwidsBySubIDs(write, {before.SubID}));
      if (!attached.empty()) return {};  // the row has followed the entries
      before.SubID = fresh.SubID;
      return store::SaveClientRecord(write, before);
    };
    TRY(NoneRefused(
        TRY(inbounds_.Change({.Emails = {email}, .Plan = plan, .Edit = edit, .Finish = finish}))));
    return fresh.SubID;
  });
}

}  // namespace changes
