#include "store/panel/lead.h"

#include "base/text/text.h"
#include "db/record.h"
#include "model/panel/rows.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

constexpr const char* stateKey = "lead";
constexpr const char* lineKey = "leadLine";
constexpr const char* secretKey = "leadSecret";
constexpr const char* termKey = "leadTerm";

constexpr Lead leads[] = {Lead::Leads, Lead::Older,     Lead::Rests,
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
    case Lead::Waits: return "waits";
    case Lead::Contested: return "contested";
    case Lead::Replaced: return "replaced";
  }
  std::unreachable();
}

Lead GetLead(db::Handle& handle) {
  const auto stored = ReadSettingRows(handle, {stateKey});
  if (!stored || stored->empty()) return Lead::Leads;
  const auto found = std::ranges::find(leads, stored->begin()->second, NameOf);
  return found == std::end(leads) ? Lead::Leads : *found;
}

// An original has not noted its line: it is named after its GUID, and the id of its data is the secret.
Result<Line> GetLine(db::Handle& handle) {
  const auto stored = TRY(ReadSettingRows(handle, {lineKey, secretKey, termKey, "panelGuid", "dataId"}));
  const auto valueOf = [&](const char* key) {
    const auto found = stored.find(key);
    return found == stored.end() ? "" : found->second;
  };
  const bool isNoted = stored.contains(lineKey);
  return Line{.Id = valueOf(isNoted ? lineKey : "panelGuid"),
              .Secret = valueOf(isNoted ? secretKey : "dataId"),
              .Term = ParseInteger(valueOf(termKey)).value_or(0)};
}

Result<void> SetLead(db::Handle& handle, Lead lead) { return put(handle, stateKey, NameOf(lead)); }

Result<void> SetTerm(db::Handle& handle, std::int64_t term) {
  return put(handle, termKey, std::to_string(term));
}

Result<void> KeepLine(db::Handle& copy) {
  const Line line = TRY(GetLine(copy));
  if (line.Id.empty()) return {};
  TRY(put(copy, lineKey, line.Id));
  return put(copy, secretKey, line.Secret);
}

}  // namespace store
