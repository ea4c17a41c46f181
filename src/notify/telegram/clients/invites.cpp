#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/chat/limits.h"
#include "notify/telegram/clients/own_clients.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"

namespace notify::telegram {
namespace {

// A link to the user's profile.
Html mention(const User& user) {
  const std::string name = Trim(user.FirstName + " " + user.LastName);
  const Html link = Html::FromMarkup(fmt::format("<a href=\"tg://user?id={}\">{}</a>", user.Id,
                                                 EscapeHtml(name.empty() ? std::to_string(user.Id) : name)));
  return user.UserName.empty() ? link : link + Html(" @" + user.UserName);
}

void warnAdmins(const InviteTools& tools, const User& user) {
  const std::string place = "\x1f";  // texts take plain values only
  std::string warning =
      tools
          .Texts("tgbot.messages.inviteRateLimitedAdmin", {{"User", place},
                                                           {"ID", std::to_string(user.Id)},
                                                           {"Limit", std::to_string(InviteAttempts::Most)}})
          .Markup();
  if (const auto at = warning.find(place); at != warning.npos)
    warning.replace(at, place.size(), mention(user).Markup());
  for (const std::int64_t chat : tools.Admins.Ids)
    tools.Alerts.PostMinor(chat, [&messenger = tools.Messenger, chat, text = Html::FromMarkup(warning)] {
      messenger.Send({chat, Patience::Admin}, text);
    });
}

bool mayTry(const InviteTools& tools, const User& user) {
  const int attempts = tools.Attempts.Add(user.Id, tools.Now());
  if (attempts == InviteAttempts::Most + 1) warnAdmins(tools, user);
  return attempts <= InviteAttempts::Most;
}

Result<void> give(const InviteTools& tools, const std::string& email, std::int64_t user) {
  const auto traffic = TRY(store::GetClientTrafficByEmail(tools.Database, email, tools.Now()));
  if (!traffic) return Fail("no traffic record for client: {}", email);
  return tools.Directory.SetClientTelegramUserID(traffic->Id, user);
}

// Binds all clients or none.
Result<void> bindAll(const InviteTools& tools, const std::vector<std::string>& emails, std::int64_t user) {
  for (auto email = emails.begin(); email != emails.end(); ++email) {
    const auto bound = give(tools, *email, user);
    if (bound) continue;
    for (auto done = emails.begin(); done != email; ++done)
      logger::WarnIfFailed(give(tools, *done, 0), "tgbot: undoing partial invite bind failed");
    return bound;
  }
  return {};
}

Html claim(const InviteTools& tools, const std::string& invite, std::int64_t user) {
  const LockGuard turn(tools.Attempts.Claiming);
  const Html refusal = tools.Texts("tgbot.messages.inviteInvalid");
  const std::string subId = Trim(Base64Decode(Trim(invite), Base64::UrlUnpadded).value_or(""));
  if (subId.empty()) return refusal;
  const auto clients = store::GetRecordsBySubID(tools.Database, subId);
  if (!clients || clients->empty()) return refusal;

  std::vector<std::string> all, unbound;
  for (const ClientRecord& client : *clients) {
    if (client.TgID != 0 && client.TgID != user) return refusal;
    all.push_back(client.Email);
    if (client.TgID == 0) unbound.push_back(client.Email);
  }
  if (logger::WarnIfFailed(bindAll(tools, unbound, user), "tgbot: invite bind failed"))
    return tools.Texts("tgbot.answers.errorOperation");
  return tools.Texts("tgbot.messages.inviteBound", {{"Email", Join(all, ", ")}});
}

}  // namespace

std::string EncodeInvite(const std::string& subId) {
  std::string parameter = Base64Encode(subId, Base64::UrlUnpadded);
  return parameter.size() <= LongestStartParameter ? parameter : "";
}

bool AcceptInvite(const InviteTools& tools, const CommandCall& call) {
  const Message& message = call.Source;
  if (!call.By.IsAdmin() && !mayTry(tools, message.From)) {
    Tell(tools, call.By, "tgbot.messages.inviteRateLimited");
    return false;
  }
  tools.Messenger.Send(call.By, claim(tools, call.Arguments.at(0), message.From.Id));
  return true;
}

}  // namespace notify::telegram
