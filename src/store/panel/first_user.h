// The user of a new panel.
#pragma once

#include <optional>

#include "store/writer.h"

namespace store {

struct FirstUser {
  std::string Username;
  std::string Password;  // to be shown once and logged nowhere; only its hash is stored
};

// Makes a user with a random name and password when there is none.
Result<std::optional<FirstUser>> EnsureFirstUser(Write& write);

}  // namespace store
