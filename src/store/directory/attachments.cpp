/*
 * Answers questions about which clients are attached to which inbounds, and whether an email, a
 * credential or a tunnel address is already in use. Most answers come from clients joined with
 * client_inbounds, but tunnel addresses and EmailsByInbound are read from the inbounds' settings.
 * Emails are compared in folded form: FoldedEmailIn and FoldedEmailList are the two halves of one
 * condition, and results are folded again before they are used as keys.
 */
#include "store/directory/attachments.h"

#include <set>

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/emails_of.h"
#include "model/emails.h"
#include "model/inbounds/document.h"
#include "model/protocols/tunnel_clients.h"
#include "store/inbounds/rows.h"

namespace store {
namespace {

// An inbound without a remark goes by its tag: id 7 with the tag "in-443" gives "inbound 'in-443'
// (#7)".
std::string labelOf(std::int64_t id, const std::string& remark, const std::string& tag) {
  return fmt::format("inbound '{}' (#{})", remark.empty() ? tag : remark, id);
}

// Translates the key of a client's entry into an SQL expression. For passwords the override of the
// attachment comes first, as in AttachedClient. The result becomes part of a statement, and an
// unlisted key is used as a column name as it is, so keys must not come from input.
std::string_view identityColumn(std::string_view key) {
  if (key == "id") return "uuid";
  if (key == "publicKey") return "wg_public_key";
  if (key == "password") return "CASE WHEN password_override <> '' THEN password_override ELSE password END";
  return key;
}

}  // namespace

std::string FoldedEmailIn(const db::Handle& handle, const std::string& column) {
  return db::InIgnoringCase(handle, column);
}

// Blank emails are dropped, and one that folding changes is listed in both forms: " Ann@x " gives
// "ann@x" and "Ann@x", while "bob" is listed once.
std::string FoldedEmailList(const std::vector<std::string>& emails) {
  std::vector<std::string> forms;
  for (const std::string& email : emails)
    if (std::string trimmed = Trim(email); !trimmed.empty()) {
      forms.push_back(LowerUnicode(trimmed));
      // The comparison needs `trimmed` intact, so it is copied for folding above and moved away
      // only here.
      if (forms.back() != trimmed) forms.push_back(std::move(trimmed));
    }
  return db::List(forms);
}

Client AttachedClient(const ClientRecord& record, const ClientInbound& attachment) {
  Client client = ToClient(record);
  // Unlike the password, the flow is taken over even when empty: a client has no flow on an
  // inbound whose attachment names none, whatever his record says.
  client.Flow = attachment.FlowOverride;
  if (!attachment.PasswordOverride.empty()) client.Password = attachment.PasswordOverride;
  return client;
}

Result<std::vector<Client>> ListForInbound(db::Handle& handle, std::int64_t inboundId) {
  // Loaded first and keyed by client, so that the records, read in order of id, can each be paired
  // with their attachment.
  std::unordered_map<std::int64_t, ClientInbound> attachments;
  for (ClientInbound& attachment : TRY(db::Find<ClientInbound>(handle, "WHERE inbound_id = ?", inboundId)))
    attachments[attachment.ClientId] = std::move(attachment);
  std::vector<Client> clients;
  for (const ClientRecord& record : TRY(db::Find<ClientRecord>(
           handle, "WHERE id IN (SELECT client_id FROM client_inbounds WHERE inbound_id = ?) ORDER BY id",
           inboundId)))
    clients.push_back(AttachedClient(record, attachments[record.Id]));
  return clients;
}

Result<IdentityHolders> IdentityHoldersOf(db::Handle& handle, std::int64_t inboundId,
                                          std::string_view protocol) {
  IdentityHolders holders(protocol);
  const Identity* toldApartBy = ToldApartBy(protocol);
  // A protocol that has no such identity gives empty holders without a query.
  if (!toldApartBy) return holders;
  // A refused claim is no failure here. The rows are stored already, and `holders` keeps the
  // clashes for Namesakes().
  TRY(handle.Run(fmt::format("SELECT {}, email FROM clients JOIN client_inbounds ON client_id = clients.id "
                             "WHERE inbound_id = ?",
                             identityColumn(toldApartBy->Key)),
                 std::array{db::Value(inboundId)},
                 [&](const db::Row& row) { std::ignore = holders.Claim(row.Text(0), row.Text(1)); }));
  return holders;
}

Result<std::vector<std::string>> EmailsOfNamesakes(db::Handle& handle) {
  // The set merges clients who clash on several inbounds and sorts the result.
  std::set<std::string> emails;
  for (const auto& [id, protocol] :
       TRY((handle.Query<std::int64_t, std::string>("SELECT id, protocol FROM inbounds")))) {
    // Clashes are looked for within one inbound at a time, so the same credential on two inbounds
    // doesn't count.
    const IdentityHolders holders = TRY(IdentityHoldersOf(handle, id, protocol));
    emails.insert(holders.Namesakes().begin(), holders.Namesakes().end());
  }
  return std::vector(emails.begin(), emails.end());
}

Result<std::unordered_set<std::string>> EmailsUsedByOtherInbounds(db::Handle& handle,
                                                                  const std::vector<std::string>& emails,
                                                                  std::int64_t inboundId) {
  // Holds folded emails, so callers have to fold an email before looking it up.
  std::unordered_set<std::string> used;
  if (emails.empty()) return used;
  for (const std::string& email : TRY(handle.Query<std::string>(
           "SELECT DISTINCT clients.email FROM client_inbounds JOIN clients ON clients.id = client_id WHERE "
           "inbound_id <> ? AND " +
               FoldedEmailIn(handle, "clients.email"),
           inboundId, FoldedEmailList(emails))))
    used.insert(FoldedEmail(email));
  return used;
}

// An email may be reused by the same subscription. If "ann@x" is stored with the id "s1", then
// "Ann@X" with "s1" passes, but with "s2" or without an id it fails.
Result<void> CheckEmailsAreFree(db::Handle& handle, const std::vector<Client>& clients) {
  std::unordered_map<std::string, std::string> owners;  // subscription ids by folded email
  for (auto& [email, subId] : TRY((handle.Query<std::string, std::string>(
           "SELECT email, sub_id FROM clients WHERE " + FoldedEmailIn(handle, "email"),
           FoldedEmailList(EmailsOf(clients))))))
    owners[FoldedEmail(email)] = std::move(subId);
  for (const Client& client : clients) {
    if (client.Email.empty()) continue;
    // A free email is entered at once with this client's id, so later clients of the same list are
    // checked against it too. Two new clients with one email and no id fail at the second.
    const auto [owner, isFree] = owners.try_emplace(FoldedEmail(client.Email), client.SubID);
    if (!isFree && (client.SubID.empty() || owner->second != client.SubID))
      return FailAt({"email", "taken", client.Email}, "Duplicate email: {}\n", client.Email);
  }
  return {};
}

// Inbounds without a node are found under the number 0, which `nodeIds` has to contain for them to
// be considered. Clients in `except`, given as folded emails, don't claim their addresses, but an
// entry without an email always does.
Result<ClaimedAddresses> OtherTunnelAllowedIPs(db::Handle& handle, const std::vector<std::int64_t>& nodeIds,
                                               std::int64_t inboundId,
                                               const std::unordered_set<std::string>& except) {
  ClaimedAddresses claimed;
  for (auto& [id, remark, tag, text] : TRY((handle.Query<std::int64_t, std::string, std::string, std::string>(
           "SELECT id, remark, tag, settings FROM inbounds WHERE protocol IN ('wireguard', 'amneziawg') AND "
           "id <> ? AND " +
               db::InNumbers(handle, "COALESCE(node_id, 0)") + " ORDER BY id",
           inboundId, db::List(nodeIds))))) {
    const auto settings = SettingsDocument::Parse(std::move(text));
    // Settings that can't be parsed contribute no addresses and don't fail the check.
    if (!settings) continue;
    // Recorded with the addresses, to tell which inbound holds them.
    const std::string label = labelOf(id, remark, tag);
    for (const json::value& client : settings->Entries())
      if (const std::string email = FoldedEmail(EmailOf(client)); email.empty() || !except.contains(email))
        claimed.Claim(TunnelAddressesOf(client), label);
  }
  return claimed;
}

// Reads the stored settings rather than the directory, so the emails come in the order of the
// entries, trimmed but not folded, and a repeated one is listed again. Settings that can't be
// parsed are an error here.
Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId) {
  const Inbound inbound = TRY(GetInbound(handle, inboundId));
  std::vector<std::string> emails;
  for (const Client& client : TRY(ParseInboundSettingsClients(inbound.Settings.Text)))
    if (std::string email = Trim(client.Email); !email.empty()) emails.push_back(std::move(email));
  return emails;
}

}  // namespace store
