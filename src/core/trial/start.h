// Starts a throw-away core, for the faults that only a start shows.
#pragma once

#include "core/api/client.h"
#include "core/config/document.h"
#include "core/program/process.h"

namespace core {

// Runs a core with only these inbounds, and the variables and the section "fakedns" of `config`, until it has
// come up. It passes no traffic on and logs nothing. Fails with the core's last words if it exits, and also
// if it can't be run.
//
// It binds the inbounds' real ports, and would take connections from a running core that has them too.
Result<void> TryStart(const Environment& environment, const Config& config,
                      std::span<const InboundConfig> inbounds);

// Waits until a core that was just started answers on its API or exits, but no longer than 5 s.
void AwaitAnswer(CoreApi& api, const std::function<bool()>& isRunning);

}  // namespace core
