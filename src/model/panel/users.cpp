#include "model/panel/users.h"

#include "model/meanings.h"

std::span<const Field> User::Fields() {
  static constexpr Field fields[] = {
      Column<&User::Id>("id", "id"),
      Column<&User::Username>("username", "username"),
      Column<&User::Password>("password", nullptr),
      Column<&User::LoginEpoch>("login_epoch", nullptr),
  };
  return fields;
}

std::span<const Field> ApiToken::Fields() {
  static constexpr Field fields[] = {
      Column<&ApiToken::Id>("id", nullptr),
      Column<&ApiToken::Name>("name", nullptr).Unique(),
      Column<&ApiToken::Token>("token", nullptr).Indexes(),
      Column<&ApiToken::Enabled>("enabled", nullptr),
      Column<&ApiToken::CreatedAt>("created_at", nullptr),
      Column<&ApiToken::Scope>("scope", nullptr),
      Column<&ApiToken::ExpiresAt>("expires_at", nullptr),
  };
  return fields;
}

std::span<const Field> ApiTokenView::Fields() {
  static constexpr Field fields[] = {
      Key<&ApiTokenView::Id>("id"),
      Key<&ApiTokenView::Name>("name"),
      Key<&ApiTokenView::Token>("token").Means("only in the answer that creates it").OmitEmpty(),
      Key<&ApiTokenView::Enabled>("enabled"),
      Key<&ApiTokenView::CreatedAt>("createdAt").Means(InUnixSeconds),
      Key<&ApiTokenView::Scope>("scope").Means("admin, monitor, node-sync or node-admin"),
      Key<&ApiTokenView::ExpiresAt>("expiresAt").Means(InUnixMsOrNever),
  };
  return fields;
}
