/*
 * Writes clients' limits and on/off state to the traffic rows and the directory together, and
 * builds the SQL conditions that tell who is over his limits or may still renew. The two tables
 * hold the same facts under partly different column names, so most updates send one statement to
 * each, and both must succeed for them to agree. Only the directory carries dates of decisions and
 * the ad tag; only the traffic rows record why a client is off.
 */
#include "store/traffic/limits.h"

#include "base/json/json.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "model/traffic/renewal.h"
#include "store/traffic/masters.h"

namespace store {

Result<void> SetClientLimits(Write& write, const std::vector<ClientLimits>& clients) {
  if (clients.empty()) return {};
  // A missing value becomes a JSON null, which COALESCE in the statement turns into the column's
  // present value. A 0 is a value like any other and is written.
  const auto orNull = [](const auto& number) { return number ? json::value(*number) : json::value(); };
  json::array rows;
  for (const ClientLimits& client : clients)
    rows.push_back(json::array{client.Email, orNull(client.ExpiryTime), orNull(client.Total),
                               client.DecidedAt, int{client.IsSwitched}});
  const std::string list = CompactJson(rows);
  const std::string given = db::Given(write, "email", {"expiry", "quota", "decided", "switched"});
  // A decision at 1790000000000 that sets only the expiry appends " expiryTime=1790000000000".
  // Each piece starts with a space, since it is added to the text already there.
  const std::string dated =
      ", " +
      DatingValues(write, "given.decided",
                   "CASE WHEN given.switched = 0 THEN '' ELSE ' enable=' || given.decided END || "
                   "CASE WHEN given.expiry IS NULL THEN '' ELSE ' expiryTime=' || given.decided END || "
                   "CASE WHEN given.quota IS NULL THEN '' ELSE ' totalGB=' || given.decided END");
  for (const auto& [table, quota, rest] :
       {std::tuple("client_traffics", "total", std::string()), {"clients", "total_gb", dated}})
    TRY(db::Send(write,
                 fmt::format("UPDATE {0} SET expiry_time = COALESCE(given.expiry, expiry_time), "
                             "{1} = COALESCE(given.quota, {1}){2} FROM {3} WHERE {0}.email = given.email",
                             table, quota, rest, given),
                 list));
  return {};
}

// The expressions of an UPDATE read the row as it was, so `dates` starts from the old updated_at.
// For example, updated_at 5, empty dates and " group=9" decided at 9 give "5 group=9" and
// updated_at 9. A date of 0 leaves `dates` as it is, and an older date never moves updated_at
// back.
std::string DatingValues(const db::Handle& handle, const std::string& date, const std::string& dates) {
  return fmt::format(
      "updated_at = {}, dates = CASE WHEN {} = 0 THEN dates ELSE "
      "CASE WHEN dates = '' THEN COALESCE(updated_at, 0) || '' ELSE dates END || {} END",
      db::GreatestExpr(handle, "COALESCE(updated_at, 0)", date), date, dates);
}

// The reason in ended_by is cleared in both directions, so the client no longer counts as ended by
// his limits. Enabling also clears switched_off; disabling keeps it as it was, and setting it is
// left to NoteSwitchedOff.
Result<void> SetClientsEnabled(Write& write, const std::vector<std::string>& emails, bool enable) {
  const std::string those = db::In(write, "email");
  TRY(db::Send(
      write,
      "UPDATE client_traffics SET enable = ?, ended_by = '', switched_off = switched_off AND NOT ? WHERE " +
          those,
      enable, enable, db::List(emails)));
  return db::Send(write, "UPDATE clients SET enable = ? WHERE " + those, enable, db::List(emails));
}

// Matches only rows that are already off, so it has to run after the client was disabled.
Result<void> NoteSwitchedOff(Write& write, const std::vector<std::string>& emails) {
  return db::Send(write,
                  "UPDATE client_traffics SET ended_by = '', switched_off = TRUE WHERE NOT enable AND " +
                      db::In(write, "email"),
                  db::List(emails));
}

Result<void> SetClientsAdTag(Write& write, const std::vector<std::string>& emails, const std::string& adTag) {
  return db::Send(write, "UPDATE clients SET ad_tag = ? WHERE " + db::In(write, "email"), adTag,
                  db::List(emails));
}

// One positive rule column is enough. A reset_max of 0 or less means no bound; with 3, a count of
// 2 leaves one renewal and a count of 3 none. A missing count is taken as 0.
std::string HasRenewalsLeft(std::string_view rule, std::string_view count) {
  std::string isSet;
  for (const char* column : RenewalRule::Columns)
    isSet += fmt::format("{}{}{} > 0", isSet.empty() ? "" : " OR ", rule, column);
  return fmt::format("(({0}) AND ({1}reset_max <= 0 OR COALESCE({2}reset_count, 0) < {1}reset_max))", isSet,
                     rule, count);
}

// The emails are bound first because their condition stands before DepletedCond in the statement.
Result<std::vector<std::string>> DepletedEmails(db::Handle& handle, const std::vector<std::string>& emails,
                                                UnixMs now) {
  const UnixMs freshSince = now - GlobalTrafficLifetime;
  return handle.Query<std::string>(
      fmt::format("SELECT email FROM client_traffics WHERE {} AND {}", db::In(handle, "email"), DepletedCond),
      db::List(emails), now, freshSince, freshSince);
}

// Reports of masters are left out on purpose of this condition, and it doesn't ask whether the
// client is enabled.
Result<std::vector<std::string>> EmailsOverForGood(db::Handle& handle, UnixMs now) {
  return handle.Query<std::string>(
      "SELECT email FROM client_traffics WHERE email <> '' AND NOT " + HasRenewalsLeft() +
          " AND ((total > 0 AND up >= total - down) OR (expiry_time > 0 AND expiry_time <= ?)) ORDER BY id",
      now);
}

}  // namespace store
