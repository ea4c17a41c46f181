/*
 * Exchanges clients' traffic totals between a master panel and the panels it manages. On the
 * receiving side, a master's report is stored in client_global_traffics, one row per master and
 * email, and is later laid over the panel's own counters for reading or deleted when those
 * counters are zeroed. On the sending side, the totals for a node's clients are collected together
 * with the part that no node counted. Reports are told apart by age: updated_at says whether one
 * still counts, and `since` lets a master ask what was stored after a given mark.
 */
#include "store/traffic/masters.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "store/traffic/counters.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

constexpr UnixMs refresh = 3'600'000;  // an unchanged report is rewritten only this often
constexpr UnixMs clockTolerance = 600'000;  // by which the master's clock may be ahead of this panel's

// The first query spares a panel without fresh reports the lookup by email. An email can belong to
// several rows, hence the list of pointers for each.
Result<void> overlay(db::Handle& handle, std::span<ClientTraffic* const> rows, UnixMs now) {
  const UnixMs oldest = now - GlobalTrafficLifetime;
  const auto any = TRY(handle.Query<std::int64_t>(
      "SELECT 1 FROM client_global_traffics WHERE updated_at >= ? LIMIT 1", oldest));
  if (any.empty()) return {};
  std::unordered_map<std::string, std::vector<ClientTraffic*>> byEmail;
  for (ClientTraffic* row : rows) byEmail[row->Email].push_back(row);
  for (const auto& [email, up, down] : TRY((handle.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT email, up, down FROM client_global_traffics WHERE updated_at >= ? AND " +
               db::In(handle, "email"),
           oldest, db::List(KeysOf(byEmail))))))
    for (ClientTraffic* row : byEmail[email]) {
      // Takes the larger figure and never the sum, because a master's total may include what this
      // panel counted itself. Own 10 with reports of 30 and 20 gives 30. Up and Down are compared
      // separately, so they can come from different masters.
      row->Up = std::max(row->Up, up);
      row->Down = std::max(row->Down, down);
    }
  return {};
}

// A fetch time only moves forward: an older or equal one changes nothing, and 0 isn't sent at all.
Result<void> takeFetches(Write& write, const std::vector<ClientGlobalTraffic>& traffics) {
  json::array fetched;
  for (const ClientGlobalTraffic& one : traffics)
    if (one.LastSubFetch > 0) fetched.push_back(json::array{one.Email, one.LastSubFetch});
  if (fetched.empty()) return {};
  return db::Send(write,
                  "UPDATE client_traffics SET last_sub_fetch = given.moment FROM " +
                      db::Given(write, "name", {"moment"}) +
                      " WHERE email = given.name AND last_sub_fetch < given.moment",
                  CompactJson(fetched));
}

}  // namespace

// Stores what one master reports, replacing its earlier figures. A blank GUID or a report without
// emails changes nothing, not even the fetch times. Emails without a traffic row here are dropped.
Result<void> AcceptGlobalTraffic(Write& write, const std::string& masterGuid, UnixMs markedAt,
                                 const std::vector<ClientGlobalTraffic>& traffics) {
  const std::string guid = Trim(masterGuid);
  std::unordered_map<std::string, const ClientGlobalTraffic*> pushed;
  std::vector<std::string> emails;
  for (const ClientGlobalTraffic& traffic : traffics) {
    if (traffic.Email.empty()) continue;
    // If an email is reported twice, the later entry wins, and the email is still listed only
    // once. A second row with the same key would break the upsert below.
    if (pushed.insert_or_assign(traffic.Email, &traffic).second) emails.push_back(traffic.Email);
  }
  if (guid.empty() || emails.empty()) return {};
  TRY(takeFetches(write, traffics));
  std::vector<ClientGlobalTraffic> rows;
  for (const std::string& email : TRY(EmailsWithTrafficRow(write, emails))) {
    const ClientGlobalTraffic& traffic = *pushed[email];
    rows.push_back({.MasterGuid = guid,
                    .Email = email,
                    .Up = ClampCounter(traffic.Up),
                    .Down = ClampCounter(traffic.Down),
                    .UpdatedAt = write.Now,
                    .BesideUp = traffic.BesideUp,
                    .BesideDown = traffic.BesideDown,
                    .Since = markedAt,
                    .IsLastPeriod = traffic.IsLastPeriod});
  }
  // On a conflict `since` isn't updated, so it keeps the mark of the first report until the row is
  // deleted. The WHERE skips a row whose figures are unchanged and less than an hour old: a master
  // that reports the same every minute causes about one write an hour. So updated_at can lag
  // behind the last report by up to an hour, and any lifetime compared with it must be longer. A
  // NULL counter is compared as -1, which makes it differ from 0.
  return db::InsertAll(
      write, rows,
      fmt::format("ON CONFLICT(master_guid, email) DO UPDATE SET up = excluded.up, "
                  "down = excluded.down, updated_at = excluded.updated_at, beside_up = excluded.beside_up, "
                  "beside_down = excluded.beside_down, is_last_period = excluded.is_last_period WHERE "
                  "COALESCE({0}up, -1) <> excluded.up OR COALESCE({0}down, -1) <> excluded.down OR "
                  "{0}beside_up <> excluded.beside_up OR {0}beside_down <> excluded.beside_down OR "
                  "{0}is_last_period <> excluded.is_last_period OR "
                  "COALESCE({0}updated_at, 0) <= {1}",
                  "client_global_traffics.", write.Now - refresh));
}

