// The hidden ways into the core that the TUIC servers use, as far as restarts and live changes touch them.
//
// The core control calls these while it holds its restart lock, one after the other. This class knows of no
// relays; the one that the panel hands in does.
#pragma once

#include <memory>
#include <optional>

#include "core/api/client.h"
#include "core/config/document.h"

namespace core {

struct InboundReplacement {
  std::optional<InboundConfig> Previous;  // absent for a new relay
  std::optional<InboundConfig> Next;  // absent for one that goes
};
using RelayChanges = std::vector<InboundReplacement>;

// Relays that were exchanged in the running core. Their servers wait until it is destroyed.
class StagedTuicRelays {
 public:
  virtual ~StagedTuicRelays() = default;

  // What the core will run: the new configuration with every relay that couldn't be exchanged as it was.
  Config Effective;
  Result<void> Failures;  // of those

  virtual Result<void> Rollback(CoreApi&) { return {}; }
};

class TuicRelays {
 public:
  virtual ~TuicRelays() = default;

  // Before a core is stopped or started: nobody uses its relays from now on.
  virtual void Invalidate(const Config&) {}
  // After it was started: waits until they answer, at most 10 s.
  virtual Result<void> Publish(const Config&) { return {}; }
  // While it runs: exchanges those that don't answer.
  virtual Result<void> Repair(const Config&, CoreApi&) { return {}; }

  // A new relay would take the place of an ordinary inbound.
  virtual bool RequiresOrdinaryRemoval(const Config& /*running*/, const RelayChanges&) { return false; }
  virtual std::unique_ptr<StagedTuicRelays> Stage(CoreApi&, const Config& /*running*/, const Config& next,
                                                  const RelayChanges&) {
    auto staged = std::make_unique<StagedTuicRelays>();
    staged->Effective = next;
    return staged;
  }
};

}  // namespace core
