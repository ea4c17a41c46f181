// Brings each update to its handler, if the sender may use that.
//
//   Router router(life, {...}, {...}, commands, actions);
//   Poller poller(api, inbox, [&](Update update) { router.Take(std::move(update)); });
//
// Handlers run on threads of the router, several at a time. What comes from groups is refused. Admins never
// wait for others. Everybody else's updates are handled one by one for each chat, and those of a chat that
// sends too much at once are dropped.
#pragma once

#include <deque>

#include "base/worker_pool.h"
#include "notify/telegram/chat/admin_chats.h"
#include "notify/telegram/chat/inbox.h"
#include "notify/telegram/chat/screens.h"
#include "notify/telegram/frame/actions.h"

namespace notify::telegram {

class Router {
 public:
  struct Sources {
    const BotApi& Api;
    const telegram::Texts& Texts;
    const telegram::Messenger& Messenger;
    const telegram::Messenger& BriefMessenger;
    telegram::Screens& Screens;
    AwaitedInputs& Inputs;
    ClientDrafts& Drafts;
    const AdminChats& Admins;
    telegram::Inbox& Inbox;
  };
  struct Hooks {
    // Whether a client of the panel has this Telegram id.
    std::function<bool(std::int64_t user)> IsClient;

    // Whether the client with exactly this email has this Telegram id.
    std::function<bool(std::int64_t user, const std::string& email)> OwnsClient;

    // Handles a text such as "cl:anna", which the user sends by choosing the result of a search. Returns
    // false for any other text.
    std::function<bool(const Message& message, Level level)> TakeMarker;

    std::function<void(const InlineQuery& query, Level level)> Search;

    // Handles a message that the bot has asked for, or with picked users.
    std::function<void(const Message& message, Awaited input, Level level)> TakeInput;
  };

  Router(Context life, Sources sources, Hooks hooks, std::vector<Command> commands,
         std::vector<Action> actions);

  // Returns at once. Updates whose turn has not come when `life` ends are left in the inbox.
  void Take(Update update);

  Level LevelOf(std::int64_t user) const;

 private:
  bool isAdmin(std::int64_t user) const;
  void enqueue(std::int64_t chat, Update update);
  void handleNext(std::int64_t chat);
  void handle(const Update& update);
  void handle(const Message& message);
  void handle(const CallbackQuery& query);
  void handle(const InlineQuery& query);
  void refuseGroup(std::int64_t chat) const;
  void runCommand(const Message& message);
  bool isForThisBot(std::string_view name) const;
  void takeText(const Message& message);
  void runPress(const CallbackQuery& query);
  void run(const ActionChoice& choice, const CallbackQuery& query, bool isAdmin);

  const Context life_;
  const Sources sources_;
  const Hooks hooks_;
  const std::vector<Command> commands_;
  const std::vector<Action> actions_;

  std::mutex mutex_;
  std::map<std::int64_t, std::deque<Update>> pending_;  // by chat; of others than admins

  // Slow commands never keep the typed text of admins waiting.
  WorkerPool texts_;
  WorkerPool handlers_;
  WorkerPool forOthers_;  // clients, guests and groups
};

}  // namespace notify::telegram
