#include "store/inbounds/earlier.h"

#include "db/record.h"
#include "model/inbounds/settings.h"

namespace store {
namespace {

constexpr std::size_t mostForms = 10;

using Forms = std::vector<EarlierInbound>;  // of one inbound, in the order of time

Result<Forms> formsOf(db::Handle& handle, std::int64_t inboundId) {
  return db::Find<EarlierInbound>(handle, "WHERE inbound_id = ? ORDER BY told_until, id", inboundId);
}

void add(Forms& forms, std::int64_t inboundId, std::string form, UnixMs now) {
  const UnixMs since = forms.empty() ? 0 : forms.back().Until;
  forms.push_back(
      {.InboundId = inboundId, .Since = since, .Until = now, .Form = std::move(form), .IsVoid = true});
  if (forms.size() <= mostForms) return;
  forms[1].Since = forms[0].Since;
  forms.erase(forms.begin());
}

Result<void> save(Write& write, std::int64_t inboundId, const Forms& forms) {
  TRY(write.Execute("DELETE FROM earlier_inbounds WHERE inbound_id = ?", inboundId));
  TRY(db::InsertAll(write, forms));
  return {};
}

std::string formOf(const Inbound& inbound) {
  const Inbound form{.Listen = inbound.Listen,
                     .Port = inbound.Port,
                     .Protocol = inbound.Protocol,
                     .Settings = {WrittenJson(SettingsWithoutClients(inbound.Settings.Text))},
                     .StreamSettings = inbound.StreamSettings};
  return ToJson(form).Text;
}

}  // namespace

Result<void> NoteChange(Write& write, const Inbound& before, const Inbound& now, const CutsOff& cutsOff) {
  const Forms stored = TRY(formsOf(write, now.Id));
  Forms forms = stored;
  if (cutsOff(before, now)) add(forms, now.Id, formOf(before), write.Now);
  for (EarlierInbound& one : forms) {
    const auto told = FromJson<Inbound>(one.Form);
    one.IsVoid = !told || cutsOff(*told, now);
  }
  return forms == stored ? Result<void>() : save(write, now.Id, forms);
}

Result<void> VoidLinks(Write& write, std::int64_t inboundId) {
  Forms forms = TRY(formsOf(write, inboundId));
  add(forms, inboundId, "", write.Now);
  return save(write, inboundId, forms);
}

Result<std::unordered_map<std::int64_t, std::vector<ToldPeriod>>> VoidPeriods(db::Handle& handle) {
  std::unordered_map<std::int64_t, std::vector<ToldPeriod>> periods;
  // Links to an inbound that only this machine reaches name the one whose fallback leads there.
  for (const auto& [id, since, until] : TRY((handle.Query<std::int64_t, UnixMs, UnixMs>(
           "SELECT inbound_id, told_since, told_until FROM earlier_inbounds WHERE is_void UNION ALL "
           "SELECT child_id, told_since, told_until FROM earlier_inbounds JOIN inbound_fallbacks "
           "ON master_id = inbound_id JOIN inbounds ON inbounds.id = child_id WHERE is_void AND "
           "(listen LIKE '127.%' OR listen LIKE '@%' OR listen LIKE '/%')"))))
    periods[id].push_back({since, until});
  return periods;
}

}  // namespace store
