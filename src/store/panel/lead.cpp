/*
 * Keeps the panel's standing in four rows of the settings table: state, term, home and secrets.
 * GetStanding reads them together and replaces what is missing or unreadable by defaults; the
 * setters rewrite whole rows through put. EnsureSecret and AddSecret read the list of secrets and
 * store it again, so nothing else may write it in between.
 */
#include "store/panel/lead.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/panel/rows.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

constexpr const char* stateKey = "lead";
constexpr const char* termKey = "leadTerm";
constexpr const char* homeKey = "leadHome";
constexpr const char* secretsKey = "leadSecrets";

constexpr std::size_t mostSecrets = 30;

constexpr Lead leads[] = {Lead::Leads, Lead::Older, Lead::Waits, Lead::Rests, Lead::Replaced};

Result<void> put(db::Handle& handle, const char* key, const std::string& value) {
  TRY(handle.Execute("DELETE FROM settings WHERE key = ?", key));
  return db::Insert(handle, Setting{.Key = key, .Value = value});
}

}  // namespace

const char* NameOf(Lead lead) {
  switch (lead) {
    case Lead::Leads: return "";
    case Lead::Older: return "older";
    case Lead::Waits: return "waits";
    case Lead::Rests: return "rests";
    case Lead::Replaced: return "replaced";
  }
  std::unreachable();
}

Result<Standing> GetStanding(db::Handle& handle) {
  auto stored = TRY(ReadSettingRows(handle, {stateKey, termKey, homeKey, secretsKey}));
  // An absent row reads as "", which is the word for Leads, so a panel without a stored state
  // leads. An unknown word gives Rests.
  const auto lead = std::ranges::find(leads, stored[stateKey], NameOf);
  return Standing{
      .Lead = lead == std::end(leads) ? Lead::Rests : *lead,
      .Term = ParseInteger(stored[termKey]).value_or(0),
      .Home = stored[homeKey],
      .Secrets = stored[secretsKey].empty() ? std::vector<std::string>() : Split(stored[secretsKey], ' ')};
}

Lead GetLead(db::Handle& handle) { return GetStanding(handle).value_or(Standing()).Lead; }

Result<void> SetStanding(db::Handle& handle, const Standing& standing) {
  TRY(SetLead(handle, standing.Lead));
  TRY(put(handle, termKey, std::to_string(standing.Term)));
  TRY(put(handle, homeKey, standing.Home));
  // A space separates the secrets, so none may contain one.
  return put(handle, secretsKey, Join(standing.Secrets, " "));
}

Result<void> SetLead(db::Handle& handle, Lead lead) { return put(handle, stateKey, NameOf(lead)); }

Result<void> EnsureSecret(db::Handle& handle) {
  if (!TRY(GetStanding(handle)).Secrets.empty()) return {};
  const auto users = TRY(handle.Query<std::string>("SELECT password FROM users ORDER BY id LIMIT 1"));
  // The stored password of the first user is the same in each copy of the database, so copies
  // derive the same secret on their own. Without users, it is random.
  return put(handle, secretsKey, users.empty() ? RandomText(32) : HexEncode(HmacSha256(users[0], "lead")));
}

// Of many secrets, the earliest stay: panels that have parted long ago share those.
Result<void> AddSecret(db::Handle& handle) {
  std::vector<std::string> secrets = TRY(GetStanding(handle)).Secrets;
  // With 30 stored, the latest is dropped to make room: s30, s29 to s1 becomes s31, s29 to s1.
  if (secrets.size() == mostSecrets) secrets.erase(secrets.begin());
  secrets.insert(secrets.begin(), RandomText(32));
  return put(handle, secretsKey, Join(secrets, " "));
}

}  // namespace store
