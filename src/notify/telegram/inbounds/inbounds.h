// The inbounds as admins see them, the searches that lead to them and their clients, and the wizard that adds
// a client: a card of the draft, with buttons for each of its values.
#pragma once

#include "notify/telegram/frame/tools.h"
#include "store/views/overview.h"

namespace notify::telegram {

// For "/inbound TEXT": the inbounds whose remark contains the text, each with the cards of its clients.
void FindInbounds(const Tools& tools, const Recipient& chat, const std::string& text);

void ShowInbounds(const Tools& tools, const Recipient& chat);

// Returns nullopt if there is no such inbound.
std::optional<store::InboundOverview> FindInbound(const Tools& tools, std::int64_t id);

// The inbound's lines in a message. `middle` stands between the traffic and the expiry.
Html DescribeInbound(const Texts& texts, const store::InboundOverview& inbound, const Html& middle = {});

std::vector<Action> InboundActions(const Tools& tools);

// A button that types this search, or one that tells how to turn the inline mode on.
ButtonRow SearchRow(const Tools& tools, const std::string& search, std::string_view label);

// "cl [INBOUND] TEXT" finds clients, "add TEXT" inbounds that get a new client, and any other text inbounds.
// Only admins find anything.
void AnswerSearch(const Tools& tools, const InlineQuery& query, Level level);

// Handles a chosen result. Returns false if the text is none. Who may not open it gets no answer.
bool TakeMarker(const WizardTools& tools, const Message& message, const Actor& by);

// The screens from which clients are searched.
std::vector<Action> SearchActions(const Tools& tools);

// Opens the wizard for a client of this inbound. If it is on the actor's screen already, adds the inbound to
// the draft there.
void StartWizard(const WizardTools& tools, const Actor& actor, std::int64_t inboundId);

std::vector<Action> WizardActions(const WizardTools& tools);

// Takes the email, the Telegram id or the comment that the wizard has asked for.
void TakeWizardInput(const WizardTools& tools, const Message& message, const Actor& by, Awaited input);

}  // namespace notify::telegram
