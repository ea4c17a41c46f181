// The file `login-key` beside the database: what the panel signs the cookies of its logins with. It must
// never stand in the database, as every copy of that, such as a backup in a chat, would then be a login.
#pragma once

#include "base/process/environment.h"

namespace host {

// Returns the stored key. Draws a new one if there is none, which ends all logins. If it can't be stored, it
// holds until the process ends, so call this once.
std::string LoadLoginKey(const Environment& environment);

}  // namespace host
