// What inbounds speak and who serves them, without their settings, which may be large.
#pragma once

#include <unordered_map>

#include "store/writer.h"

namespace store {

struct InboundPlace {
  std::string Protocol;
  std::optional<std::int64_t> NodeID;  // absent: this panel
};
using InboundPlaces = std::unordered_map<std::int64_t, InboundPlace>;  // by the inbound's id

// An inbound that doesn't exist is left out.
Result<InboundPlaces> FindInboundPlaces(db::Handle& handle, const std::vector<std::int64_t>& inboundIds);

}  // namespace store
