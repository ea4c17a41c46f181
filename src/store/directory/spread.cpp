/*
 * Copies shared client values from the directory rows into the clients' entries on their other
 * inbounds. The rows and attachments are read first, then each other inbound's settings are
 * parsed, changed and stored through the same write. Only inbounds whose entries really changed
 * are stored and returned.
 */
#include "store/directory/spread.h"

#include "base/logging/logger.h"
#include "model/clients/dates.h"
#include "model/clients/shared.h"
#include "model/inbounds/document.h"
#include "model/protocols/shadowsocks.h"
#include "store/directory/stored_clients.h"
#include "store/directory/together.h"
#include "store/inbounds/rows.h"

namespace store {
namespace {

bool follow(SettingsDocument& settings, const StoredClients& clients) {
  const bool hasOwnKeys = Shadowsocks2022KeyBytes(FindText(settings.Root(), "method"));
  return settings.ChangeClients([&](json::object& entry) {
    const ClientRecord* row = clients.Find(std::string(EmailOf(entry)));
    // An entry without a row among the given emails is left alone, as is one that can't be parsed.
    const auto client = row ? FromJson<Client>(entry) : Fail("not concerned");
    if (!client) return false;
    const Client next = WithSharedValues(*client, *row, hasOwnKeys);
    const auto changed = ChangedValues(*client, next);
    if (changed.empty()) return false;
    TakeValues(next, changed, entry);
    // The changed values take their dates from the row, not the time of this write.
    TakeDates(entry, changed, DatesOf(*row));
    return true;
  });
}

}  // namespace

Result<std::vector<Inbound>> SpreadSharedValues(Write& write, std::int64_t inboundId,
                                                const std::vector<std::string>& emails) {
  const auto clients = TRY(StoredClients::Read(write, emails));
  std::vector<std::int64_t> others;
  // With inboundId 3 and clients on {3, 5} and {5, 8}, this collects 5 and 8 once each.
  for (const auto& [clientId, ids] : clients.Inbounds)
    for (const std::int64_t id : ids)
      if (id != inboundId && !std::ranges::count(others, id)) others.push_back(id);
  std::vector<Inbound> changed;
  if (others.empty()) return changed;
  for (Inbound& inbound : TRY(GetInbounds(write, others))) {
    auto settings = SettingsDocument::Parse(inbound.Settings.Text);
    // Unreadable settings cost only this inbound its update, whereas a failed store below ends the
    // whole call.
    if (logger::WarnIfFailed(settings, "the clients of inbound {} can't be changed", inbound.Tag)) continue;
    if (!follow(*settings, clients)) continue;
    inbound.Settings.Text = settings->Text();
    TRY(SetInboundSettings(write, inbound.Id, inbound.Settings.Text));
    changed.push_back(std::move(inbound));
  }
  return changed;
}

}  // namespace store
