// The statistics that are loaded with inbounds, completed: every client of an inbound shows its traffic row,
// also when that is filed under another inbound.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Failures are logged and leave the inbounds as they are. The second also tells who each row belongs to.
void BackfillClientStats(db::Handle& handle, std::vector<Inbound>& inbounds);
void EnrichClientStats(db::Handle& handle, std::vector<Inbound>& inbounds);

}  // namespace store
