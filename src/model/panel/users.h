// Who may access the panel: users, who log in, and API tokens.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

struct User {
  std::int64_t Id = 0;
  std::string Username;
  std::string Password;  // bcrypt hash
  std::int64_t LoginEpoch = 0;  // changing it invalidates all of the user's sessions

  static constexpr const char* Table = "users";
  static std::span<const Field> Fields();
};

// A credential for the API. The token itself is shown once; only its hash is stored.
struct ApiToken {
  std::int64_t Id = 0;
  std::string Name;
  std::string Token;  // SHA-256 hash
  bool Enabled = true;
  UnixMs CreatedAt = 0;
  std::string Scope;  // "admin", "monitor", "node-sync", "node-admin"
  UnixMs ExpiresAt = 0;  // 0 for never

  static constexpr const char* Table = "api_tokens";
  static std::span<const Field> Fields();
};

// A token as the API returns it.
struct ApiTokenView {
  std::int64_t Id = 0;
  std::string Name;
  std::string Token;  // set only in the response that creates it
  bool Enabled = true;
  std::int64_t CreatedAt = 0;  // in seconds, unlike ApiToken's
  std::string Scope;
  UnixMs ExpiresAt = 0;

  static std::span<const Field> Fields();
};
