/*
 * Builds a new client step by step in the actor's draft and creates it when the draft is
 * submitted. Each button press runs through makeStep, which replaces a lost draft, calls the step
 * and answers the press with the text whose id the step returns; most steps change the draft and
 * then redraw the card. Typed values take a second way: ask notes which value is awaited, and
 * TakeWizardInput puts the next message into the draft. A draft counts as alive while its SubId
 * isn't empty, so a fresh one must come from newDraft, and submitting or cancelling empties it.
 */
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "model/protocols.h"
#include "notify/figures.h"
#include "notify/telegram/chat/button_list.h"
#include "notify/telegram/chat/keypad.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/inbounds/inbounds.h"
#include "notify/telegram/inbounds/wizard_screen.h"
#include "notify/telegram/menus/menus.h"
#include "store/directory/rows.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

constexpr std::size_t inboundsPerPage = 40;  // fit into MostButtonBytes, however long their remarks
constexpr std::size_t longestRemark = 30;
constexpr std::size_t mostInOneColumn = 5;

// A step returns the id of the text that answers the press, or "".
using Answer = std::string_view;

// The random email and SubId let a client be submitted without typing anything. An inbound of 0
// means that none is chosen yet.
ClientDraft newDraft(std::int64_t inbound = 0) {
  ClientDraft draft{.Email = RandomLowerText(8), .SubId = RandomLowerText(16)};
  if (inbound) draft.InboundIds = {inbound};
  return draft;
}

Answer showDraft(const WizardTools& tools, const Press& press) {
  ShowDraft(tools, press.By, *press.Draft);
  return "";
}

// ---- typed values

struct TypedField {
  std::string_view OpenCode;
  Awaited Input;
  std::string_view Question;
  std::string_view Parameter;
  // Which member of the draft the row stands for, so that one function can ask for any of the
  // three values.
  std::string ClientDraft::*Value;
  // Stands in the question for a value that is empty.
  std::string_view IfEmpty = "";
};

constexpr TypedField typedFields[] = {
    {"add_client_ch_default_email", Awaited::Email, "tgbot.messages.email_prompt", "ClientEmail",
     &ClientDraft::Email},
    {"add_client_ch_default_tg_id", Awaited::TelegramId, "tgbot.messages.tgid_prompt", "ClientTGID",
     &ClientDraft::TelegramId, "—"},
    {"add_client_ch_default_comment", Awaited::Comment, "tgbot.messages.comment_prompt", "ClientComment",
     &ClientDraft::Comment},
};

// Shows the question with the present value in it. The draft stays as it is until TakeWizardInput
// gets an acceptable text.
Answer ask(const WizardTools& tools, const Press& press, const TypedField& field) {
  const std::string& value = press.Draft->*field.Value;
  const std::string_view shown = value.empty() ? field.IfEmpty : value;
  // Without this the message that follows would not be known as the answer to this question.
  tools.Inputs.Set(press.By, field.Input);
  ShowWizardText(tools, press.By, *press.Draft, tools.Texts(field.Question, {{field.Parameter, shown}}));
  return "";
}

// Holds for an empty text too, which takeText has turned away before it asks.
bool isOneWord(std::string_view text) { return text.find_first_of(" \t\r\n\v\f") == text.npos; }

// Returns whether the text will do. An email that won't is shown all the same, to be corrected. The text is
// empty if somebody sends a picture.
bool takeText(ClientDraft& draft, Awaited input, std::string text) {
  if (text.empty()) return false;
  if (input == Awaited::Comment) {
    draft.Comment = std::move(text);
    return true;
  }
  if (input == Awaited::Email) {
    // Stored before it is tested, so the card that reports the error shows the email as it was
    // typed.
    draft.Email = std::move(text);
    return isOneWord(draft.Email);
  }
  // Three ways to say that the client has no Telegram user. "0" must be caught here, since the
  // test below refuses it as an id.
  if (text == "-" || text == "0" || EqualIgnoringCase(text, "none")) {
    draft.TelegramId.clear();
    return true;
  }
  const auto id = ParseInteger(text.starts_with('+') ? text.substr(1) : text);
  if (!id || *id <= 0) return false;
  // Written anew from the number, so "+42" is kept as "42".
  draft.TelegramId = std::to_string(*id);
  return true;
}

