#include "model/panel/user.h"

std::span<const Field> User::Fields() {
  static constexpr Field fields[] = {
      Column<&User::Id>("id", "id"),
      Column<&User::Username>("username", "username"),
      Column<&User::Password>("password", nullptr),
      Column<&User::LoginEpoch>("login_epoch", nullptr),
  };
  return fields;
}
