// The wizard with which an admin adds a client: a card of the draft, with buttons for each of its values.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// Opens the wizard for a client of this inbound, or adds the inbound to the draft that the actor has begun.
void StartWizard(const Tools& tools, Actor actor, std::int64_t inboundId);

std::vector<Action> WizardActions(const Tools& tools);

// Takes the email, the Telegram id or the comment that the wizard has asked for.
void TakeWizardInput(const Tools& tools, const Message& message, Awaited input);

}  // namespace notify::telegram
