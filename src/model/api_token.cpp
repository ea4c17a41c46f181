#include "model/api_token.h"

std::span<const Field> ApiToken::Fields() {
  static constexpr Field fields[] = {
      Column<&ApiToken::Id>("id", "id"),
      Column<&ApiToken::Name>("name", "name").Unique(),
      Column<&ApiToken::Token>("token", nullptr).Indexes(),
      Column<&ApiToken::Enabled>("enabled", "enabled"),
      Column<&ApiToken::CreatedAt>("created_at", "createdAt"),
      Column<&ApiToken::Scope>("scope", "scope"),
      Column<&ApiToken::ExpiresAt>("expires_at", "expiresAt"),
  };
  return fields;
}
