// What a client's card tells beside its traffic row.
#pragma once

#include <unordered_map>

#include "db/handle.h"

namespace store {

struct ClientState {
  bool Enable = false;  // as the operator has set it, and all its entries say
  std::vector<std::int64_t> InboundIds;  // ascending
};
using ClientStates = std::unordered_map<std::string, ClientState>;  // by email

// Omits emails that are not in the directory.
Result<ClientStates> GetClientStates(db::Handle& handle, const std::vector<std::string>& emails);

}  // namespace store
