// The wizard with which an admin adds a client: a card of the draft, with buttons for each of its values.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// Opens the wizard for a client of this inbound. If it is on the actor's screen already, adds the inbound to
// the draft there.
void StartWizard(const WizardTools& tools, const Actor& actor, std::int64_t inboundId);

std::vector<Action> WizardActions(const WizardTools& tools);

// Takes the email, the Telegram id or the comment that the wizard has asked for.
void TakeWizardInput(const WizardTools& tools, const Message& message, const Actor& by, Awaited input);

}  // namespace notify::telegram
