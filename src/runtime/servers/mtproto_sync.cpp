#include "runtime/servers/mtproto_sync.h"

#include "store/inbounds/served.h"

namespace runtime {

using servers::mtproto::Instance;

void MtprotoSync::ResetQuotas(const std::vector<std::string>& emails) {
  if (!emails.empty() && mayReset()) servers_.ResetQuotas(emails);
}

void MtprotoSync::ResetAllQuotas() {
  if (mayReset()) servers_.ResetAllQuotas();
}

// The proxies must know the clients before they can reset them.
bool MtprotoSync::mayReset() {
  if (!servers_.HasRunning()) return false;
  const auto applied = ApplyAll();
  if (!applied) logger::Warning("mtproto: resetting quotas failed: {}", applied.error().Text);
  return applied.has_value();
}

Result<std::vector<Instance>> MtprotoSync::read(std::optional<std::int64_t> inboundId) const {
  std::vector<Instance> instances;
  for (const Inbound& inbound : TRY(store::GetServedInbounds(database_, "mtproto", inboundId))) {
    auto instance = servers::mtproto::InstanceFromInbound(inbound);
    if (instance) instances.push_back(*std::move(instance));
    else logger::Warning("mtproto: skipping inbound {}: {}", inbound.Id, instance.error().Text);
  }
  TRY(KeepUsableClients<&Instance::Secrets>(database_, instances));
  return instances;
}

}  // namespace runtime
