// Who may use which command and button.
//
//   const std::vector<Action> actions = {
//       {.Code = "home", .Least = Level::Client, .Run = [&](const Press& press) { showHome(press); }},
//       {.Code = "client_qr_links", .Least = Level::Client, .NamesClient = true, .Run = ...},
//       {.Code = "ip_limit_c", .HasArguments = true, .NamesClient = true, .Change = ..., .Show = ...},
//   };
//
// A button that has no row here does nothing, so none can lack its check of rights. One with a Change acts
// once: its data ends with the state for which it was made, "ip_limit_c /7 3 #9f3c01ab", and a press that
// comes too late only shows the card anew.
#pragma once

#include <functional>
#include <span>

#include "notify/telegram/chat/chat_state.h"
#include "notify/telegram/memory/card_states.h"
#include "store/directory/rows.h"

namespace notify::telegram {

struct CommandCall {
  const Message& Source;
  Actor By;
  std::vector<std::string> Arguments;
};

struct Command {
  std::string_view Name;  // without the slash
  Level Least = Level::Admin;
  std::function<void(const CommandCall&)> Run;
};

// A client as buttons name him: a message stays for years, and he may get another email meanwhile.
struct NamedClient {
  std::int64_t Id = 0;  // of his traffic row
  std::string Email;
  std::string Values = "";  // all that admins change with buttons

  Subject AsSubject() const { return {std::to_string(Id), Values}; }
};

// Names the client with this traffic row in the data of a button: "/17". Buttons of earlier versions hold an
// email in its place, which has no slash, so they find nobody, even if a client is called "17".
std::string ClientWord(std::int64_t id);

// Returns the id in such a word.
std::optional<std::int64_t> IdInClientWord(std::string_view word);

// What the data of a pressed button holds: a code and, after a blank each, its arguments.
struct Press {
  const CallbackQuery& Query;
  Actor By;
  std::vector<std::string> Arguments;
  NamedClient Client;  // for an action with NamesClient
  ClientDraft* Draft = nullptr;  // for an action with UsesDraft
};

struct Action {
  std::string_view Code;
  bool HasArguments = false;
  Level Least = Level::Admin;
  bool NamesClient = false;  // by his word in front of the arguments; for whoever is no admin, one of his own
  bool UsesDraft = false;  // holds the actor's draft while it runs
  std::function<void(const Press&)> Run = {};  // must answer the press

  // In place of Run, for a button that changes something. Change returns the text that answers the press, and
  // Show the next card. After a failure, the button can be pressed again.
  std::function<Result<std::string>(const Press&)> Change = {};
  std::function<void(const Press&)> Show = {};
};

struct ActionChoice {
  const Action* Chosen = nullptr;
  std::vector<std::string> Arguments;  // with a client's word
  std::string State;  // for which the button was made; "" for none
};

// Finds the action for the data of a button, whoever made that up. Chooses none if nobody knows the data, or
// if it isn't for this level.
ActionChoice ChooseAction(std::span<const Action> actions, const std::string& data, Level level);

// Whether a client of the panel has this Telegram id.
bool IsClient(db::Handle& database, std::int64_t user);

// Returns the client with this traffic row. Returns nullopt if there is none any more, or none of the actor's
// own if that is no admin.
std::optional<NamedClient> FindClient(db::Handle& database, const Actor& by, std::int64_t id);

}  // namespace notify::telegram
