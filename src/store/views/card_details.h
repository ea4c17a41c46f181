// What a client's card in a chat tells beside his traffic row.
#pragma once

#include <unordered_map>

#include "db/handle.h"

namespace store {

struct CardDetails {
  bool Enable = false;  // as the operator has set it, and all entries of the client say
  std::vector<std::int64_t> InboundIds;  // ascending
};

// Returns the details by email. Omits clients that are not in the directory.
Result<std::unordered_map<std::string, CardDetails>> GetCardDetails(db::Handle& handle,
                                                                    const std::vector<std::string>& emails);

}  // namespace store
