#include "store/inbounds/earlier.h"

#include "db/expressions.h"
#include "db/record.h"

namespace store {
namespace {

constexpr std::size_t mostForms = 10;

using Forms = std::vector<EarlierInbound>;  // of one inbound, in the order of time

Result<Forms> formsOf(db::Handle& handle, std::int64_t inboundId) {
  return db::Find<EarlierInbound>(handle, "WHERE inbound_id = ? ORDER BY told_until, id", inboundId);
}

UnixMs endOf(const Forms& forms) { return forms.empty() ? 0 : forms.back().Until; }

void add(Forms& forms, std::int64_t inboundId, const ToldParts& told, UnixMs now) {
  const std::string text = CompactJson(told);
  if (!forms.empty() && forms.back().Told == text) {  // it was merely off meanwhile
    forms.back().Until = now;
    return;
  }
  const ToldPeriod period{endOf(forms), now};
  forms.push_back({period, 0, inboundId, text});
  if (forms.size() <= mostForms) return;
  forms[1].Since = forms[0].Since;
  forms.erase(forms.begin());
}

Result<void> save(Write& write, std::int64_t inboundId, const Forms& forms) {
  TRY(write.Execute("DELETE FROM earlier_inbounds WHERE inbound_id = ?", inboundId));
  TRY(db::InsertAll(write, forms));
  return {};
}

bool isInSubscriptions(const Inbound& inbound) { return inbound.Enable && !inbound.ExcludeFromSub; }

// The inbound was missing in what apps have fetched since then. Whoever was online while it was off knows
// another one, and that must not count as new when this one is off again.
Result<void> noteReturn(Write& write, const Inbound& before, UnixMs since) {
  const UnixMs online = before.Enable ? write.Now : since + Outliving;
  return db::Send(
      write,
      "UPDATE client_inbounds SET created_at = ? WHERE inbound_id = ? AND client_id IN (SELECT clients.id "
      "FROM clients JOIN client_traffics AS own ON own.email = clients.email WHERE own.last_sub_fetch > ? OR "
      "own.last_online > ?)",
      write.Now, before.Id, since, online);
}

// The inbound lets clients in no more: all of them, or those who meet a condition. They may have been online
// by it alone, so that proves nothing of what they have got since then, or what has changed since.
Result<void> noteLoss(Write& write, std::int64_t inboundId, const std::string& condition,
                      const auto&... values) {
  const std::string changed = db::GreatestExpr(
      write, "client_inbounds.created_at",
      "COALESCE((SELECT MAX(told_until) FROM earlier_inbounds WHERE earlier_inbounds.inbound_id = "
      "client_inbounds.inbound_id AND is_void), 0)");
  // The sum keeps PostgreSQL from expecting only a few attachments, and reading all of them for each.
  return db::Send(
      write,
      "UPDATE client_inbounds SET created_at = ? FROM client_inbounds AS lost JOIN clients ON "
      "clients.id = lost.client_id JOIN client_traffics AS own ON own.email = clients.email WHERE "
      "lost.inbound_id + 0 = ? AND client_inbounds.client_id = lost.client_id AND "
      "client_inbounds.inbound_id <> lost.inbound_id AND " +
          changed + " > " + db::GreatestExpr(write, "lost.created_at", "own.last_sub_fetch") + condition,
      write.Now, inboundId, values...);
}

}  // namespace

Result<void> NoteChange(Write& write, const Inbound& before, const Inbound& now, const ToldOf& toldOf) {
  const ToldParts toldBefore = toldOf(before), toldNow = toldOf(now);
  const Forms stored = TRY(formsOf(write, now.Id));
  Forms forms = stored;
  const bool wasFetched = isInSubscriptions(before), isFetched = isInSubscriptions(now);
  const bool isChanged = !Disagreements(toldBefore, toldNow).empty();
  if (isFetched && !wasFetched) TRY(noteReturn(write, before, endOf(forms)));
  if (isChanged || (wasFetched && !isFetched)) add(forms, now.Id, toldBefore, write.Now);
  if (before.Enable && (isChanged || !now.Enable)) TRY(noteLoss(write, now.Id, ""));
  for (EarlierInbound& one : forms) {
    const ToldParts told = ParseJsonObject(one.Told).value_or(ToldParts());
    one.IsVoid = !Disagreements(told, toldNow).empty();
  }
  return forms == stored ? Result<void>() : save(write, now.Id, forms);
}

Result<void> NoteSwitch(Write& write, Inbound inbound, bool enable, const ToldOf& toldOf) {
  Inbound before = inbound;
  before.Enable = !enable;
  inbound.Enable = enable;
  return NoteChange(write, before, inbound, toldOf);
}

Result<void> NoteLoss(Write& write, std::int64_t inboundId,
                      const std::optional<std::vector<std::int64_t>>& clientIds) {
  const auto serving = TRY(write.Query<int>("SELECT 1 FROM inbounds WHERE id = ? AND enable", inboundId));
  if (serving.empty()) return {};  // they have lost it already
  if (!clientIds) return noteLoss(write, inboundId, "");
  return noteLoss(write, inboundId, " AND " + db::InNumbers(write, "lost.client_id"), db::List(*clientIds));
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
