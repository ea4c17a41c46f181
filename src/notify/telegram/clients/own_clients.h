// What clients see of the panel: the cards of those clients that have the user's Telegram id, their links,
// and the invites with which they get that far. Admins may have clients too.
#pragma once

#include <span>

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// The home screen of a client. A user without clients is told the id that an admin needs.
void ShowOwnClients(const Tools& tools, const Actor& actor);

// Tells a user the Telegram id that an admin needs for adding him.
void AskToAddUser(const Tools& tools, const Actor& actor);

// Like ShowOwnClients, but an admin gets the buttons of his first client.
void ShowUsage(const Tools& tools, const Actor& actor);

std::vector<Action> OwnClientActions(const LinkTools& tools);

// A screen with a client's subscription, share links or QR codes.
struct LinkScreen {
  std::string_view Code;  // of its button, which may name a client

  // Shows a notice in place of the screen if that client has no such links.
  void (*Show)(const LinkTools& tools, const Actor& actor, const NamedClient& client);
};
std::span<const LinkScreen> LinkScreens();

std::vector<Action> LinkActions(const LinkTools& tools);

// An invite is a link with which a client's owner makes the client his own in the bot. Returns what the
// link's start parameter holds for a subscription, or "" if the id is too long for a link.
std::string EncodeInvite(const std::string& subId);

// Binds the clients of an invite to the sender of "/start INVITE", and tells him. Returns false if he has
// tried too often.
bool AcceptInvite(const InviteTools& tools, const CommandCall& call);

}  // namespace notify::telegram