// ---- limits

struct LimitField {
  // OpenCode offers the picker, KeyCode takes one key of the keypad, SetCode takes the finished
  // number, and CancelCode goes back to the card.
  std::string_view OpenCode;
  std::string_view KeyCode;
  std::string_view SetCode;
  std::string_view CancelCode;
  std::string_view ConfirmText;
  telegram::Limit Limit;
  std::int64_t ClientDraft::*Value;
  std::int64_t Unit;  // of the draft's value
};

// Unit turns the number picked into what the draft stores. 10 gigabytes become 10 * 2^30 =
// 10,737,418,240 bytes. 30 days become -30 * Day, negative because the time is to run from the
// first use. Addresses are stored as they are. Traffic and expiry can share a cancel code, as it
// only redraws the card.
constexpr LimitField limitFields[] = {
    {"add_client_ch_default_traffic", "add_client_limit_traffic_in", "add_client_limit_traffic_c",
     "add_client_default_traffic_exp", "tgbot.buttons.confirmNumberAdd", Limit::Gigabytes,
     &ClientDraft::TotalBytes, std::int64_t{1} << 30},
    {"add_client_ch_default_exp", "add_client_reset_exp_in", "add_client_reset_exp_c",
     "add_client_default_traffic_exp", "tgbot.buttons.confirmNumberAdd", Limit::Days,
     &ClientDraft::ExpiryTime, -Day},
    {"add_client_ch_default_ip_limit", "add_client_ip_limit_in", "add_client_ip_limit_c",
     "add_client_default_ip_limit", "tgbot.buttons.confirmNumber", Limit::Addresses, &ClientDraft::LimitIp,
     1},
};

Keypad keypadOf(const LimitField& field) {
  // Cuts the last part off: "add_client_limit_traffic_c" gives "add_client_limit_traffic". The
  // KeyCode and the SetCode of a row must have this stem in common and differ only in "_in" and
  // "_c".
  return {.Code = std::string(field.SetCode.substr(0, field.SetCode.rfind('_'))),
          .CancelData = std::string(field.CancelCode),
          .ConfirmText = field.ConfirmText};
}

// Redraws the card with the picker beneath it and leaves the draft alone.
Answer pickLimit(const WizardTools& tools, const Press& press, const LimitField& field) {
  ShowDraft(tools, press.By, *press.Draft, LimitPicker(tools.Texts, keypadOf(field), field.Limit));
  return "";
}

Answer pressKey(const WizardTools& tools, const Press& press, const LimitField& field) {
  // The number typed so far comes with the arguments of the press and goes into the next keypad.
  // The draft learns of it only in setLimit.
  const KeypadStep step = PressKey(press.Arguments);
  // A step without a value leaves the screen as it is and only answers the press.
  if (step.Value)
    ShowDraft(tools, press.By, *press.Draft, NumericKeypad(tools.Texts, keypadOf(field), *step.Value));
  return step.Answer;
}

Answer setLimit(const WizardTools& tools, const Press& press, const LimitField& field) {
  // What can't be read counts as 0, which the card shows as unlimited.
  const std::int64_t number = ParseInteger(press.Arguments.front()).value_or(0);
  // Clamped before it is multiplied: this bounds the product, and a negative number can't become a
  // fixed date through the negative unit of the expiry.
  press.Draft->*field.Value = std::clamp<std::int64_t>(number, 0, KeypadLimit) * field.Unit;
  showDraft(tools, press);
  return "tgbot.answers.successfulOperation";
}

// ---- inbounds

bool takesClients(const store::InboundOverview& inbound) { return ProtocolOf(inbound.Protocol).HasClients(); }

