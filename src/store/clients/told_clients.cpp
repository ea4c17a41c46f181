/*
 * Passes renewal counts and deletions from a master to a node. On the master, ClientsToTell
 * compares its own rows with what node_client_traffics holds for the node and picks the
 * differences. On the node, ForNewcomers narrows the renewals down before the entries are stored,
 * and TakeToldClients applies the rest afterwards. Counts are only ever raised, so hearing the
 * same thing twice does no harm.
 */
#include "store/clients/told_clients.h"

#include <unordered_set>

#include "base/json/json.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "model/clients/emails_of.h"
#include "store/clients/deletion.h"
#include "store/traffic/lifecycle.h"

namespace store {

std::span<const Field> ToldClients::Renewed::Fields() {
  static constexpr Field fields[] = {Key<&Renewed::Email>("email"), Key<&Renewed::Renewals>("renewals")};
  return fields;
}

std::span<const Field> ToldClients::Fields() {
  // Empty lists are left out of the JSON, so a request with nothing to tell carries neither key.
  static constexpr Field fields[] = {Nested<&ToldClients::Renewals>("renewals").OmitEmpty(),
                                     Key<&ToldClients::Deleted>("deleted").OmitEmpty()};
  return fields;
}

std::span<const Field> WithToldClients::Fields() {
  static constexpr Field fields[] = {Nested<&WithToldClients::Told>("told")};
  return fields;
}

// A client is left out once the node's row shows at least our count. With 3 renewals here, a node
// at 2 is told and a node at 3 isn't. A row without row_id doesn't count as known. The email is
// bound twice: once to test for "", which lets everyone through, and once to compare.
Result<ToldClients> ClientsToTell(db::Handle& handle, std::int64_t nodeId, std::int64_t inboundId,
                                  const std::string& email) {
  ToldClients told;
  // Whoever was taken off the node still has his traffic row there for a while, with an earlier count.
  for (auto& [name, renewals] : TRY((handle.Query<std::string, std::int64_t>(
           "SELECT own.email, own.reset_count FROM client_traffics own JOIN clients ON clients.email = "
           "own.email JOIN client_inbounds link ON link.client_id = clients.id WHERE link.inbound_id = ? AND "
           "own.reset_count > 0 AND (? = '' OR own.email = ?) AND own.id NOT IN "
           "(SELECT known.id FROM client_traffics known JOIN node_client_traffics there ON there.client_id = "
           "known.id WHERE there.node_id = ? AND there.row_id IS NOT NULL AND there.reset_count >= "
           "known.reset_count) ORDER BY own.id",
           inboundId, email, email, nodeId))))
    told.Renewals.push_back({std::move(name), renewals});
  if (!email.empty()) return told;
  // Looks for rows of the node whose client_id no longer leads to a traffic row here with a client
  // in the directory. Those with client_id 0 are tied to no client and say nothing about a
  // deletion. This covers the whole node, not just the inbound.
  told.Deleted = TRY(handle.Query<std::string>(
      "SELECT email FROM node_client_traffics WHERE node_id = ? AND row_id IS NOT NULL AND client_id <> 0 "
      "AND client_id NOT IN (SELECT own.id FROM client_traffics own JOIN clients ON clients.email = "
      "TRIM(own.email)) ORDER BY id",
      nodeId));
  return told;
}

Result<ToldClients> ForNewcomers(db::Handle& handle, ToldClients told) {
  // Being here means being attached to some inbound. A client who is in the directory without one
  // still counts as a newcomer and keeps his renewals.
  const auto here = TRY(handle.QueryAs<std::unordered_set<std::string>>(
      "SELECT email FROM clients WHERE id IN (SELECT client_id FROM client_inbounds) AND " +
          db::In(handle, "email"),
      db::List(EmailsOf(told.Renewals))));
  std::erase_if(told.Renewals, [&](const auto& client) { return here.contains(client.Email); });
  return told;
}

Result<void> TakeToldClients(Write& write, const ToldClients& told) {
  // Comes before the early return, since deletions may arrive without any renewals.
  TRY(DeleteUnattached(write, told.Deleted));
  if (told.Renewals.empty()) return {};
  json::array rows;
  for (const auto& [email, renewals] : told.Renewals) rows.push_back(json::array{email, renewals});
  // The pairs travel as one JSON value, which `given` turns into a table with the columns name and
  // renewals. Both statements below join it, so each binds the same list first.
  const std::string given = db::Given(write, "name", {"renewals"}), list = CompactJson(rows);
  // Picks the rows that lag behind: told 3, a row at 1 is picked and one at 3 or 5 is not. They
  // are collected before the update, which makes the counts equal and the difference invisible,
  // while the last step still needs to know whose usage to zero.
  const auto behind =
      TRY(write.Query<std::string>("SELECT email FROM client_traffics JOIN " + given +
                                       " ON email = given.name WHERE reset_count < given.renewals",
                                   list));
  if (behind.empty()) return {};
  TRY(db::Send(write,
               "UPDATE client_traffics SET reset_count = given.renewals FROM " + given +
                   " WHERE email = given.name AND " + db::In(write, "email"),
               list, db::List(behind)));
  return ZeroRenewedClients(write, behind);  // what he had used here was before his renewal elsewhere
}

}  // namespace store