// Besides the stored reports, it names clients that were reset and have no report from this
// master, with nothing but the GUID and email filled in. ZeroRenewedClients leaves clients in just
// that state.
Result<std::vector<ClientGlobalTraffic>> GlobalTrafficSince(db::Handle& handle, const std::string& masterGuid,
                                                            UnixMs since) {
  auto told =
      TRY(db::Find<ClientGlobalTraffic>(handle, "WHERE master_guid = ? AND since > ?", masterGuid, since));
  // last_reset is on this panel's clock, so the mark is moved back ten minutes to miss no reset; a
  // client may be named once too often instead. The floor of 0 matters when `since` is small: a
  // negative bound would also match each row whose last_reset is 0.
  for (std::string& email : TRY(handle.Query<std::string>(
           "SELECT email FROM client_traffics WHERE last_reset > ? AND email NOT IN "
           "(SELECT email FROM client_global_traffics WHERE master_guid = ?)",
           std::max<UnixMs>(since - clockTolerance, 0), masterGuid)))
    told.push_back({.MasterGuid = masterGuid, .Email = std::move(email)});
  return told;
}

// A failure is only logged. Both queries finish before a row is touched, so the rows then keep the
// panel's own counters.
void OverlayGlobalTraffic(db::Handle& handle, std::span<ClientTraffic* const> rows, UnixMs now) {
  logger::WarnIfFailed(rows.empty() ? Result<void>() : overlay(handle, rows, now), "overlayGlobalTraffic");
}

void OverlayGlobalTraffic(db::Handle& handle, std::vector<ClientTraffic>& rows, UnixMs now) {
  std::vector<ClientTraffic*> pointers;
  for (ClientTraffic& row : rows) pointers.push_back(&row);
  OverlayGlobalTraffic(handle, pointers, now);
}

// A client may have a row under several inbounds, and each of them is raised.
void OverlayGlobalTraffic(db::Handle& handle, std::vector<Inbound>& inbounds, UnixMs now) {
  std::vector<ClientTraffic*> pointers;
  for (Inbound& inbound : inbounds)
    for (ClientTraffic& row : inbound.ClientStats) pointers.push_back(&row);
  OverlayGlobalTraffic(handle, pointers, now);
}

// A client missing from `beside` gets zeros. IsLastPeriod is what hasNoneLeft reads on the
// receiving panel, where it stops a renewal: with ResetMax 3 it is true from ResetCount 3 on, and
// without a bound it is never true.
Result<std::vector<ClientGlobalTraffic>> GetNodeClientTraffics(db::Handle& handle, std::int64_t nodeId,
                                                               UnixMs now) {
  const auto emails = TRY(NodeHostedEmails(handle, nodeId));
  const auto rows = TRY(GetActiveClientTraffics(handle, emails, now));
  const auto beside = TRY(TrafficBesideNodes(handle, emails));
  std::vector<ClientGlobalTraffic> traffics;
  for (const ClientTraffic& row : rows) {
    const auto [up, down] = ValueIn(beside, row.Email).value_or(MovedBytes());
    traffics.push_back({.Email = row.Email,
                        .Up = row.Up,
                        .Down = row.Down,
                        .BesideUp = up,
                        .BesideDown = down,
                        .IsLastPeriod = row.ResetMax > 0 && row.ResetCount >= row.ResetMax,
                        .LastSubFetch = row.LastSubFetch});
  }
  return traffics;
}

// Subtracts the nodes' baselines from the client's own counters: 100 up with baselines of 30 and
// 50 leaves 20. It must be UNION ALL, since a plain UNION would merge two nodes with equal figures
// into one row. Each half has its own list of emails, so the list is bound twice.
Result<std::unordered_map<std::string, MovedBytes>> TrafficBesideNodes(
    db::Handle& handle, const std::vector<std::string>& emails) {
  std::unordered_map<std::string, MovedBytes> beside, onNodes;
  for (const auto& [email, up, down, there] :
       TRY((handle.Query<std::string, std::int64_t, std::int64_t, bool>(
           fmt::format("SELECT email, up, down, FALSE FROM client_traffics WHERE {} UNION ALL "
                       "SELECT own.email, there.up, there.down, TRUE FROM client_traffics own "
                       "JOIN node_client_traffics there ON there.client_id = own.id AND there.is_baseline "
                       "WHERE {}",
                       db::In(handle, "email"), db::In(handle, "own.email")),
           db::List(emails), db::List(emails))))) {
    MovedBytes& sum = (there ? onNodes : beside)[email];
    // Adds only as much as still fits below LargestCounter, so the sum stops there and can't
    // overflow.
    sum = {sum.Up + std::min(ClampCounter(up), db::LargestCounter - sum.Up),
           sum.Down + std::min(ClampCounter(down), db::LargestCounter - sum.Down)};
  }
  // Subtracting waits until both sums are complete, because the rows come in no set order. The
  // result isn't clamped, and falls below zero if the baselines exceed the client's own counters.
  for (const auto& [email, sum] : onNodes) {
    beside[email].Up -= sum.Up;
    beside[email].Down -= sum.Down;
  }
  return beside;
}

// Deletes the reports of every master for these clients; each master's next report then inserts a
// new row with a new `since`.
Result<void> ClearGlobalTraffic(Write& write, const std::vector<std::string>& emails) {
  return db::Send(write, "DELETE FROM client_global_traffics WHERE " + db::In(write, "email"),
                  db::List(emails));
}

}  // namespace store