// `from` is the index of the page's first inbound among those that take clients.
Answer showInbounds(const WizardTools& tools, const Press& press, std::int64_t from) {
  auto inbounds = store::GetInboundOverviews(tools.Database);
  if (logger::WarnIfFailed(inbounds, "GetAllInbounds run failed")) return "tgbot.answers.getInboundsFailed";

  const auto isAttached = [&](const store::InboundOverview& inbound) {
    return std::ranges::count(press.Draft->InboundIds, inbound.Id) > 0;
  };
  // Filtered before the page is cut, so that the indexes in the buttons count only what can be
  // shown.
  std::erase_if(*inbounds, [](const auto& inbound) { return !takesClients(inbound); });
  if (inbounds->empty()) return "tgbot.noInbounds";
  // An index outside the list falls back to the first page. With 45 inbounds 40 shows the last
  // five; if five have been deleted since, 40 is past the end and becomes 0.
  const std::size_t begin = from > 0 && from < std::ssize(*inbounds) ? static_cast<std::size_t>(from) : 0;
  const auto page = std::span(*inbounds).subspan(begin, std::min(inboundsPerPage, inbounds->size() - begin));
  // Up to five inbounds stand in one column, six or more in two.
  ButtonList list(page.size() > mostInOneColumn ? 2 : 1);
  for (const store::InboundOverview& inbound : page) {
    const bool isOn = isAttached(inbound);
    // The button carries the id, the page to return to and the state it leads to:
    // "add_client_toggle_attach 7 40 off" for an inbound that is on. The loop ends when the list
    // takes no more.
    if (!list.Add({.Label = fmt::format("{} {} ({})", isOn ? "✅" : "☐",
                                        CutText(NameOf(inbound), longestRemark), inbound.Protocol),
                   .Data = fmt::format("add_client_toggle_attach {} {} {}", inbound.Id, begin,
                                       isOn ? "off" : "on")}))
      break;
  }
  ButtonRows rows = list.Rows();
  // A single page needs no buttons for turning.
  if (inbounds->size() > inboundsPerPage)
    rows.push_back(PageTurns("add_client_attach_more", begin, inboundsPerPage, inbounds->size()));
  rows.push_back({tools.Texts.MakeButton("tgbot.buttons.attachDone", "add_client_attach_done")});
  ShowDraft(tools, press.By, *press.Draft, std::move(rows));
  return "";
}

Answer pickInbounds(const WizardTools& tools, const Press& press) { return showInbounds(tools, press, 0); }

Answer turnToInbounds(const WizardTools& tools, const Press& press) {
  return showInbounds(tools, press, ParseInteger(press.Arguments.at(0)).value_or(0));
}

// The button says what it is for, so that two taps don't undo each other. Those of older versions don't.
Answer toggleInbound(const WizardTools& tools, const Press& press) {
  const auto id = ParseInteger(press.Arguments.at(0));
  if (!id) return "tgbot.answers.errorOperation";
  std::vector<std::int64_t>& chosen = press.Draft->InboundIds;
  // Removed first in any case and put back if wanted, so an id is never doubled here. With {3, 7},
  // "on" for 7 gives {3, 7} again, and a second "off" changes nothing. An inbound that is switched
  // on goes to the end.
  const bool isOn = std::erase(chosen, *id) > 0;
  // Without a third argument the press turns the state round.
  const bool isWanted = press.Arguments.size() > 2 ? press.Arguments[2] == "on" : !isOn;
  if (isWanted) chosen.push_back(*id);
  const auto begin = press.Arguments.size() > 1 ? ParseInteger(press.Arguments[1]) : std::nullopt;
  return showInbounds(tools, press, begin.value_or(0));
}

Answer finishInbounds(const WizardTools& tools, const Press& press) {
  // With nothing chosen the list stays on the screen and the press is answered with a request to
  // choose.
  return press.Draft->InboundIds.empty() ? "tgbot.answers.chooseInbound" : showDraft(tools, press);
}

// ---- beginning and end

Answer start(const WizardTools& tools, const Press& press) {
  *press.Draft = newDraft();
  return showDraft(tools, press);
}

