// How often each user has tried invites. Outlives the bot's restarts. Thread-safe.
#pragma once

#include <map>

#include "base/threads/guarded.h"
#include "base/threads/ranked_mutex.h"
#include "base/time/time.h"

namespace notify::telegram {

class InviteAttempts {
 public:
  // Held while an invite is taken up, so that the first of two users gets it.
  RankedMutex<LockRank::BotDraft> Claiming;

  static constexpr int Most = 5;  // within an hour from the first

  // Returns how many attempts the user has made in this hour, with this one.
  int Add(std::int64_t user, UnixMs now);

 private:
  struct Window {
    UnixMs begin = 0;
    int count = 0;
  };

  Guarded<std::map<std::int64_t, Window>> windows_;
};

}  // namespace notify::telegram
