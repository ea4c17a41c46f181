// Statements whose answers nobody needs. A server in another place answers each only after a while.
#pragma once

#include "db/handle.h"

namespace db {

// Like Handle::Execute, but within a transaction on PostgreSQL the statement travels together with the next
// one that is waited for, and a failure fails that one. For changes that can't fail but with the server
// itself.
template <class... Args>
Result<void> Send(Handle& handle, const std::string& sql, const Args&... args) {
  TRY(handle.Run(sql, std::array<Value, sizeof...(args)>{Borrow(args)...}, nullptr));
  return {};
}

}  // namespace db
