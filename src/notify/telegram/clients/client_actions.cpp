#include "base/logging/logger.h"
#include "base/text/text.h"
#include "model/clients/rules.h"
#include "notify/telegram/chat/keypad.h"
#include "notify/telegram/clients/client_screens.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"
#include "store/traffic/lifecycle.h"

namespace notify::telegram {
namespace {

using Show = void (*)(const Tools&, const Recipient& chat, const NamedClient& client);

void showCard(const Tools& tools, const Recipient& chat, const NamedClient& client) {
  ShowClient(tools, chat, client.Email);
}

// ---- buttons that open a screen

struct Opening {
  std::string_view Code;
  std::string_view Answer;
  Show Screen;
};
constexpr Opening openings[] = {
    {"client_refresh", "tgbot.answers.clientRefreshSuccess", showCard},
    {"client_get_usage", "tgbot.messages.email", showCard},
    {"client_cancel", "tgbot.answers.canceled", showCard},
    {"client_invite_link", "tgbot.buttons.inviteLink", ShowInvite},
    {"ip_log", "tgbot.answers.getIpLog", ShowAddresses},
    {"ips_refresh", "tgbot.answers.IpRefreshSuccess", ShowAddresses},
    {"ips_cancel", "tgbot.answers.canceled", ShowAddresses},
    {"tg_user", "tgbot.answers.getUserInfo", ShowTelegramUser},
    {"tgid_refresh", "tgbot.answers.TGIdRefreshSuccess", ShowTelegramUser},
    {"tgid_cancel", "tgbot.answers.canceled", ShowTelegramUser},
};

// ---- buttons that ask for a confirmation

struct Choice {
  std::string_view CancelText;
  std::string_view CancelCode;
  std::string_view ConfirmText;
  std::string_view ConfirmCode;
};
struct Question {
  std::string_view Code;
  Choice Answers;
};
constexpr Question questions[] = {
    {"clear_ips", {"tgbot.buttons.cancel", "ips_cancel", "tgbot.buttons.confirmClearIps", "clear_ips_c"}},
    {"reset_traffic",
     {"tgbot.buttons.cancelReset", "client_cancel", "tgbot.buttons.confirmResetTraffic", "reset_traffic_c"}},
    {"tgid_remove",
     {"tgbot.buttons.cancel", "tgid_cancel", "tgbot.buttons.confirmRemoveTGUser", "tgid_remove_c"}},
};
constexpr Choice toEnable{"tgbot.buttons.cancel", "client_cancel", "tgbot.buttons.confirmEnable",
                          "client_enable"};
constexpr Choice toDisable{"tgbot.buttons.cancel", "client_cancel", "tgbot.buttons.confirmDisable",
                           "client_disable"};

void offer(const Tools& tools, const Press& press, const Choice& choice) {
  const std::string word = ClientWord(press.Client.Id);
  const std::string state = tools.Cards.Of(press.Client.AsSubject());
  tools.Messenger.Answer(press.Query);
  ShowQuestion(tools, press.By, press.Client.Email,
               {{tools.Texts.MakeButton(choice.CancelText, fmt::format("{} {}", choice.CancelCode, word))},
                {tools.Texts.MakeButton(choice.ConfirmText,
                                        fmt::format("{} {} #{}", choice.ConfirmCode, word, state))}});
}

void ask(const Tools& tools, const Press& press, const Question& question) {
  offer(tools, press, question.Answers);
}

// The confirmation names the new state, so that two admins who do the same don't undo each other's work. Whom
// only his limits have ended goes on by himself, unless he is switched off.
void askToSwitch(const Tools& tools, const Press& press) {
  const std::string& email = press.Client.Email;
  const auto client = store::GetRecordByEmail(tools.Database, email);
  const bool isOff =
      !client || (!client->Enable && !store::HasEndedClients(tools.Database, {email}).value_or(false));
  offer(tools, press, isOff ? toEnable : toDisable);
}

// ---- changes

// Returns the id of the text that tells of its success.
using Change = Result<std::string_view> (*)(const ClientTools&, const NamedClient& client);

Result<std::string_view> clearAddresses(const ClientTools& tools, const NamedClient& client) {
  TRY(store::ClearClientIps(tools.Database, client.Email, tools.Now()));
  return "tgbot.answers.clearIpSuccess";
}

Result<std::string_view> resetTraffic(const ClientTools& tools, const NamedClient& client) {
  TRY(tools.Resets.ResetTrafficByEmail(client.Email));
  return "tgbot.answers.resetTrafficSuccess";
}

Result<std::string_view> enable(const ClientTools& tools, const NamedClient& client) {
  TRY(tools.Directory.SetClientEnableByEmail(client.Email, true));
  return "tgbot.answers.enableSuccess";
}

Result<std::string_view> disable(const ClientTools& tools, const NamedClient& client) {
  TRY(tools.Directory.SetClientEnableByEmail(client.Email, false));
  return "tgbot.answers.disableSuccess";
}

Result<std::string_view> removeUser(const ClientTools& tools, const NamedClient& client) {
  TRY(tools.Directory.SetClientTelegramUserID(client.Id, 0));
  return "tgbot.answers.removedTGUserSuccess";
}

struct ConfirmedChange {
  std::string_view Code;
  Change Make;
  Show Screen;
};
constexpr ConfirmedChange changes[] = {
    {"clear_ips_c", clearAddresses, ShowAddresses},
    {"reset_traffic_c", resetTraffic, showCard},
    {"client_enable", enable, showCard},
    {"client_disable", disable, showCard},
    {"tgid_remove_c", removeUser, ShowTelegramUser},
};

Result<std::string> make(const ClientTools& tools, const Press& press, const ConfirmedChange& change) {
  return tools.Texts.Plain(TRY(change.Make(tools, press.Client)), {{"Email", press.Client.Email}});
}

// ---- limits, which are picked from a list or entered on a keypad

using SetLimit = Result<void> (*)(const ClientTools&, const std::string& email, std::int64_t value);

Result<void> setAddresses(const ClientTools& tools, const std::string& email, std::int64_t count) {
  return tools.Directory.SetClientIpLimitByEmail(email, count);
}

Result<void> setQuota(const ClientTools& tools, const std::string& email, std::int64_t gigabytes) {
  return tools.Directory.SetClientQuotaByEmail(email, gigabytes);
}

Result<void> addDays(const ClientTools& tools, const std::string& email, std::int64_t days) {
  return tools.Directory.ChangeClientExpiryByEmail(email, [&](UnixMs current) {
    return ExtendExpiry(current, days, tools.Now(), Calendar(tools.Texts.Zone()));
  });
}

// The list is opened with Code, the keypad with EnterCode, and both send a value with SetCode.
struct LimitKind {
  std::string_view Code;
  std::string_view EnterCode;
  std::string_view SetCode;
  telegram::Limit Limit;
  std::string_view CancelText;
  std::string_view ConfirmText;
  SetLimit Set;
  std::string_view Success;
};
constexpr LimitKind limits[] = {
    {"ip_limit", "ip_limit_in", "ip_limit_c", Limit::Addresses, "tgbot.buttons.cancelIpLimit",
     "tgbot.buttons.confirmNumber", setAddresses, "tgbot.answers.resetIpSuccess"},
    {"reset_exp", "reset_exp_in", "reset_exp_c", Limit::MoreDays, "tgbot.buttons.cancelReset",
     "tgbot.buttons.confirmNumber", addDays, "tgbot.answers.expireResetSuccess"},
    {"limit_traffic", "limit_traffic_in", "limit_traffic_c", Limit::Gigabytes, "tgbot.buttons.cancel",
     "tgbot.buttons.confirmNumberAdd", setQuota, "tgbot.answers.setTrafficLimitSuccess"},
};

Keypad keypadOf(const Tools& tools, const LimitKind& limit, const NamedClient& client) {
  return {.Code = std::string(limit.Code),
          .Subject = ClientWord(client.Id),
          .State = tools.Cards.Of(client.AsSubject()),
          .CancelData = "client_cancel " + ClientWord(client.Id),
          .ConfirmText = limit.ConfirmText};
}

void pickLimit(const Tools& tools, const Press& press, const LimitKind& limit) {
  tools.Messenger.Answer(press.Query);
  ShowQuestion(tools, press.By, press.Client.Email,
               LimitPicker(tools.Texts, keypadOf(tools, limit, press.Client), limit.Limit, limit.CancelText));
}

void enterLimit(const Tools& tools, const Press& press, const LimitKind& limit) {
  const KeypadStep step = PressKey(press.Arguments);
  tools.Messenger.Answer(press.Query, step.Answer.empty() ? "" : tools.Texts.Plain(step.Answer));
  if (step.Value)
    ShowQuestion(tools, press.By, press.Client.Email,
                 NumericKeypad(tools.Texts, keypadOf(tools, limit, press.Client), *step.Value));
}

Result<std::string> setLimit(const ClientTools& tools, const Press& press, const LimitKind& limit) {
  const std::string& email = press.Client.Email;
  const std::string& count = press.Arguments.front();
  const auto value = ParseInteger(count);
  if (!value) return Fail("{} is no number", Quoted(count));
  TRY(limit.Set(tools, email, *value));
  return tools.Texts.Plain(limit.Success, {{"Email", email}, {"Count", count}});
}

// ---- all of them

template <class Row, class Run>
Action makeAction(const ClientTools& tools, std::string_view code, const Row& row, Run* run) {
  return {.Code = code, .NamesClient = true, .Run = [&tools, &row, run](const Press& press) {
            run(tools, press, row);
          }};
}

template <class Row>
Action makeChange(const ClientTools& tools, std::string_view code, const Row& row,
                  Result<std::string> (*change)(const ClientTools&, const Press&, const Row&), Show screen) {
  return {.Code = code,
          .NamesClient = true,
          .Change = [&tools, &row, change](const Press& press) { return change(tools, press, row); },
          .Show = [&tools, screen](const Press& press) { screen(tools, press.By, press.Client); }};
}

Action withArguments(Action action) {
  action.HasArguments = true;
  return action;
}

void open(const Tools& tools, const Press& press, const Opening& opening) {
  tools.Messenger.Answer(press.Query, tools.Texts.Plain(opening.Answer, {{"Email", press.Client.Email}}));
  opening.Screen(tools, press.By, press.Client);
}

}  // namespace

UnixMs ExtendExpiry(UnixMs current, std::int64_t days, UnixMs now, const Calendar& calendar) {
  constexpr std::int64_t day = 86'400'000;
  constexpr std::int64_t most = std::int64_t{1} << 60;
  if (days <= 0) return 0;
  const std::int64_t added = std::min(days, most / day) * day;
  if (current <= 0) return std::max(current, -most) - added;
  if (current < now / 1000 * 1000) return -added;
  return added > LatestExpiry - current ? LatestExpiry : calendar.DaysAfter(current, days);
}

std::vector<Action> ClientActions(const ClientTools& tools) {
  std::vector<Action> actions;
  for (const Opening& row : openings) actions.push_back(makeAction(tools, row.Code, row, open));
  for (const Question& row : questions) actions.push_back(makeAction(tools, row.Code, row, ask));
  for (const ConfirmedChange& row : changes)
    actions.push_back(makeChange(tools, row.Code, row, make, row.Screen));
  actions.push_back({.Code = "toggle_enable", .NamesClient = true, .Run = [&tools](const Press& press) {
                       askToSwitch(tools, press);
                     }});
  actions.push_back({.Code = "tgid_pick", .NamesClient = true, .Run = [&tools](const Press& press) {
                       tools.Messenger.Answer(press.Query);
                       ShowTelegramUser(tools, press.By, press.Client);
                       AskForTelegramUser(tools, press.By, press.Client);
                     }});
  for (const LimitKind& row : limits) {
    actions.push_back(makeAction(tools, row.Code, row, pickLimit));
    actions.push_back(withArguments(makeAction(tools, row.EnterCode, row, enterLimit)));
    actions.push_back(withArguments(makeChange(tools, row.SetCode, row, setLimit, showCard)));
  }
  return actions;
}

}  // namespace notify::telegram
