#include "notify/telegram/clients/client_screens.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/chat/button_list.h"
#include "notify/telegram/clients/client_card.h"
#include "notify/telegram/clients/own_clients.h"
#include "notify/telegram/frame/server_figures.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace notify::telegram {
namespace {

constexpr std::string_view botAddress = "https://t.me/";

// Returns nullopt if there is no such client.
std::optional<ClientTraffic> findTraffic(const Tools& tools, const std::string& email) {
  return store::GetClientTrafficByEmail(tools.Database, email, tools.Now()).value_or(std::nullopt);
}

Html card(const Tools& tools, const ClientTraffic& client, const CardLines& lines) {
  return ClientCard(tools.Texts, LoadCardFacts(tools, {client}), client, lines);
}

Html addressLog(const Tools& tools, const std::string& email) {
  std::vector<std::string> lines;
  for (const auto& [address, seconds] :
       store::GetSeenClientIps(tools.Database, email, tools.Now()).value_or(std::vector<ClientIpEntry>()))
    lines.push_back(seconds > 0 ? fmt::format("{} ({})", address, tools.Texts.Time(seconds * 1000))
                                : address);
  if (lines.empty()) return tools.Texts("tgbot.noIpRecord");
  return tools.Texts("tgbot.messages.ips", {{"IPs", Join(lines, "\n")}});
}

Result<std::string> makeInvite(const Tools& tools, const Recipient& chat, const std::string& email) {
  const ClientRecord client = TRY(store::GetRecordByEmail(tools.Database, email));
  if (client.SubID.empty()) return Fail("the client has no subscription id");
  const std::string invite = EncodeInvite(client.SubID);
  if (invite.empty()) return Fail("its subId is too long for a Telegram invite link");
  return fmt::format("{}{}?start={}", botAddress, TRY(tools.Messenger.BotName(chat)), invite);
}

}  // namespace

void ShowClient(const Tools& tools, const Recipient& chat, const std::string& email) {
  const auto client = findTraffic(tools, email);
  if (!client) return Tell(tools, chat, "tgbot.noResult");
  tools.Screens.Show(chat, {.Kind = ScreenKind::Client,
                            .Text = card(tools, *client, {.Refreshed = true}),
                            .Rows = ClientRows(tools.Texts, client->Id)});
}

ButtonRows ClientRows(const Texts& texts, std::int64_t id) {
  const auto button = [&](const char* label, const char* code) {
    return texts.MakeButton(label, fmt::format("{} {}", code, ClientWord(id)));
  };
  return {{button("tgbot.buttons.refresh", "client_refresh")},
          {button("tgbot.buttons.resetTraffic", "reset_traffic"),
           button("tgbot.buttons.limitTraffic", "limit_traffic")},
          {button("tgbot.buttons.resetExpire", "reset_exp")},
          {button("tgbot.buttons.ipLog", "ip_log"), button("tgbot.buttons.ipLimit", "ip_limit")},
          {button("tgbot.buttons.setTGUser", "tg_user"),
           button("tgbot.buttons.inviteLink", "client_invite_link")},
          {button("tgbot.buttons.toggle", "toggle_enable")}};
}

void ShowQuestion(const Tools& tools, const Recipient& chat, const std::string& email, ButtonRows rows) {
  const auto client = findTraffic(tools, email);
  if (!client) return Tell(tools, chat, "tgbot.noResult");
  tools.Screens.Show(chat, {.Kind = ScreenKind::Client,
                            .Text = ClientHeading(email) + card(tools, *client, {}),
                            .Rows = std::move(rows)});
}

void ShowAddresses(const Tools& tools, const Recipient& chat, const NamedClient& client) {
  const Texts& texts = tools.Texts;
  const std::string word = ClientWord(client.Id);
  tools.Screens.Show(
      chat, {.Kind = ScreenKind::Client,
             .Text = ClientHeading(client.Email) + addressLog(tools, client.Email) + RefreshedOn(tools),
             .Rows = {{texts.MakeButton("tgbot.buttons.refresh", "ips_refresh " + word)},
                      {texts.MakeButton("tgbot.buttons.clearIPs", "clear_ips " + word)},
                      {ClientCardButton(texts, client.Id)}}});
}

