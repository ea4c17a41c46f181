#include "runtime/servers/tuic_sync.h"

#include "store/inbounds/tags.h"

namespace runtime {

Result<std::optional<servers::tuic::Instance>> TuicSync::read(const Inbound& inbound) const {
  return TRY(servers::tuic::InstanceFromInbound(inbound));
}

Result<void> TuicSync::complete(std::vector<servers::tuic::Instance>& instances) const {
  const store::ReservedTags reserved = TRY(store::GetReservedTags(settings_));
  // An inbound whose tag the core's template uses has no relay. InjectRelays tells the pages.
  std::erase_if(instances, [&](const auto& instance) { return reserved.contains(instance.Tag); });
  std::ranges::for_each(instances, servers::tuic::LoadCertificate);
  return {};
}

}  // namespace runtime
