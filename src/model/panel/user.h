// A person who may log in to the panel.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct User {
  std::int64_t Id = 0;
  std::string Username;
  std::string Password;  // bcrypt
  std::int64_t LoginEpoch = 0;  // a change ends every session of the user

  static constexpr const char* Table = "users";
  static std::span<const Field> Fields();
};
