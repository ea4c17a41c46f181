// What is left of the panel while its database is damaged: the core, which serves the clients of its last
// configuration. Nobody's traffic counts then, and nobody's access ends.
#pragma once

#include "app/signals.h"
#include "base/environment.h"
#include "base/result.h"

namespace app {

// Runs the core from its file until a signal comes, and returns that one. Fails if the core has never run.
Result<Signals::Signal> RunCoreAlone(const Environment& environment, Signals& signals);

}  // namespace app
