#include "runtime/servers/mtproto_sync.h"

#include "store/inbounds/served.h"

namespace runtime {

using servers::mtproto::Instance;

namespace {

std::optional<Instance> instanceOf(const Inbound& inbound) {
  std::vector<std::string> warnings;
  auto instance = servers::mtproto::InstanceFromInbound(inbound, warnings);
  for (const std::string& warning : warnings) logger::Warning("mtproto: inbound {}: {}", inbound.Id, warning);
  if (instance) return *std::move(instance);
  logger::Warning("mtproto: skipping inbound {}: {}", inbound.Id, instance.error().Text);
  return std::nullopt;
}

}  // namespace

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
  const std::vector<Inbound> inbounds = TRY(store::GetServedInbounds(database_, "mtproto", inboundId));
  if (!inboundId) known_.ForgetAllBut(inbounds);
  std::vector<Instance> instances = known_.ReadAll(inbounds, instanceOf);
  TRY(KeepUsableClients<&Instance::Secrets>(database_, instances));
  return instances;
}

}  // namespace runtime
