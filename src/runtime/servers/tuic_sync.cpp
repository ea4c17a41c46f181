#include "runtime/servers/tuic_sync.h"

#include "base/logging/logger.h"
#include "store/inbounds/tags.h"

namespace runtime {

Result<std::optional<servers::tuic::Instance>> TuicSync::read(const Inbound& inbound) const {
  auto instance = servers::tuic::InstanceFromInbound(inbound);
  if (!instance) return Fail("invalid settings JSON");
  return *std::move(instance);
}

Result<void> TuicSync::complete(std::vector<servers::tuic::Instance>& instances) const {
  const store::ReservedTags reserved = TRY(store::GetReservedTags(settings_));
  std::erase_if(instances, [&](const servers::tuic::Instance& instance) {
    if (!reserved.contains(instance.Tag)) return false;
    logger::Warning("tuic: skipping inbound {}: tag conflicts with Xray template", instance.Id);
    return true;
  });
  std::ranges::for_each(instances, servers::tuic::LoadCertificate);
  return {};
}

}  // namespace runtime
