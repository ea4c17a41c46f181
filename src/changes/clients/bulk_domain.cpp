#include "base/text/text.h"
#include "changes/clients/bulk.h"
#include "model/clients/dates.h"
#include "model/protocols/mtproto.h"
#include "store/directory/attachments.h"
#include "store/inbounds/rows.h"

namespace changes {

Result<BulkAdjustResult> BulkClients::GiveDomain(std::int64_t inboundId) {
  return ChangingClients(hooks_, [&]() -> Result<BulkAdjustResult> {
    const Emails emails = TRY(store::EmailsByInbound(database_, inboundId));
    const auto turn = locks_.LockClients(emails);
    const Inbound inbound = TRY(store::GetInbound(database_, inboundId));
    const std::string domain = Trim(FindText(TRY(ParseJson(inbound.Settings.Text)), "fakeTlsDomain"));
    if (inbound.Protocol != "mtproto" || domain.empty()) return Fail("the inbound has no fake-TLS domain\n");

    Selection selection(emails);
    const auto edit = [&](ClientsEdit& edit, const Selection::People& people) -> Result<Selection::People> {
      return ChangeEntries(edit, people, [&](const std::string&, json::object& client) {
        const std::string_view secret = FindText(client, "secret");
        std::string next = WithFakeTlsDomain(secret, domain);
        if (secret.empty() || next == secret) return false;
        client["secret"] = std::move(next);
        DateDecision(client, {"secret"}, edit.Now);
        return true;
      });
    };
    TRY(selection.Change(turn, inbounds_, {.Edit = edit, .Finish = [](auto&) { return Result<void>(); }}));
    return BulkAdjustResult{.Adjusted = std::ssize(selection.Remaining()), .Skipped = selection.Skipped()};
  });
}

}  // namespace changes
