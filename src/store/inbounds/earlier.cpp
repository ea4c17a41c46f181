#include "store/inbounds/earlier.h"

#include "db/record.h"

namespace store {
namespace {

constexpr std::size_t mostForms = 10;

using Forms = std::vector<EarlierInbound>;  // of one inbound, in the order of time

Result<Forms> formsOf(db::Handle& handle, std::int64_t inboundId) {
  return db::Find<EarlierInbound>(handle, "WHERE inbound_id = ? ORDER BY told_until, id", inboundId);
}

void add(Forms& forms, std::int64_t inboundId, const ToldParts& told, UnixMs now) {
  const ToldPeriod period{forms.empty() ? 0 : forms.back().Until, now};
  forms.push_back({period, 0, inboundId, CompactJson(told)});
  if (forms.size() <= mostForms) return;
  forms[1].Since = forms[0].Since;
  forms.erase(forms.begin());
}

Result<void> save(Write& write, std::int64_t inboundId, const Forms& forms) {
  TRY(write.Execute("DELETE FROM earlier_inbounds WHERE inbound_id = ?", inboundId));
  TRY(db::InsertAll(write, forms));
  return {};
}

}  // namespace

Result<void> NoteChange(Write& write, std::int64_t inboundId, const ToldParts& before, const ToldParts& now) {
  const Forms stored = TRY(formsOf(write, inboundId));
  Forms forms = stored;
  if (!Disagreements(before, now).empty()) add(forms, inboundId, before, write.Now);
  for (EarlierInbound& one : forms) {
    const ToldParts told = ParseJsonObject(one.Told).value_or(ToldParts());
    one.IsVoid = !Disagreements(told, now).empty();
  }
  return forms == stored ? Result<void>() : save(write, inboundId, forms);
}

Result<std::unordered_map<std::int64_t, std::vector<ToldPeriod>>> VoidPeriods(db::Handle& handle) {
  std::unordered_map<std::int64_t, std::vector<ToldPeriod>> periods;
  // Links to an inbound that only this machine reaches name the one whose fallback leads there.
  for (const auto& [id, since, until] : TRY((handle.Query<std::int64_t, UnixMs, UnixMs>(
           "SELECT inbound_id, told_since, told_until FROM earlier_inbounds WHERE is_void UNION ALL "
           "SELECT child_id, told_since, told_until FROM earlier_inbounds JOIN inbound_fallbacks "
           "ON master_id = inbound_id JOIN inbounds ON inbounds.id = child_id WHERE is_void AND "
           "(listen = '::1' OR listen LIKE '127.%' OR listen LIKE '@%' OR listen LIKE '/%')"))))
    periods[id].push_back({since, until});
  return periods;
}

}  // namespace store
