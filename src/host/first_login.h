// The file `first-login` beside the database: a new panel's address, and the name and password of its user.
// The operator can read it until he has logged in.
#pragma once

#include "base/environment.h"
#include "base/result.h"

namespace host {

// Writes the file, which only this user of the machine can read.
Result<void> KeepFirstLogin(const Environment& environment, const std::string& login);

// Removes the file, if there is one. A failure is only logged.
void RemoveFirstLogin(const Environment& environment);

}  // namespace host
