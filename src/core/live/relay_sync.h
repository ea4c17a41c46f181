// Keeps the relays of the running core, and the gates through which the protocol servers reach them, in step
// with the configuration.
#pragma once

#include "core/live/relays.h"

namespace core {

class RelaySync final : public ServerRelays {
 public:
  // The gates and the loader must outlive it. `patience` bounds each call of Publish.
  RelaySync(servers::RelayGates& gates, Loader& loader,
            std::chrono::milliseconds patience = std::chrono::seconds(10))
      : gates_(gates), loader_(loader), patience_(patience) {}

  void SetNames(const std::shared_ptr<const Names>& names) override;
  void Invalidate(const Config& config) override;
  Result<void> Publish(const Config& config) override;
  Result<void> Prepare(const Config& config, const RelayChanges& changes) override;
  Result<void> Repair(const Config& config, CoreApi& api) override;
  bool RequiresOrdinaryRemoval(const Config& running, const RelayChanges& changes) override;
  std::unique_ptr<StagedRelays> Stage(CoreApi& api, const Config& running, const Config& next,
                                      const RelayChanges& changes) override;

 private:
  Result<void> publish(const Context& context, const InboundConfig& relay) const;
  RelayChanges brokenRelays(const Config& config);

  servers::RelayGates& gates_;
  Loader& loader_;
  const std::chrono::milliseconds patience_;
  BuiltRelays built_;
};

}  // namespace core
