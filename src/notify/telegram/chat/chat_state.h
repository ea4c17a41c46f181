// What the bot remembers of each user between two messages. Thread-safe.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "base/threads/guarded.h"
#include "base/threads/ranked_mutex.h"
#include "base/time/time.h"
#include "notify/telegram/chat/actor.h"

namespace notify::telegram {

// What the user's next text message means.
enum class Awaited { Nothing, Email, TelegramId, Comment, Broadcast };

class AwaitedInputs {
 public:
  explicit AwaitedInputs(Clock clock) : clock_(std::move(clock)) {}

  void Set(Actor actor, Awaited input);
  Awaited Get(Actor actor) const;
  void Clear(Actor actor);

  // Forgets inputs that have been awaited for an hour, but looks at most once an hour.
  void Prune();

 private:
  struct Entry {
    Awaited input;
    UnixMs at;
  };

  const Clock clock_;
  mutable Mutex mutex_;
  std::map<Actor, Entry> entries_ GUARDED_BY(mutex_);
  UnixMs pruned_ GUARDED_BY(mutex_) = 0;
};

// A client that an admin is putting together.
struct ClientDraft {
  std::vector<std::int64_t> InboundIds;
  std::string Email;
  std::int64_t LimitIp = 0;
  std::int64_t TotalBytes = 0;
  std::int64_t ExpiryTime = 0;  // the time from the first use, as a negative number; 0 for no end
  bool Enable = true;
  std::string TelegramId;
  std::string SubId;
  std::string Comment;
};

// One draft for each actor.
//
//   const auto draft = drafts.Take(actor);
//   draft->Email = text;
//
// Hold it for a whole step of the wizard, so that two quick presses don't mix.
class ClientDrafts {
  using Lock = RankedMutex<LockRank::BotDraft>;
  using Entry = Guarded<ClientDraft, Lock>;

 public:
  class Turn {
   public:
    ClientDraft& operator*() const { return *draft_; }
    ClientDraft* operator->() const { return &*draft_; }

   private:
    friend class ClientDrafts;
    explicit Turn(std::shared_ptr<Entry> entry) : entry_(std::move(entry)), draft_(entry_->Lock()) {}

    const std::shared_ptr<Entry> entry_;
    const Locked<ClientDraft, Lock> draft_;
  };

  // Returns the actor's draft, an empty one at first. Waits while another step has it.
  Turn Take(Actor actor);

 private:
  Mutex mutex_;
  std::map<Actor, std::shared_ptr<Entry>> drafts_ GUARDED_BY(mutex_);
};

}  // namespace notify::telegram