Answer startForInbound(const WizardTools& tools, const Press& press) {
  const auto id = ParseInteger(press.Arguments.front());
  if (!id) return "tgbot.answers.errorOperation";
  *press.Draft = newDraft(*id);
  return showDraft(tools, press);
}

Result<void> add(const WizardTools& tools, const ClientDraft& draft) {
  // TotalGB takes bytes here, in spite of its name. An empty Telegram id becomes 0. An error of
  // Create is handed on to submit, which shows its text.
  TRY(tools.Directory.Create({.Client = {.Email = draft.Email,
                                         .LimitIP = draft.LimitIp,
                                         .TotalGB = draft.TotalBytes,
                                         .ExpiryTime = draft.ExpiryTime,
                                         .Enable = draft.Enable,
                                         .TgID = ParseInteger(draft.TelegramId).value_or(0),
                                         .SubID = draft.SubId,
                                         .Comment = draft.Comment},
                              .InboundIds = draft.InboundIds}));
  return {};
}

Answer submit(const WizardTools& tools, const Press& press, bool enable) {
  // Checked here as well, because the card can be submitted without opening the list of inbounds.
  if (press.Draft->InboundIds.empty()) return "tgbot.answers.chooseInbound";
  press.Draft->Enable = enable;
  // The draft survives a failure, so the actor can correct a value and submit again. The error
  // goes out as a notice, and the press itself gets an empty answer.
  if (const auto added = add(tools, *press.Draft); !added) {
    tools.Messenger.Notice(
        press.By, tools.Texts("tgbot.messages.error_add_client", {{"error", Trim(added.error().Text)}}));
    return "";
  }
  // Empties the draft before the client is shown. Its SubId is then gone, and a second press on an
  // old submit button is answered as outdated instead of creating another client.
  ShowClient(tools, press.By, std::exchange(*press.Draft, {}).Email);
  return "tgbot.answers.successfulOperation";
}

Answer submitEnabled(const WizardTools& tools, const Press& press) { return submit(tools, press, true); }
Answer submitDisabled(const WizardTools& tools, const Press& press) { return submit(tools, press, false); }

// Leaves the draft without a SubId, which makes the buttons of cards still in the chat start from
// a new one.
Answer cancel(const WizardTools& tools, const Press& press) {
  *press.Draft = {};
  tools.Screens.Show(press.By, {.Text = tools.Texts("tgbot.messages.cancel"), .Rows = HomeRows(tools.Texts)});
  return "";
}

// ---- the table of steps

// A draft without a subscription id is lost: it was submitted, or the panel has restarted. Its buttons go on
// with a new one, except for those that would submit that.
Action makeStep(const WizardTools& tools, std::string_view code, bool hasArguments,
                std::function<Answer(const Press&)> step) {
  // Keeps the code as a view, so it must point to text that lives as long as the action. Those
  // passed in this file are literals.
  const auto run = [&tools, code, step = std::move(step)](const Press& press) {
    const bool isLost = press.Draft->SubId.empty();
    // Both flags are worked out before the draft is replaced, as afterwards a lost draft can't be
    // told from a live one.
    const bool isOutdated = isLost && code.starts_with("add_client_submit");
    if (isLost) *press.Draft = newDraft();
    const Answer answer = isOutdated ? "tgbot.noQuery" : step(press);
    // Each press is answered once, after its step. An empty answer still goes out, since Telegram
    // shows a button as loading until then.
    tools.Messenger.Answer(press.Query, answer.empty() ? "" : tools.Texts.Plain(answer));
  };
  // UsesDraft goes with the steps, which reach for press.Draft without asking whether there is
  // one.
  return {.Code = code, .HasArguments = hasArguments, .UsesDraft = true, .Run = run};
}

}  // namespace

