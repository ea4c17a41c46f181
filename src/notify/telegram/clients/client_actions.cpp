#include "notify/telegram/clients/client_actions.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/chat/keypad.h"
#include "notify/telegram/clients/client_screens.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"

namespace notify::telegram {
namespace {

using Show = void (*)(const Tools&, const Recipient& chat, const NamedClient& client);

constexpr std::string_view failed = "tgbot.answers.errorOperation";

void answer(const Tools& tools, const Press& press, std::string_view text) {
  tools.Messenger.Answer(press.Query, tools.Texts.Plain(text, {{"Email", press.Client.Email}}));
}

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
  const auto button = [&](std::string_view text, std::string_view code) {
    return tools.Texts.MakeButton(text, fmt::format("{} {}", code, press.Client.Id));
  };
  tools.Messenger.Answer(press.Query);
  ShowQuestion(
      tools, press.By, press.Client.Email,
      {{button(choice.CancelText, choice.CancelCode)}, {button(choice.ConfirmText, choice.ConfirmCode)}});
}

void ask(const Tools& tools, const Press& press, const Question& question) {
  offer(tools, press, question.Answers);
}

// The confirmation names the new state, so that two admins who do the same don't undo each other's work.
void askToSwitch(const Tools& tools, const Press& press) {
  const auto client = store::GetRecordByEmail(tools.Database, press.Client.Email);
  offer(tools, press, client && client->Enable ? toDisable : toEnable);
}

// ---- changes

// Returns the id of the text that tells of its success.
using Change = Result<std::string_view> (*)(const ClientTools&, const NamedClient& client);

Result<std::string_view> clearAddresses(const ClientTools& tools, const NamedClient& client) {
  TRY(store::ClearClientIps(tools.Database, client.Email));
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

void change(const ClientTools& tools, const Press& press, const ConfirmedChange& change) {
  const auto changed = change.Make(tools, press.Client);
  if (!changed) logger::Warning("Telegram bot: {}: {}", change.Code, Trim(changed.error().Text));
  answer(tools, press, changed.value_or(failed));
  change.Screen(tools, press.By, press.Client);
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
  return tools.Directory.ChangeClientExpiryByEmail(
      email, [&](UnixMs current) { return ExtendExpiry(current, days, tools.Now()); });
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

Keypad keypadOf(const LimitKind& limit, const NamedClient& client) {
  return {.Code = std::string(limit.Code),
          .Subject = std::to_string(client.Id),
          .CancelData = fmt::format("client_cancel {}", client.Id),
          .ConfirmText = limit.ConfirmText};
}

void pickLimit(const Tools& tools, const Press& press, const LimitKind& limit) {
  tools.Messenger.Answer(press.Query);
  ShowQuestion(tools, press.By, press.Client.Email,
               LimitPicker(tools.Texts, keypadOf(limit, press.Client), limit.Limit, limit.CancelText));
}

void enterLimit(const Tools& tools, const Press& press, const LimitKind& limit) {
  const KeypadStep step = PressKey(press.Arguments);
  tools.Messenger.Answer(press.Query, step.Answer.empty() ? "" : tools.Texts.Plain(step.Answer));
  if (step.Value)
    ShowQuestion(tools, press.By, press.Client.Email,
                 NumericKeypad(tools.Texts, keypadOf(limit, press.Client), *step.Value));
}

Result<void> applyLimit(const ClientTools& tools, const Press& press, const LimitKind& limit) {
  const auto value = ParseInteger(press.Arguments.front());
  if (!value) return Fail("{} is no number", Quoted(press.Arguments.front()));
  return limit.Set(tools, press.Client.Email, *value);
}

void setLimit(const ClientTools& tools, const Press& press, const LimitKind& limit) {
  const std::string& email = press.Client.Email;
  const auto set = applyLimit(tools, press, limit);
  if (!set) logger::Warning("Telegram bot: {}: {}", limit.SetCode, Trim(set.error().Text));
  tools.Messenger.Answer(press.Query,
                         tools.Texts.Plain(set ? limit.Success : failed,
                                           {{"Email", email}, {"Count", press.Arguments.front()}}));
  ShowClient(tools, press.By, email);
}

// ---- all of them

template <class Row, class Run>
Action makeAction(const ClientTools& tools, std::string_view code, const Row& row, Run* run) {
  return {.Code = code, .NamesClient = true, .Run = [&tools, &row, run](const Press& press) {
            run(tools, press, row);
          }};
}

template <class Run>
Action makeLimitAction(const ClientTools& tools, std::string_view code, const LimitKind& limit, Run* run) {
  Action action = makeAction(tools, code, limit, run);
  action.HasArguments = true;
  return action;
}

void open(const Tools& tools, const Press& press, const Opening& opening) {
  answer(tools, press, opening.Answer);
  opening.Screen(tools, press.By, press.Client);
}

}  // namespace

UnixMs ExtendExpiry(UnixMs current, std::int64_t days, UnixMs now) {
  constexpr std::int64_t day = 86'400'000;
  constexpr std::int64_t most = std::int64_t{1} << 60;
  if (days <= 0) return 0;
  const std::int64_t added = std::min(days, most / day) * day;
  if (current <= 0) return std::max(current, -most) - added;
  return current < now / 1000 * 1000 ? -added : std::min(current, most) + added;
}

std::vector<Action> ClientActions(const ClientTools& tools) {
  std::vector<Action> actions;
  for (const Opening& row : openings) actions.push_back(makeAction(tools, row.Code, row, open));
  for (const Question& row : questions) actions.push_back(makeAction(tools, row.Code, row, ask));
  for (const ConfirmedChange& row : changes) actions.push_back(makeAction(tools, row.Code, row, change));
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
    actions.push_back(makeLimitAction(tools, row.EnterCode, row, enterLimit));
    actions.push_back(makeLimitAction(tools, row.SetCode, row, setLimit));
  }
  return actions;
}

}  // namespace notify::telegram
