#include "runtime/servers/tuic_sync.h"

#include "base/logger.h"
#include "store/inbounds/served.h"
#include "store/inbounds/tags.h"

namespace runtime {
namespace {

using servers::tuic::Instance;

std::optional<Instance> instanceOf(const Inbound& inbound) {
  auto instance = servers::tuic::InstanceFromInbound(inbound);
  if (instance) return *std::move(instance);
  logger::Warning("tuic: skipping inbound {}: invalid settings JSON", inbound.Id);
  return std::nullopt;
}

}  // namespace

Result<std::vector<Instance>> TuicSync::read(std::optional<std::int64_t> inboundId) const {
  const std::vector<Inbound> inbounds = TRY(store::GetServedInbounds(database_, "tuic", inboundId));
  if (!inboundId) known_.ForgetAllBut(inbounds);
  std::vector<Instance> instances = known_.ReadAll(inbounds, instanceOf);
  if (instances.empty()) return instances;
  const store::ReservedTags reserved = TRY(store::GetReservedTags(settings_));
  std::erase_if(instances, [&](const Instance& instance) {
    if (!reserved.contains(instance.Tag)) return false;
    logger::Warning("tuic: skipping inbound {}: tag conflicts with Xray template", instance.Id);
    return true;
  });
  TRY(KeepUsableClients<&Instance::Clients>(database_, instances));
  std::ranges::for_each(instances, servers::tuic::LoadCertificate);
  return instances;
}

}  // namespace runtime
