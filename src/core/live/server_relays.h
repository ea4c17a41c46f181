// The interface through which restarts and live changes of the core coordinate with the relays of TUIC and
// AmneziaWG inbounds and their servers.
//
// XrayService never makes two of these calls at once, except for Invalidate. The base classes do nothing,
// which suits a panel without such servers.
#pragma once

#include <memory>
#include <optional>

#include "core/api/client.h"
#include "core/config/document.h"

namespace core {

struct InboundReplacement {
  std::optional<InboundConfig> Previous;  // nullopt for a new relay
  std::optional<InboundConfig> Next;  // nullopt for a removed relay
};
using RelayChanges = std::vector<InboundReplacement>;

// The result of replacing relays in the running core. Their servers wait until it is destroyed.
class StagedRelays {
 public:
  virtual ~StagedRelays() = default;

  // The new configuration, except that each relay that couldn't be replaced keeps its old form.
  Config Effective;

  Result<void> Failures;  // why those relays couldn't be replaced

  // Restores the previous relays in the core.
  virtual Result<void> Rollback(CoreApi&) { return {}; }
};

class ServerRelays {
 public:
  virtual ~ServerRelays() = default;

  // Tells the names of the clients' accounts. Called for each core, and again when emails may have changed.
  virtual void SetNames(const std::shared_ptr<const Names>&) {}

  // Called before a core is stopped or started, and on any thread when it has crashed. The relays in the
  // configuration must not be used from then on.
  virtual void Invalidate(const Config&) {}

  // Called after a core has started. Waits up to 10 s for its relays to respond.
  virtual Result<void> Publish(const Config&) { return {}; }

  // Called before Repair and Stage, which must not run the loader: the moment to convert what they may add to
  // the core. `changes` is empty before Repair.
  virtual Result<void> Prepare(const Config& /*next*/, const RelayChanges&) { return {}; }

  // Replaces the relays of the running core that don't respond.
  virtual Result<void> Repair(const Config&, CoreApi&) { return {}; }

  // Whether a new relay would displace an ordinary inbound, which takes a restart.
  virtual bool RequiresOrdinaryRemoval(const Config& /*running*/, const RelayChanges&) { return false; }

  // Applies the relay changes to the running core, ahead of the other live changes.
  virtual std::unique_ptr<StagedRelays> Stage(CoreApi&, const Config& /*running*/, const Config& next,
                                              const RelayChanges&) {
    auto staged = std::make_unique<StagedRelays>();
    staged->Effective = next;
    return staged;
  }
};

}  // namespace core
