// Brings each update to its handler, if the sender may use that.
//
//   Router router(life, {...}, {...}, commands, actions);
//   Poller poller(api, inbox, [&](Update update) { router.Take(std::move(update)); });
//
// Handlers run on threads of the router. Each admin has a few of his own, so that none waits for another whom
// Telegram makes wait. Clients share some, and strangers others, so that no client waits for a stranger.
// Their updates are handled one by one, and their handlers must not wait long. What a chat sends beyond a few
// waiting updates is dropped. In groups, commands and presses are refused, and all else is ignored.
//
// While a press of an admin is handled, another one of the same button is only answered. What comes later is
// told by the button's state, see actions.h.
#pragma once

#include <set>

#include "base/threads/guarded.h"
#include "model/panel/telegram.h"
#include "notify/telegram/chat/chat_queues.h"
#include "notify/telegram/chat/inbox.h"
#include "notify/telegram/chat/screens.h"
#include "notify/telegram/frame/actions.h"

namespace notify::telegram {

class Router {
 public:
  struct Sources {
    const telegram::Texts& Texts;
    const telegram::Messenger& Messenger;
    telegram::Screens& Screens;
    AwaitedInputs& Inputs;
    ClientDrafts& Drafts;
    const AdminChats& Admins;
    telegram::Inbox& Inbox;
    CardStates& Cards;
  };
  struct Hooks {
    // Returns the basis of the errand that handles an update.
    std::function<Context()> UntilReplaced = [] { return Context(); };

    // Whether a client of the panel has this Telegram id.
    std::function<bool(std::int64_t user)> IsClient;

    // Returns the client with this traffic row. Returns nullopt if there is none any more, or none of the
    // actor's own if that is no admin.
    std::function<std::optional<NamedClient>(const Actor& by, std::int64_t id)> FindClient;

    // Handles a text such as "cl:anna", which the user sends by choosing the result of a search. Returns
    // false for any other text.
    std::function<bool(const Message& message, const Actor& by)> TakeMarker;

    std::function<void(const InlineQuery& query, Level level)> Search;

    // Handles a message that the bot has asked for, or with picked users.
    std::function<void(const Message& message, const Actor& by, Awaited input)> TakeInput;
  };

  Router(Context life, Sources sources, Hooks hooks, std::vector<Command> commands,
         std::vector<Action> actions);

  // Returns at once. Updates whose turn has not come when `life` ends are left in the inbox.
  void Take(Update update);

 private:
  // Chat, message, caption and data. Once the message says something else, a press is no repetition.
  using PressedButton = std::tuple<std::int64_t, std::int64_t, std::string, std::string>;
  static PressedButton buttonOf(const CallbackQuery& press) {
    return {press.Source.Chat, press.Source.Id, press.Source.Caption, press.Data};
  }

  bool isAdmin(std::int64_t user) const;
  Level levelOf(std::int64_t user) const;
  void begin(CallbackQuery& press);
  void end(const CallbackQuery& press);
  void post(ChatQueues& queues, Update update, void (Router::*take)(Update& update));
  void sort(Update& update);
  void handle(Update& update);
  void handle(const Message& message);
  void handle(const CallbackQuery& query);
  void handle(const InlineQuery& query);
  void refuseGroup(std::int64_t chat) const;
  void runCommand(const Message& message);
  bool isForThisBot(const Message& message) const;
  void takeText(const Message& message);
  void runPress(const CallbackQuery& query);
  void change(const Action& action, const Press& press, const std::string& state) const;
  std::string refusal(const Actor& by) const;
  bool findClient(Press& press) const;

  const Context life_;
  const Sources sources_;
  const Hooks hooks_;
  const std::vector<Command> commands_;
  const std::vector<Action> actions_;

  Guarded<std::set<PressedButton>> pressed_;  // by admins, and not handled to the end

  // Slow commands never keep the typed text of admins waiting.
  ChatQueues texts_;
  ChatQueues handlers_;
  ChatQueues strangers_;  // and groups
  ChatQueues clients_;  // also finds out who is a stranger
};

}  // namespace notify::telegram
