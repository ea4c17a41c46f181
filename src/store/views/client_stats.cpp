/*
 * Completes the traffic rows of loaded inbounds in up to two steps. The clients attached to the
 * inbounds are read first, then the rows of those whom an inbound doesn't show yet are fetched and
 * appended. Enriching does the same and afterwards uses the clients already read to write UUID and
 * subscription id into the rows, so it needs no further query for them.
 */
#include "store/views/client_stats.h"

#include <unordered_set>

#include "base/logger.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/emails.h"

namespace store {
namespace {

struct Identity {
  std::string UUID;
  std::string Email;
  std::string SubID;
};
using Identities = std::unordered_map<std::int64_t, std::vector<Identity>>;  // by inbound

Result<Identities> listStatsIdentitiesForInbounds(db::Handle& handle, const std::vector<Inbound>& inbounds) {
  std::vector<std::int64_t> ids;
  for (const Inbound& inbound : inbounds) ids.push_back(inbound.Id);
  Identities identities;
  for (auto& [inbound, uuid, email, subId] :
       TRY((handle.Query<std::int64_t, std::string, std::string, std::string>(
           "SELECT inbound_id, uuid, email, sub_id FROM clients "
           "JOIN client_inbounds ON client_id = clients.id WHERE " +
               db::InNumbers(handle, "inbound_id") + " ORDER BY inbound_id, clients.id",
           db::List(ids)))))
    identities[inbound].push_back({std::move(uuid), std::move(email), std::move(subId)});
  return identities;
}

// Emails are compared in folded form, so a row whose email differs from the client's only in what
// folding removes counts as shown.
std::unordered_set<std::string> shownIn(const Inbound& inbound) {
  std::unordered_set<std::string> emails;
  for (const ClientTraffic& row : inbound.ClientStats) emails.insert(FoldedEmail(row.Email));
  return emails;
}

Result<void> addMissingRows(db::Handle& handle, std::vector<Inbound>& inbounds,
                            const Identities& identities) {
  std::vector<std::string> missing;
  // These point into `inbounds` and `identities`, so neither may gain or lose elements until the
  // rows are placed. Appending to an inbound's ClientStats doesn't move the inbound itself.
  std::vector<std::pair<Inbound*, const Identity*>> places;
  for (Inbound& inbound : inbounds) {
    const auto known = identities.find(inbound.Id);
    if (known == identities.end()) continue;
    auto shown = shownIn(inbound);
    for (const Identity& identity : known->second) {
      // The insertion also marks the email as shown, so a second client of this inbound with the
      // same folded email adds nothing.
      if (identity.Email.empty() || !shown.insert(FoldedEmail(identity.Email)).second) continue;
      missing.push_back(identity.Email);
      places.emplace_back(&inbound, &identity);
    }
  }
  if (missing.empty()) return {};
  std::unordered_map<std::string, ClientTraffic> rows;
  // The only query here runs before the first row is appended, so a failure leaves every inbound
  // as it was.
  for (ClientTraffic& row :
       TRY(db::Find<ClientTraffic>(handle, "WHERE " + db::In(handle, "email"), db::List(missing))))
    rows[row.Email] = row;
  // A client on two inbounds gets a copy of his row in both, each with the InboundId that is
  // stored. One without a traffic row is passed over.
  for (const auto& [inbound, identity] : places)
    if (const auto row = rows.find(identity->Email); row != rows.end())
      inbound->ClientStats.push_back(row->second);
  return {};
}

// If only the missing rows can't be read, the identities are still returned, and the rows that
// were loaded before can be enriched. If the identities fail, the empty map makes the caller skip
// every inbound.
Identities backfill(db::Handle& handle, std::vector<Inbound>& inbounds) {
  auto identities = listStatsIdentitiesForInbounds(handle, inbounds);
  const auto added = identities ? addMissingRows(handle, inbounds, *identities) : Result<void>();
  if (!identities) logger::Warning("backfillClientStats: {}", identities.error().Text);
  if (!added) logger::Warning("backfillClientStats: {}", added.error().Text);
  return identities ? *std::move(identities) : Identities();
}

}  // namespace

void BackfillClientStats(db::Handle& handle, std::vector<Inbound>& inbounds) { backfill(handle, inbounds); }

void EnrichClientStats(db::Handle& handle, std::vector<Inbound>& inbounds) {
  const Identities identities = backfill(handle, inbounds);
  for (Inbound& inbound : inbounds) {
    const auto known = identities.find(inbound.Id);
    if (known == identities.end() || inbound.ClientStats.empty()) continue;
    std::unordered_map<std::string, const Identity*> byEmail;
    for (const Identity& identity : known->second) byEmail[FoldedEmail(identity.Email)] = &identity;
    for (ClientTraffic& row : inbound.ClientStats) {
      const auto identity = byEmail.find(FoldedEmail(row.Email));
      if (identity == byEmail.end()) continue;
      row.UUID = identity->second->UUID;
      row.SubId = identity->second->SubID;
    }
  }
}

}  // namespace store
