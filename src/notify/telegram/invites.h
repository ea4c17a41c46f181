// Invite links, with which a client's owner makes the client his own in the bot.
#pragma once

#include "notify/telegram/actions.h"

namespace notify::telegram {

struct Tools;

// What a link's start parameter holds for a subscription. Returns "" if the id is too long for a link.
std::string EncodeInvite(const std::string& subId);

// How often each user has tried invites. Outlives the bot's restarts. Thread-safe.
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

  std::mutex mutex_;
  std::map<std::int64_t, Window> windows_;
};

// Binds the clients of an invite to the sender of "/start INVITE", and tells him. Returns false if he has
// tried too often.
bool AcceptInvite(const Tools& tools, const CommandCall& call);

}  // namespace notify::telegram
