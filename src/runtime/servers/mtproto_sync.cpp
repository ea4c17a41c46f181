#include "runtime/servers/mtproto_sync.h"

namespace runtime {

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
  logger::WarnIfFailed(applied, "mtproto: resetting quotas failed");
  return applied.has_value();
}

Result<std::optional<servers::mtproto::Instance>> MtprotoSync::read(const Inbound& inbound) const {
  std::vector<std::string> warnings;
  auto instance = servers::mtproto::InstanceFromInbound(inbound, warnings);
  for (const std::string& warning : warnings) logger::Warning("mtproto: inbound {}: {}", inbound.Id, warning);
  return TRY(std::move(instance));
}

}  // namespace runtime
