/*
 * Creates a user with a random name and password if the users table is empty; the caller gets the
 * plain password, the row its hash.
 */
#include "store/panel/first_user.h"

#include "base/hash.h"
#include "base/random.h"
#include "db/record.h"
#include "model/panel/user.h"

namespace store {

Result<std::optional<FirstUser>> EnsureFirstUser(Write& write) {
  if (!TRY(write.Query<std::int64_t>("SELECT id FROM users LIMIT 1")).empty()) return std::nullopt;
  FirstUser first{RandomText(10), RandomText(16)};
  const std::string hash = TRY(HashPassword(first.Password));
  TRY(db::Insert(write, User{.Username = first.Username, .Password = hash}));
  return first;
}

}  // namespace store
