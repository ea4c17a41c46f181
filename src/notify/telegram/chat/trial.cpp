#include "notify/telegram/chat/trial.h"

namespace notify::telegram {

Result<void> TryAdminChats(const Context& context, const BotApi& api, const AdminChats& admins,
                           const Html& text) {
  if (admins.Ids.empty()) return Fail("no admin chat ID is set");
  Result<void> outcome;
  for (const std::int64_t chat : admins.Ids)
    if (const auto sent = api.SendMessage(context, chat, text); !sent && outcome)
      outcome = Wrap(sent.error(), "chat {}", chat);
  return outcome;
}

}  // namespace notify::telegram
