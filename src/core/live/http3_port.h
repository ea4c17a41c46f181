// The ports of XHTTP over HTTP/3. The core leaves its UDP socket open when such an inbound is removed, so
// that some apps would reach it in place of the next inbound's.
//
//   TRY(CheckHttp3Port(process, next));
//   ...  // remove the inbound that had the port
//   FreeHttp3Port(process, next);
//   ...  // add the next
//
// They do nothing for other inbounds.
#pragma once

#include "core/program/process.h"

namespace core {

// Fails with NeedsRestart if there is such a socket, and this machine keeps the core's sockets from the
// panel.
Result<void> CheckHttp3Port(const Process& core, const InboundConfig& next);

// Takes such a socket out of service.
void FreeHttp3Port(const Process& core, const InboundConfig& next);

}  // namespace core
