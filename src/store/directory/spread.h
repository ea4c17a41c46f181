// A client's shared values are the same on all his inbounds. When a master or a node has sent other ones with
// the settings of one inbound, his other inbounds must follow in the same write.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Gives these clients' entries on all inbounds but `inboundId` the shared values (model/clients/shared.h)
// that the directory has now. Returns the inbounds that have changed, whose nodes the caller marks dirty.
Result<std::vector<Inbound>> SpreadSharedValues(Write& write, std::int64_t inboundId,
                                                const std::vector<std::string>& emails);

}  // namespace store
