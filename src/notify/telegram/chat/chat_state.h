// What the bot remembers of each user between two messages. Thread-safe.
#pragma once

#include <map>
#include <memory>
#include <vector>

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
  mutable std::mutex mutex_;
  std::map<Actor, Entry> entries_;
  UnixMs pruned_ = 0;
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
  struct Entry {
    RankedMutex<LockRank::BotDraft> turn;
    ClientDraft draft;
  };

 public:
  class Turn {
   public:
    ClientDraft& operator*() const { return entry_->draft; }
    ClientDraft* operator->() const { return &entry_->draft; }

   private:
    friend class ClientDrafts;
    explicit Turn(std::shared_ptr<Entry> entry) : entry_(std::move(entry)), lock_(entry_->turn) {}

    std::shared_ptr<Entry> entry_;
    std::unique_lock<RankedMutex<LockRank::BotDraft>> lock_;
  };

  // Returns the actor's draft, an empty one at first. Waits while another step has it.
  Turn Take(Actor actor);

 private:
  std::mutex mutex_;
  std::map<Actor, std::shared_ptr<Entry>> drafts_;
};

}  // namespace notify::telegram
