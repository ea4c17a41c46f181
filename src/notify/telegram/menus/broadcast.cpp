#include "notify/telegram/menus/broadcast.h"

#include "base/logger.h"
#include "base/text.h"
#include "store/views/telegram_users.h"

namespace notify::telegram {
namespace {

using Messages = BroadcastDrafts::Messages;

// Stands for the question's id until Telegram has told it. By then a quick admin may have answered.
constexpr std::int64_t beingAsked = -1;

// Everybody but the admins.
std::vector<std::int64_t> recipients(const Tools& tools) {
  auto users = store::GetTelegramUsers(tools.Panel.Database);
  if (!users) {
    logger::Warning("broadcast: unable to load the clients: {}", users.error().Text);
    return {};
  }
  std::erase_if(*users, [&](std::int64_t user) { return std::ranges::count(tools.Admins.Ids, user); });
  return *std::move(users);
}

void removeAll(const Tools& tools, std::int64_t chat, const Messages& messages) {
  for (const std::int64_t message : messages) tools.Messenger.Delete(chat, message);
}

void ask(const Tools& tools, Actor actor) {
  if (tools.Memory.Broadcast.IsRunning()) {
    tools.Messenger.Send(actor.Chat, tools.Texts("tgbot.messages.broadcastAlreadyRunning"));
    return;
  }
  tools.Broadcasts.Drop(actor);
  ForgetBroadcastPrompt(tools, actor);
  tools.Inputs.Set(actor, Awaited::Broadcast);
  tools.Broadcasts.SetPrompt(actor, beingAsked);
  const std::int64_t question = tools.Messenger.Send(
      actor.Chat, tools.Texts("tgbot.messages.broadcastAskText"), CancelBroadcastButton(tools.Texts));
  const bool isOpen = tools.Broadcasts.ReplacePrompt(actor, beingAsked, question);
  if (!isOpen) tools.Messenger.Delete(actor.Chat, question);
}

// Shows the draft to its author, who has it right above the card.
void offer(const Tools& tools, Actor actor, const Messages& messages) {
  const auto trial = tools.Api.Copy(tools.Life, tools.Life, actor.Chat, actor.Chat, messages);
  if (!trial && trial.error().Is(NoAnswer)) {  // the admin may send the same once more
    logger::Warning("broadcast: chat {}: {}", actor.Chat, trial.error().Text);
    tools.Messenger.Send(actor.Chat, tools.Texts("tgbot.wentWrong"));
    return;
  }
  tools.Inputs.Clear(actor);
  ForgetBroadcastPrompt(tools, actor);
  if (!trial) {
    logger::Warning("broadcast: chat {} message {} cannot be copied: {}", actor.Chat, messages.front(),
                    trial.error().Text);
    removeAll(tools, actor.Chat, messages);
    tools.Messenger.Send(actor.Chat, tools.Texts("tgbot.messages.broadcastNotCopyable"));
    return;
  }
  const std::string count = std::to_string(recipients(tools).size());
  const std::string word = tools.Broadcasts.Offer(actor, messages);
  const ButtonRows buttons{
      {tools.Texts.MakeButton("tgbot.buttons.broadcastSend", "broadcast_confirm " + word),
       tools.Texts.MakeButton("tgbot.buttons.cancel", "broadcast_cancel")}};
  tools.Messenger.Send(actor.Chat, tools.Texts("tgbot.messages.broadcastPreview", {{"Count", count}}),
                       buttons);
  removeAll(tools, actor.Chat, *trial);
}

// Returns the id of the text that answers the press.
std::string_view confirm(const Tools& tools, const Press& press) {
  if (tools.Memory.Broadcast.IsRunning()) return "tgbot.messages.broadcastAlreadyRunning";
  const auto messages = tools.Broadcasts.Find(press.By, press.Arguments.at(0));
  if (!messages) return "tgbot.wentWrong";
  Broadcast broadcast{.Api = tools.SharedApi,
                      .Texts = tools.Texts,
                      .Clock = tools.Panel.Now,
                      .Chat = press.By.Chat,
                      .Card = press.Query.Source.Id,
                      .Messages = *messages,
                      .Recipients = recipients(tools)};
  if (broadcast.Recipients.empty()) {
    tools.Broadcasts.Drop(press.By);
    tools.Messenger.Delete(press.By.Chat, press.Query.Source.Id);
    return "tgbot.messages.broadcastNoRecipients";
  }
  if (!tools.Memory.Broadcast.Start(std::move(broadcast)))
    return tools.Memory.Broadcast.IsRunning() ? "tgbot.messages.broadcastAlreadyRunning" : "tgbot.wentWrong";
  tools.Broadcasts.Drop(press.By);
  return "tgbot.answers.broadcastStarted";
}

std::string_view cancel(const Tools& tools, const Press& press) {
  if (tools.Memory.Broadcast.Cancel(press.By.Chat)) return "tgbot.answers.broadcastCanceling";
  const std::int64_t chat = press.By.Chat, card = press.Query.Source.Id;
  const std::int64_t prompt = tools.Broadcasts.TakePrompt(press.By);
  const Messages draft = tools.Broadcasts.Drop(press.By);
  if (prompt == 0 && draft.empty()) {  // the card is of a broadcast that is over, or of an earlier process
    (void)tools.Api.EditButtons(tools.Life, chat, card, tools.Messenger.HideButton());
    return "tgbot.wentWrong";
  }
  if (prompt != card && prompt != beingAsked) tools.Messenger.Delete(chat, prompt);
  removeAll(tools, chat, draft);
  tools.Messenger.Delete(chat, card);
  return "tgbot.answers.broadcastCanceled";
}

}  // namespace

std::vector<Command> BroadcastCommands(const Tools& tools) {
  return {
      {.Name = "broadcast", .Run = [&tools](const CommandCall& call) { ask(tools, ActorOf(call.Source)); }}};
}

std::vector<Action> BroadcastActions(const Tools& tools) {
  const auto answering = [&tools](std::string_view (*handle)(const Tools&, const Press&)) {
    return [&tools, handle](const Press& press) {
      tools.Messenger.Answer(press.Query, tools.Texts.Plain(handle(tools, press)));
    };
  };
  return {{.Code = "bc",
           .Run =
               [&tools](const Press& press) {
                 tools.Messenger.Answer(press.Query);
                 ask(tools, press.By);
               }},
          {.Code = "broadcast_confirm", .HasArguments = true, .Run = answering(confirm)},
          {.Code = "broadcast_cancel", .Run = answering(cancel)}};
}

void TakeBroadcastInput(const Tools& tools, const Message& message) {
  const Actor actor = ActorOf(message);
  logger::Debug("broadcast: chat {} input (message_id={} group={})", message.Chat, message.Id,
                Quoted(message.MediaGroup));
  if (message.MediaGroup.empty()) {
    tools.Broadcasts.Drop(actor);
    return offer(tools, actor, {message.Id});
  }
  tools.Broadcasts.Collect(actor, message.MediaGroup, message.Id,
                           [&tools, actor](const Messages& messages) { offer(tools, actor, messages); });
}

void ForgetBroadcastPrompt(const Tools& tools, Actor actor) {
  const std::int64_t prompt = tools.Broadcasts.TakePrompt(actor);
  if (prompt != beingAsked) tools.Messenger.Delete(actor.Chat, prompt);
}

}  // namespace notify::telegram
