// Who may use which command and button.
//
//   const std::vector<Action> actions = {
//       {.Code = "home", .For = Audience::Clients, .Run = [&](const Press& press) { showHome(press); }},
//       {.Code = "client_qr_links", .HasArguments = true, .For = Audience::Owner, .Run = ...},
//       {.Code = "ip_limit_c", .HasArguments = true, .Run = ...},
//   };
//
// A button that has no row here does nothing, so none can lack its check of rights.
#pragma once

#include <functional>
#include <span>

#include "notify/telegram/chat/chat_state.h"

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

// What the data of a pressed button holds: a code and, after a blank each, its arguments.
struct Press {
  const CallbackQuery& Query;
  Actor By;
  std::vector<std::string> Arguments;
  std::string Email;  // all arguments as one text, for codes that take nothing but an email
  ClientDraft* Draft = nullptr;  // for an action with UsesDraft
};

// Owner stands for admins, and for the user to whom the client with that email belongs.
enum class Audience { Admins, Clients, Owner };

struct Action {
  std::string_view Code;
  bool HasArguments = false;
  Audience For = Audience::Admins;
  bool UsesDraft = false;  // holds the actor's draft while it runs
  std::function<void(const Press&)> Run;  // must answer the press
};

struct ActionChoice {
  enum { Run, Refuse, Ignore } Verdict = Ignore;
  const Action* Chosen = nullptr;  // for Run
  std::vector<std::string> Arguments;
  std::string Email;
};

// Finds the action for the data of a button, whoever made that up. Presses that a client may not make are
// ignored, except that another's email is refused, as is what an admin sends and nobody knows.
ActionChoice ChooseAction(std::span<const Action> actions, const std::string& data, Level level,
                          const std::function<bool(const std::string& email)>& owns);

}  // namespace notify::telegram
