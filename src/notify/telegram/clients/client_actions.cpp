#include "notify/telegram/clients/client_actions.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/chat/keypad.h"
#include "notify/telegram/clients/client_screens.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace notify::telegram {
namespace {

using Show = void (*)(const Tools&, const Recipient& chat, const std::string& email);

constexpr std::string_view failed = "tgbot.answers.errorOperation";

void answer(const Tools& tools, const Press& press, std::string_view text) {
  tools.Messenger.Answer(press.Query, tools.Texts.Plain(text, {{"Email", press.Email}}));
}

// ---- buttons that open a screen

struct Opening {
  std::string_view Code;
  std::string_view Answer;
  Show Screen;
};
constexpr Opening openings[] = {
    {"client_refresh", "tgbot.answers.clientRefreshSuccess", ShowClient},
    {"client_get_usage", "tgbot.messages.email", ShowClient},
    {"client_cancel", "tgbot.answers.canceled", ShowClient},
    {"client_invite_link", "tgbot.buttons.inviteLink", ShowInvite},
    {"ip_log", "tgbot.answers.getIpLog", ShowAddresses},
    {"ips_refresh", "tgbot.answers.IpRefreshSuccess", ShowAddresses},
    {"ips_cancel", "tgbot.answers.canceled", ShowAddresses},
    {"tg_user", "tgbot.answers.getUserInfo", ShowTelegramUser},
    {"tgid_refresh", "tgbot.answers.TGIdRefreshSuccess", ShowTelegramUser},
    {"tgid_cancel", "tgbot.answers.canceled", ShowTelegramUser},
};

// ---- buttons that ask for a confirmation

struct Question {
  std::string_view Code;
  std::string_view CancelText;
  std::string_view CancelCode;
  std::string_view ConfirmText;
  std::string_view ConfirmCode;
};
constexpr Question questions[] = {
    {"clear_ips", "tgbot.buttons.cancel", "ips_cancel", "tgbot.buttons.confirmClearIps", "clear_ips_c"},
    {"reset_traffic", "tgbot.buttons.cancelReset", "client_cancel", "tgbot.buttons.confirmResetTraffic",
     "reset_traffic_c"},
    {"toggle_enable", "tgbot.buttons.cancel", "client_cancel", "tgbot.buttons.confirmToggle",
     "toggle_enable_c"},
    {"tgid_remove", "tgbot.buttons.cancel", "tgid_cancel", "tgbot.buttons.confirmRemoveTGUser",
     "tgid_remove_c"},
};

void ask(const Tools& tools, const Press& press, const Question& question) {
  const auto button = [&](std::string_view text, std::string_view code) {
    return tools.Texts.MakeButton(text, fmt::format("{} {}", code, press.Email));
  };
  tools.Messenger.Answer(press.Query);
  ShowQuestion(tools, press.By, press.Email,
               {{button(question.CancelText, question.CancelCode)},
                {button(question.ConfirmText, question.ConfirmCode)}});
}

// ---- changes

// Returns the id of the text that tells of its success.
using Change = Result<std::string_view> (*)(const ClientTools&, const std::string& email);

Result<std::string_view> clearAddresses(const ClientTools& tools, const std::string& email) {
  TRY(store::GetRecordByEmail(tools.Database, email));  // fails if the client is gone
  TRY(store::ClearClientIps(tools.Database, email));
  return "tgbot.answers.clearIpSuccess";
}

Result<std::string_view> resetTraffic(const ClientTools& tools, const std::string& email) {
  TRY(tools.Resets.ResetTrafficByEmail(email));
  return "tgbot.answers.resetTrafficSuccess";
}

Result<std::string_view> toggle(const ClientTools& tools, const std::string& email) {
  const bool isEnabled = TRY(tools.Directory.ToggleClientEnableByEmail(email));
  return isEnabled ? "tgbot.answers.enableSuccess" : "tgbot.answers.disableSuccess";
}

Result<std::string_view> removeUser(const ClientTools& tools, const std::string& email) {
  const auto traffic = TRY(store::GetClientTrafficByEmail(tools.Database, email, tools.Now()));
  if (!traffic) return Fail("the client {} has no traffic row", email);
  TRY(tools.Directory.SetClientTelegramUserID(traffic->Id, 0));
  return "tgbot.answers.removedTGUserSuccess";
}

struct ConfirmedChange {
  std::string_view Code;
  Change Make;
  Show Screen;
};
constexpr ConfirmedChange changes[] = {
    {"clear_ips_c", clearAddresses, ShowAddresses},
    {"reset_traffic_c", resetTraffic, ShowClient},
    {"toggle_enable_c", toggle, ShowClient},
    {"tgid_remove_c", removeUser, ShowTelegramUser},
};

void change(const ClientTools& tools, const Press& press, const ConfirmedChange& change) {
  const auto changed = change.Make(tools, press.Email);
  if (!changed) logger::Warning("Telegram bot: {}: {}", change.Code, Trim(changed.error().Text));
  answer(tools, press, changed.value_or(failed));
  change.Screen(tools, press.By, press.Email);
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
  const auto traffic = TRY(store::GetClientTrafficByEmail(tools.Database, email, tools.Now()));
  if (!traffic) return Fail("the client {} has no traffic row", email);
  return tools.Directory.SetClientExpiryTimeByEmail(email,
                                                    ExtendExpiry(traffic->ExpiryTime, days, tools.Now()));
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

// What follows the code of a limit: the client's email, which may hold blanks, and numbers.
struct Entry {
  std::string Email;
  std::vector<std::string> Numbers;
};

Entry readEntry(const Press& press, std::size_t mostNumbers) {
  std::vector<std::string> words = press.Arguments;
  Entry entry;
  while (words.size() > 1 && entry.Numbers.size() < mostNumbers && ParseInteger(words.back())) {
    entry.Numbers.insert(entry.Numbers.begin(), std::move(words.back()));
    words.pop_back();
  }
  entry.Email = Join(words, " ");
  return entry;
}

Keypad keypadOf(const LimitKind& limit, const std::string& email) {
  return {.Code = std::string(limit.Code),
          .Subject = email,
          .CancelData = "client_cancel " + email,
          .ConfirmText = limit.ConfirmText};
}

void pickLimit(const Tools& tools, const Press& press, const LimitKind& limit) {
  tools.Messenger.Answer(press.Query);
  ShowQuestion(tools, press.By, press.Email,
               LimitPicker(tools.Texts, keypadOf(limit, press.Email), limit.Limit, limit.CancelText));
}

void enterLimit(const Tools& tools, const Press& press, const LimitKind& limit) {
  const auto [email, numbers] = readEntry(press, 2);
  const KeypadStep step = PressKey(numbers);
  tools.Messenger.Answer(press.Query, step.Answer.empty() ? "" : tools.Texts.Plain(step.Answer));
  if (step.Value)
    ShowQuestion(tools, press.By, email, NumericKeypad(tools.Texts, keypadOf(limit, email), *step.Value));
}

Result<void> applyLimit(const ClientTools& tools, const LimitKind& limit, const Entry& entry) {
  if (entry.Numbers.empty()) return Fail("{} has no value", Quoted(entry.Email));
  return limit.Set(tools, entry.Email, *ParseInteger(entry.Numbers[0]));
}

void setLimit(const ClientTools& tools, const Press& press, const LimitKind& limit) {
  const Entry entry = readEntry(press, 1);
  const auto set = applyLimit(tools, limit, entry);
  if (!set) logger::Warning("Telegram bot: {}: {}", limit.SetCode, Trim(set.error().Text));
  const std::string count = entry.Numbers.empty() ? "" : entry.Numbers[0];
  tools.Messenger.Answer(press.Query, tools.Texts.Plain(set ? limit.Success : failed,
                                                        {{"Email", entry.Email}, {"Count", count}}));
  ShowClient(tools, press.By, entry.Email);
}

// ---- all of them

template <class Row, class Run>
Action makeAction(const ClientTools& tools, std::string_view code, const Row& row, Run* run) {
  return {.Code = code, .HasArguments = true, .Run = [&tools, &row, run](const Press& press) {
            run(tools, press, row);
          }};
}

void open(const Tools& tools, const Press& press, const Opening& opening) {
  answer(tools, press, opening.Answer);
  opening.Screen(tools, press.By, press.Email);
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
  actions.push_back({.Code = "tgid_pick", .HasArguments = true, .Run = [&tools](const Press& press) {
                       tools.Messenger.Answer(press.Query);
                       ShowTelegramUser(tools, press.By, press.Email);
                       AskForTelegramUser(tools, press.By, press.Email);
                     }});
  for (const LimitKind& row : limits) {
    actions.push_back(makeAction(tools, row.Code, row, pickLimit));
    actions.push_back(makeAction(tools, row.EnterCode, row, enterLimit));
    actions.push_back(makeAction(tools, row.SetCode, row, setLimit));
  }
  return actions;
}

}  // namespace notify::telegram
