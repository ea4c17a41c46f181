// When each client's subscription was last fetched.
#pragma once

#include <unordered_map>

#include "store/writer.h"

namespace store {

// Sets the time in the traffic rows of all clients with these subscription ids.
Result<void> SetLastSubFetches(Write& write, const std::unordered_map<std::string, UnixMs>& timesBySubId);

}  // namespace store
