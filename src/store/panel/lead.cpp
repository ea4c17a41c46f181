#include "store/panel/lead.h"

#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/panel/rows.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

constexpr const char* stateKey = "lead";
constexpr const char* secretsKey = "leadSecrets";
constexpr const char* termKey = "leadTerm";

constexpr std::size_t mostSecrets = 3;

constexpr Lead leads[] = {Lead::Leads, Lead::Older,     Lead::Rests,   Lead::Doubts,
                          Lead::Waits, Lead::Contested, Lead::Replaced};

Result<void> put(db::Handle& handle, const char* key, const std::string& value) {
  TRY(handle.Execute("DELETE FROM settings WHERE key = ?", key));
  return db::Insert(handle, Setting{.Key = key, .Value = value});
}

}  // namespace

const char* NameOf(Lead lead) {
  switch (lead) {
    case Lead::Leads: return "";
    case Lead::Older: return "older";
    case Lead::Rests: return "rests";
    case Lead::Doubts: return "doubts";
    case Lead::Waits: return "waits";
    case Lead::Contested: return "contested";
    case Lead::Replaced: return "replaced";
  }
  std::unreachable();
}

Result<Standing> GetStanding(db::Handle& handle) {
  const auto stored = TRY(ReadSettingRows(handle, {stateKey, secretsKey, termKey}));
  const auto valueOf = [&](const char* key) {
    const auto found = stored.find(key);
    return found == stored.end() ? "" : found->second;
  };
  const auto lead = std::ranges::find(leads, valueOf(stateKey), NameOf);
  return Standing{
      .Lead = lead == std::end(leads) ? Lead::Leads : *lead,
      .Secrets = stored.contains(secretsKey) ? Split(valueOf(secretsKey), ' ') : std::vector<std::string>(),
      .Term = ParseInteger(valueOf(termKey)).value_or(0)};
}

Lead GetLead(db::Handle& handle) { return GetStanding(handle).value_or(Standing()).Lead; }

Result<void> SetLead(db::Handle& handle, Lead lead) { return put(handle, stateKey, NameOf(lead)); }

Result<void> SetTerm(db::Handle& handle, std::int64_t term) {
  return put(handle, termKey, std::to_string(term));
}

Result<void> EnsureSecret(db::Handle& handle) {
  return TRY(GetStanding(handle)).Secrets.empty() ? AddSecret(handle) : Result<void>();
}

Result<void> AddSecret(db::Handle& handle) {
  std::vector<std::string> secrets = TRY(GetStanding(handle)).Secrets;
  secrets.insert(secrets.begin(), RandomText(32));
  secrets.resize(std::min(secrets.size(), mostSecrets));
  return put(handle, secretsKey, Join(secrets, " "));
}

}  // namespace store
