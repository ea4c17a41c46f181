// Keeps connections from going round in circles through this server, which would use up the core's sockets.
#pragma once

#include "core/assembly/draft.h"
#include "net/own_hosts.h"
#include "store/views/core_data.h"

namespace core {

// Leaves out the inbounds that send strangers back to themselves, and the outbounds whose connections come
// back to this server and leave it the same way again. The draft notes them with their reasons. Call it when
// the inbounds and outbounds are complete, but for the panel's own.
void BreakCircles(Draft& draft, const store::CoreData& data, net::OwnHosts& hosts);

}  // namespace core
