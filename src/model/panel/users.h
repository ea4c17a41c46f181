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

// A key to the API. The token itself is shown once and never stored.
struct ApiToken {
  std::int64_t Id = 0;
  std::string Name;
  std::string Token;  // SHA-256
  bool Enabled = true;
  UnixMs CreatedAt = 0;
  std::string Scope;  // "admin", "monitor", "node-sync", "node-admin"
  UnixMs ExpiresAt = 0;  // 0 for never

  static constexpr const char* Table = "api_tokens";
  static std::span<const Field> Fields();
};

bool IsNodeSyncApiScope(std::string_view scope);

// What the panel shows of a token.
struct ApiTokenView {
  std::int64_t Id = 0;
  std::string Name;
  std::string Token;  // only right after it was made
  bool Enabled = true;
  std::int64_t CreatedAt = 0;  // in seconds
  std::string Scope;
  UnixMs ExpiresAt = 0;

  static std::span<const Field> Fields();
};