void StartWizard(const WizardTools& tools, const Actor& actor, std::int64_t inboundId) {
  // Tested before the draft is touched, so a deleted inbound can't get into it.
  if (!FindInbound(tools, inboundId)) return Tell(tools, actor, "tgbot.answers.getInboundsFailed");
  const auto draft = tools.Drafts.Take(actor);
  // A draft that was left lying holds what the actor has forgotten, such as another's Telegram user.
  const bool isOpen = tools.Screens.IsShown(actor.Chat, ScreenKind::Wizard);
  // An open wizard keeps what was entered and gets the inbound added, unless it is there already.
  // Otherwise a new draft replaces the old one, with this inbound alone.
  if (!isOpen || draft->SubId.empty()) *draft = newDraft(inboundId);
  else if (!std::ranges::count(draft->InboundIds, inboundId)) draft->InboundIds.push_back(inboundId);
  ShowDraft(tools, actor, *draft);
}

std::vector<Action> WizardActions(const WizardTools& tools) {
  struct Step {
    std::string_view Code;
    bool HasArguments;
    Answer (*Take)(const WizardTools&, const Press&);
  };
  std::vector<Action> actions;
  // "add_client_attach_more" stands here twice: without arguments it opens the first page, with
  // one it turns to the page named. The codes that lead to showDraft serve the buttons for keeping
  // a value and for leaving a picker.
  for (const Step& step : {Step{"addc", false, start},
                           {"add_client", false, start},
                           {"add_client_to", true, startForInbound},
                           {"add_client_attach_more", false, pickInbounds},
                           {"add_client_attach_more", true, turnToInbounds},
                           {"add_client_toggle_attach", true, toggleInbound},
                           {"add_client_attach_done", false, finishInbounds},
                           {"add_client_default_info", false, showDraft},
                           {"add_client_default_traffic_exp", false, showDraft},
                           {"add_client_default_ip_limit", false, showDraft},
                           {"add_client_submit_enable", false, submitEnabled},
                           {"add_client_submit_disable", false, submitDisabled},
                           {"add_client_cancel", false, cancel}})
    actions.push_back(
        makeStep(tools, step.Code, step.HasArguments,
                 [&tools, take = step.Take](const Press& press) { return take(tools, press); }));
  // The handlers refer to the elements of the table itself, which lasts as long as the program,
  // and not to anything that ends with the loop.
  for (const TypedField& field : typedFields)
    actions.push_back(
        makeStep(tools, field.OpenCode, false, [&](const Press& press) { return ask(tools, press, field); }));
  for (const LimitField& field : limitFields) {
    // Binds a step to its row. `take` is copied because the parameter ends with this call, while
    // the tools and the row live on.
    const auto with = [&](Answer (*take)(const WizardTools&, const Press&, const LimitField&)) {
      return [&tools, &field, take](const Press& press) { return take(tools, press, field); };
    };
    actions.push_back(makeStep(tools, field.OpenCode, false, with(pickLimit)));
    actions.push_back(makeStep(tools, field.KeyCode, true, with(pressKey)));
    actions.push_back(makeStep(tools, field.SetCode, true, with(setLimit)));
  }
  return actions;
}

void TakeWizardInput(const WizardTools& tools, const Message& message, const Actor& by, Awaited input) {
  const auto draft = tools.Drafts.Take(by);
  const std::string text = Trim(AsMeant(message.Text));  // a comment may have several lines
  // Sending the present value again ends the wait without a change or a redraw. The email must
  // still be one word, or a refused one, which is in the draft already, would pass the second
  // time.
  const bool isSame = (input == Awaited::Email && text == draft->Email && isOneWord(text)) ||
                      (input == Awaited::Comment && text == draft->Comment);
  const bool isUsable = isSame || takeText(*draft, input, text);
  // A text that won't do keeps the same value awaited, so the next message is another try.
  if (isUsable) tools.Inputs.Clear(by);
  else tools.Inputs.Set(by, input);
  // Removed whether it was usable or not; the card shows what was taken.
  tools.Messenger.Delete(by, message.Id);
  if (!isUsable) ShowInvalidInput(tools, by, *draft);
  else if (!isSame) ShowDraft(tools, by, *draft);
}

}  // namespace notify::telegram
