// For a write that has stored what somebody else says about clients in the settings of one inbound.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Gives these clients' entries on their other inbounds the shared values (model/clients/shared.h) that the
// directory has now. Returns the inbounds that have changed, whose nodes the caller marks dirty.
Result<std::vector<Inbound>> SpreadSharedValues(Write& write, std::int64_t inboundId,
                                                const std::vector<std::string>& emails);

}  // namespace store
