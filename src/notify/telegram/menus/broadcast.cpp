#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/menus/menus.h"
#include "store/views/bots.h"

namespace notify::telegram {
namespace {

using Messages = BroadcastDrafts::Messages;

// Stands for the question's id until Telegram has told it. By then a quick admin may have answered.
constexpr std::int64_t beingAsked = -1;

// Everybody but the admins.
std::vector<std::int64_t> recipients(const BroadcastTools& tools) {
  auto users = store::GetTelegramUsers(tools.Database);
  if (logger::WarnIfFailed(users, "broadcast: unable to load the clients")) return {};
  std::erase_if(*users, [&](std::int64_t user) { return std::ranges::count(tools.Admins.Ids, user); });
  return *std::move(users);
}

void removeAll(const BroadcastTools& tools, const Recipient& chat, const Messages& messages) {
  for (const std::int64_t message : messages) tools.Messenger.Delete(chat, message);
}

void ask(const BroadcastTools& tools, const Actor& actor) {
  if (tools.Runner.IsRunning()) {
    tools.Messenger.Send(actor, tools.Texts("tgbot.messages.broadcastAlreadyRunning"));
    return;
  }
  tools.Drafts.Drop(actor);
  ForgetBroadcastPrompt(tools, actor);
  tools.Inputs.Set(actor, Awaited::Broadcast);
  tools.Drafts.SetPrompt(actor, beingAsked);
  const std::int64_t question = tools.Messenger.Send(actor, tools.Texts("tgbot.messages.broadcastAskText"),
                                                     CancelBroadcastButton(tools.Texts));
  const bool isOpen = tools.Drafts.ReplacePrompt(actor, beingAsked, question);
  if (!isOpen) tools.Messenger.Delete(actor, question);
}

// Shows the draft to its author, who has it right above the card. Whatever he sends until he consents joins
// it, and then the card comes anew.
void offer(const BroadcastTools& tools, const Actor& actor, const Messages& messages) {
  const auto trial = tools.Api->Copy(tools.Life, {}, actor.Chat, actor.Chat, messages);
  if (!trial) {
    logger::Warning("broadcast: chat {} message {} cannot be copied: {}", actor.Chat, messages.front(),
                    trial.error().Text);
    tools.Drafts.Drop(actor);
    const bool mayRepeat = trial.error().Is(NoAnswer);  // the admin may send the same once more
    if (mayRepeat) return (void)tools.Messenger.Send(actor, tools.Texts("tgbot.wentWrong"));
    tools.Inputs.Clear(actor);
    ForgetBroadcastPrompt(tools, actor);
    removeAll(tools, actor, messages);
    tools.Messenger.Send(actor, tools.Texts("tgbot.messages.broadcastNotCopyable"));
    return;
  }
  ForgetBroadcastPrompt(tools, actor);
  if (const std::string word = tools.Drafts.Offer(actor, messages); !word.empty()) {
    const std::string count = std::to_string(recipients(tools).size());
    const ButtonRows buttons{
        {tools.Texts.MakeButton("tgbot.buttons.broadcastSend", "broadcast_confirm " + word),
         tools.Texts.MakeButton("tgbot.buttons.cancel", "broadcast_cancel")}};
    const std::int64_t card = tools.Messenger.Send(
        actor, tools.Texts("tgbot.messages.broadcastPreview", {{"Count", count}}), buttons);
    tools.Messenger.Delete(actor, tools.Drafts.ReplaceCard(actor, word, card));
  }
  removeAll(tools, actor, *trial);
}

// Returns the id of the text that answers the press.
std::string_view confirm(const BroadcastTools& tools, const Press& press) {
  if (tools.Runner.IsRunning()) return "tgbot.messages.broadcastAlreadyRunning";
  const auto messages = tools.Drafts.Find(press.By, press.Arguments.at(0));
  if (!messages) return "tgbot.wentWrong";
  Broadcast broadcast{.Api = tools.Api,
                      .Texts = tools.Texts,
                      .Clock = tools.Now,
                      .Chat = press.By.Chat,
                      .Card = press.Query.Source.Id,
                      .Messages = *messages,
                      .Recipients = recipients(tools)};
  if (broadcast.Recipients.empty()) {
    tools.Drafts.Drop(press.By);
    tools.Messenger.Delete(press.By, press.Query.Source.Id);
    return "tgbot.messages.broadcastNoRecipients";
  }
  if (!tools.Runner.Start(std::move(broadcast)))
    return tools.Runner.IsRunning() ? "tgbot.messages.broadcastAlreadyRunning" : "tgbot.wentWrong";
  tools.Drafts.Drop(press.By);
  return "tgbot.answers.broadcastStarted";
}

std::string_view cancel(const BroadcastTools& tools, const Press& press) {
  if (tools.Runner.Cancel(press.By.Chat)) return "tgbot.answers.broadcastCanceling";
  const Actor& chat = press.By;
  const std::int64_t card = press.Query.Source.Id;
  const std::int64_t prompt = tools.Drafts.TakePrompt(press.By);
  const Messages draft = tools.Drafts.Drop(press.By);
  if (prompt == 0 && draft.empty()) {  // the card is of a broadcast that is over, or of an earlier process
    (void)tools.Api->EditButtons(tools.Life, chat.Chat, card, tools.Messenger.HideButton());
    return "tgbot.wentWrong";
  }
  if (prompt != card && prompt != beingAsked) tools.Messenger.Delete(chat, prompt);
  removeAll(tools, chat, draft);
  tools.Messenger.Delete(chat, card);
  return "tgbot.answers.broadcastCanceled";
}

}  // namespace

std::vector<Command> BroadcastCommands(const BroadcastTools& tools) {
  return {{.Name = "broadcast", .Run = [&tools](const CommandCall& call) { ask(tools, call.By); }}};
}

std::vector<Action> BroadcastActions(const BroadcastTools& tools) {
  const auto answering = [&tools](std::string_view (*handle)(const BroadcastTools&, const Press&)) {
    return [&tools, handle](const Press& press) {
      tools.Messenger.Answer(press.Query, tools.Texts.Plain(handle(tools, press)));
    };
  };
  return {{.Code = "bc", .Run = Showing(tools, ask)},
          {.Code = "broadcast_confirm", .HasArguments = true, .Run = answering(confirm)},
          {.Code = "broadcast_cancel", .Run = answering(cancel)}};
}

void TakeBroadcastInput(const BroadcastTools& tools, const Message& message, const Actor& by) {
  logger::Debug("broadcast: chat {} input (message_id={} group={})", message.Chat, message.Id,
                Quoted(message.MediaGroup));
  tools.Drafts.Add(by, message.Id, [&tools, by](const Messages& messages) { offer(tools, by, messages); });
}

void ForgetBroadcastPrompt(const BroadcastTools& tools, const Actor& actor) {
  const std::int64_t prompt = tools.Drafts.TakePrompt(actor);
  if (prompt != beingAsked) tools.Messenger.Delete(actor, prompt);
}

}  // namespace notify::telegram
