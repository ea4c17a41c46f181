// Broadcasts, which are messages of an admin to all clients that have a Telegram user: the bot asks for one,
// shows what it got, and sends it once the admin confirms.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

std::vector<Command> BroadcastCommands(const BroadcastTools& tools);
std::vector<Action> BroadcastActions(const BroadcastTools& tools);

// Takes a message that the bot has asked for. All that follow each other make up the broadcast.
void TakeBroadcastInput(const BroadcastTools& tools, const Message& message, const Actor& by);

// Deletes the message that asks for a text, for an actor who has turned to something else.
void ForgetBroadcastPrompt(const BroadcastTools& tools, const Actor& actor);

}  // namespace notify::telegram
