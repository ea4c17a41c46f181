// What admins see of one client, and what they change with its buttons. A client that is gone gets a notice
// in place of its screen.
#pragma once

#include <span>

#include "model/traffic/calendar.h"
#include "model/traffic/client.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// The client's card with the buttons that change it.
void ShowClient(const Tools& tools, const Recipient& chat, const std::string& email);
ButtonRows ClientRows(const Texts& texts, std::int64_t id);

// The client's card above the buttons of one question.
void ShowQuestion(const Tools& tools, const Recipient& chat, const std::string& email, ButtonRows rows);

// The addresses from which the client has connected.
void ShowAddresses(const Tools& tools, const Recipient& chat, const NamedClient& client);

void ShowTelegramUser(const Tools& tools, const Recipient& chat, const NamedClient& client);
void ShowInvite(const Tools& tools, const Recipient& chat, const NamedClient& client);

// Lets the admin pick a user for the client in place of his keyboard. The answer goes to TakePickedUsers.
void AskForTelegramUser(const Tools& tools, const Recipient& chat, const NamedClient& client);
void TakePickedUsers(const ClientTools& tools, const Message& message, const Actor& by);

// Buttons for choosing one of the clients. They send the code and the client's id. Leaves out clients for
// which Telegram has no room.
ButtonRows ClientButtons(std::string_view code, std::span<const ClientTraffic> clients, std::size_t columns);

Button ClientCardButton(const Texts& texts, std::int64_t id);

// The email, and a title below it.
Html ClientHeading(const std::string& email, const std::string& title = "");

// The buttons that change a client.
std::vector<Action> ClientActions(const ClientTools& tools);

// Returns a client's expiry after `days` more days, or 0 (never) if `days` is 0. Without an expiry, or with
// one that has passed, the days begin with his next use.
UnixMs ExtendExpiry(UnixMs current, std::int64_t days, UnixMs now, const Calendar& calendar);

}  // namespace notify::telegram
