// The file `first-login` beside the database: a new panel's address, and the name and password of its user.
// The operator can read it until he has logged in or set a password of his own.
#pragma once

#include "base/process/environment.h"
#include "base/result.h"

namespace host {

struct FirstLogin {
  std::string Name;
  std::string Password;
  std::string Address;
};

// Returns what the operator is shown, in the file as on the console.
std::string FormatFirstLogin(const FirstLogin& login);

// Writes the file, which only this user of the machine can read, and returns its path.
Result<std::string> KeepFirstLogin(const Environment& environment, const FirstLogin& login);

// Puts the panel's present address into the file, if there is one. A failure is only logged.
void UpdateFirstLogin(const Environment& environment, const std::string& address);

// Removes the file, if there is one. A failure is only logged.
void RemoveFirstLogin(const Environment& environment);

}  // namespace host
