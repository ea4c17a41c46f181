#include "runtime/servers/tuic_sync.h"

#include "base/logger.h"
#include "store/inbounds/served.h"
#include "store/inbounds/tags.h"

namespace runtime {
namespace {

using servers::tuic::Instance;

// Returns nullopt if the inbound can't be served.
std::optional<Instance> instanceOf(const Inbound& inbound, const store::ReservedTags& reserved) {
  auto instance = servers::tuic::InstanceFromInbound(inbound);
  if (!instance) {
    logger::Warning("tuic: skipping inbound {}: invalid settings JSON", inbound.Id);
    return std::nullopt;
  }
  if (reserved.contains(inbound.Tag)) {
    logger::Warning("tuic: skipping inbound {}: tag conflicts with Xray template", inbound.Id);
    return std::nullopt;
  }
  return *std::move(instance);
}

}  // namespace

Result<std::vector<Instance>> TuicSync::read(std::optional<std::int64_t> inboundId) const {
  std::vector<Instance> instances;
  const std::vector<Inbound> inbounds = TRY(store::GetServedInbounds(database_, "tuic", inboundId));
  if (inbounds.empty()) return instances;
  const store::ReservedTags reserved = TRY(store::GetReservedTags(settings_));
  for (const Inbound& inbound : inbounds)
    if (auto instance = instanceOf(inbound, reserved)) instances.push_back(*std::move(instance));
  TRY(KeepUsableClients<&Instance::Clients>(database_, instances));
  return instances;
}

}  // namespace runtime
