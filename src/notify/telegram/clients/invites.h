// Invite links, with which a client's owner makes the client his own in the bot.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// What a link's start parameter holds for a subscription. Returns "" if the id is too long for a link.
std::string EncodeInvite(const std::string& subId);

// Binds the clients of an invite to the sender of "/start INVITE", and tells him. Returns false if he has
// tried too often.
bool AcceptInvite(const InviteTools& tools, const CommandCall& call);

}  // namespace notify::telegram
