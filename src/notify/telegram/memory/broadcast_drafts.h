// What the admins are composing. Thread-safe.
#pragma once

#include <set>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "notify/telegram/chat/chat_state.h"

namespace notify::telegram {

class BroadcastDrafts {
 public:
  using Messages = std::vector<std::int64_t>;

  // Adds a message to the actor's draft. Calls `finish` on another thread, with all messages of the draft in
  // ascending order, once none has followed for a moment: albums and long texts come in pieces, and Telegram
  // doesn't tell which is the last.
  void Add(Actor actor, std::int64_t message, std::function<void(Messages)> finish);

  // Has the actor's draft wait for his consent. Returns the word that stands for it, or "" if these are no
  // longer its messages.
  std::string Offer(Actor actor, const Messages& messages);

  // Notes which message asks for the consent. Returns the one that is outdated now: that of the draft before
  // it grew, or `card` itself if it has grown meanwhile; 0 for none.
  std::int64_t SetCard(Actor actor, const std::string& word, std::int64_t card);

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
    std::set<std::int64_t> messages;
    std::string word;  // "" until it is offered
    std::int64_t card = 0;
  };

  std::optional<Messages> finished(Actor actor, std::size_t size) const;

  mutable Mutex mutex_;
  std::map<Actor, Draft> drafts_ GUARDED_BY(mutex_);
  std::map<Actor, std::int64_t> prompts_ GUARDED_BY(mutex_);
  Tasks tasks_;
};

}  // namespace notify::telegram