void ShowTelegramUser(const Tools& tools, const Recipient& chat, const NamedClient& client) {
  const auto record = store::GetRecordByEmail(tools.Database, client.Email);
  if (!record) return Tell(tools, chat, "tgbot.noResult");
  const Texts& texts = tools.Texts;
  const std::string word = ClientWord(client.Id);
  const std::string user = record->TgID ? std::to_string(record->TgID) : texts.Plain("tgbot.noValue");
  tools.Screens.Show(
      chat, {.Kind = ScreenKind::Client,
             .Text = ClientHeading(client.Email) + texts("tgbot.messages.TGUser", {{"TelegramID", user}}) +
                     RefreshedOn(tools),
             .Rows = {{texts.MakeButton("tgbot.buttons.selectTGUser", "tgid_pick " + word)},
                      {texts.MakeButton("tgbot.buttons.refresh", "tgid_refresh " + word)},
                      {texts.MakeButton("tgbot.buttons.removeTGUser", "tgid_remove " + word)},
                      {ClientCardButton(texts, client.Id)}}});
}

void ShowInvite(const Tools& tools, const Recipient& chat, const NamedClient& client) {
  const auto link = makeInvite(tools, chat, client.Email);
  if (logger::WarnIfFailed(link, "tgbot: invite link unavailable for {}", client.Email))
    return Tell(tools, chat, "tgbot.answers.errorOperation");
  tools.Screens.Show(chat,
                     {.Kind = ScreenKind::Client,
                      .Text = ClientHeading(client.Email, tools.Texts.Plain("tgbot.buttons.inviteLink")) +
                              Code(*link) + Html("\r\n\r\n") + tools.Texts("tgbot.messages.inviteHint"),
                      .Rows = {{ClientCardButton(tools.Texts, client.Id)}}});
}

void AskForTelegramUser(const Tools& tools, const Recipient& chat, const NamedClient& client) {
  const Html question = tools.Texts("tgbot.buttons.selectOneTGUser");
  tools.Messenger.Notice(chat, question);
  tools.Messenger.Send(chat, question,
                       UserPicker{.RequestId = client.Id,
                                  .PickLabel = tools.Texts.Plain("tgbot.buttons.selectTGUser"),
                                  .CloseLabel = tools.Texts.Plain("tgbot.buttons.closeKeyboard")});
}

void TakePickedUsers(const ClientTools& tools, const Message& message, const Actor& by) {
  const auto tell = [&](const char* text) { tools.Messenger.ClosePicker(by, tools.Texts(text)); };
  if (!by.IsAdmin()) return tell("tgbot.noResult");
  for (const std::int64_t user : message.Picked->Ids) {
    const auto bound = tools.Directory.SetClientTelegramUserID(message.Picked->RequestId, user);
    logger::WarnIfFailed(bound, "Cannot set a client's Telegram user");
    tell(bound ? "tgbot.messages.userSaved" : "tgbot.messages.selectUserFailed");
  }
}

ButtonRows ClientButtons(std::string_view code, std::span<const ClientTraffic> clients, std::size_t columns) {
  ButtonList list(columns);
  for (const ClientTraffic& client : clients)
    if (!list.Add({.Label = client.Email, .Data = fmt::format("{} {}", code, ClientWord(client.Id))})) break;
  return list.Rows();
}

Button ClientCardButton(const Texts& texts, std::int64_t id) {
  return texts.MakeButton("tgbot.buttons.clientCard", "client_get_usage " + ClientWord(id));
}

Html ClientHeading(const std::string& email, const std::string& title) {
  const Html heading = Bold(email) + Html("\r\n");
  return title.empty() ? heading : heading + Html(title + "\r\n\r\n");
}

}  // namespace notify::telegram
