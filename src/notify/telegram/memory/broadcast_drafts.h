// What the admins are composing. Thread-safe.
#pragma once

#include "base/tasks.h"
#include "notify/telegram/chat/chat_state.h"

namespace notify::telegram {

class BroadcastDrafts {
 public:
  using Messages = std::vector<std::int64_t>;

  // Adds a message of an album, whose end Telegram doesn't tell. Calls `finish` on another thread, with the
  // album's messages in ascending order, once none has followed for a moment.
  void Collect(Actor actor, const std::string& album, std::int64_t message,
               std::function<void(Messages)> finish);

  // Replaces the actor's draft by one that waits for his consent. Returns the word that stands for it.
  std::string Offer(Actor actor, Messages messages);

  // Returns nullopt if there is no such draft any more.
  std::optional<Messages> Find(Actor actor, const std::string& word) const;

  // Returns the messages of the actor's draft.
  Messages Drop(Actor actor);

  // The message with which the bot has asked for the text. TakePrompt returns 0 for none.
  void SetPrompt(Actor actor, std::int64_t message);
  std::int64_t TakePrompt(Actor actor);

  // Returns false, and changes nothing, if `old` is no longer the one.
  bool ReplacePrompt(Actor actor, std::int64_t old, std::int64_t message);

  // Drops all drafts, and waits for `finish`.
  void Stop();

 private:
  struct Draft {
    std::string album;
    std::string word;
    Messages messages;
  };

  mutable std::mutex mutex_;
  std::map<Actor, Draft> drafts_;
  std::map<Actor, std::int64_t> prompts_;
  Tasks tasks_;
};

}  // namespace notify::telegram
