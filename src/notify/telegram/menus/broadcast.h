// With which an admin composes a message to all clients that have a Telegram user: the bot asks for it, shows
// what it got, and sends it once the admin confirms.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

std::vector<Command> BroadcastCommands(const Tools& tools);
std::vector<Action> BroadcastActions(const Tools& tools);

// Takes the message that the bot has asked for.
void TakeBroadcastInput(const Tools& tools, const Message& message);

// Deletes the message that asks for a text, for an actor who has turned to something else.
void ForgetBroadcastPrompt(const Tools& tools, Actor actor);

}  // namespace notify::telegram
