// The broadcasts that admins are composing. Thread-safe.
//
// The bot asks an admin for a text, with a message that is called the prompt. What he sends then is his
// draft. Once it is complete, a card below it asks for his consent. If he sends more all the same, that joins
// the draft, and another card takes the place of the first.
#pragma once

#include <set>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "notify/telegram/chat/chat_state.h"

namespace notify::telegram {

class BroadcastDrafts {
 public:
  using Messages = std::vector<std::int64_t>;

  void SetPrompt(Actor actor, std::int64_t message);

  // Returns false, and changes nothing, if `old` is no longer the prompt.
  bool ReplacePrompt(Actor actor, std::int64_t old, std::int64_t message);

  // Forgets the prompt, and returns it; 0 for none.
  std::int64_t TakePrompt(Actor actor);

  // Adds a message to the actor's draft. Calls `finish` on another thread, with all messages of the draft in
  // ascending order, once none has followed for a moment: albums and long texts come in pieces, and Telegram
  // doesn't tell which is the last.
  void Add(Actor actor, std::int64_t message, std::function<void(Messages)> finish);

  // Returns a word for the draft as it is, which its card names. Returns "" if these are no longer its
  // messages.
  std::string Offer(Actor actor, const Messages& messages);

  // Tells which message has become the card of the draft with this word. Returns the card that must go: the
  // one before, or `card` itself if the draft has grown meanwhile; 0 for none.
  std::int64_t ReplaceCard(Actor actor, const std::string& word, std::int64_t card);

  // Returns the messages to which a card with this word consents, or nullopt if the draft has grown or gone.
  std::optional<Messages> Find(Actor actor, const std::string& word) const;

  // Forgets the actor's draft, and returns its messages.
  Messages Drop(Actor actor);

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
