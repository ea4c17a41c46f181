// Long lists of inbounds and clients, which admins browse in Telegram's inline mode: a button types a search,
// the bot answers it with results, and the chosen one arrives as a message such as "cl:anna".
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// A button that types this search, or one that tells how to turn the inline mode on.
ButtonRow SearchRow(const Tools& tools, const std::string& search, std::string_view label);

// "cl [INBOUND] TEXT" finds clients, "add TEXT" inbounds that get a new client, and any other text inbounds.
// Only admins find anything.
void AnswerSearch(const Tools& tools, const InlineQuery& query, Level level);

// Handles a chosen result. Returns false if the text is none. Who may not open it gets no answer.
bool TakeMarker(const WizardTools& tools, const Message& message, const Actor& by);

// The screens from which clients are searched.
std::vector<Action> SearchActions(const Tools& tools);

}  // namespace notify::telegram
