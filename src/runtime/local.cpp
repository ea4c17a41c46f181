#include "runtime/local.h"

#include "core/api/client.h"
#include "core/assembly/inbound_config.h"
#include "model/protocols.h"
#include "runtime/forms.h"

namespace runtime {

// The core has a relay for many inbounds of the panel's own servers, which lists the clients. It can be
// replaced live.
void Local::letCoreFollow(const Inbound& inbound) {
  if (!RelayPort(inbound.Protocol, inbound.Id)) return;
  core_.SetRelaysChanged();
  core_.MayLack("the clients of a relay");  // what a relay can't follow alone, such as the routing
}

Result<void> Local::applyServer(const Inbound& inbound) {
  letCoreFollow(inbound);
  return apply_(inbound.Protocol, inbound.Id);
}

Result<void> Local::AddInbound(const Context&, const Inbound& inbound) {
  if (!IsServedByCore(inbound.Protocol)) return applyServer(inbound);
  return core_.Live().AddInbound(core::GenXrayInboundConfig(inbound));
}

Result<void> Local::DelInbound(const Context&, const Inbound& inbound) {
  if (!IsServedByCore(inbound.Protocol)) return applyServer(inbound);
  return core_.Live().DelInbound(inbound.Id);
}

Result<void> Local::UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) {
  const bool isCores = IsServedByCore(inbound.Protocol);
  if (!isCores && old.Protocol == inbound.Protocol) return applyServer(inbound);
  if (isCores && IsServedByCore(old.Protocol) && inbound.Enable)
    return core_.Live().ReplaceInbound(core::GenXrayInboundConfig(inbound));
  std::ignore = DelInbound(context, old);  // the inbound may not have been running
  letCoreFollow(inbound);
  return inbound.Enable ? AddInbound(context, inbound) : Result<void>();
}

std::vector<Result<void>> Local::ChangeAccounts(const Context&, const Inbound& inbound,
                                                const std::vector<core::AccountChange>& changes) {
  if (IsServedByCore(inbound.Protocol))
    return core_.Live().ChangeUsers(inbound.Protocol, inbound.Id, changes);
  letCoreFollow(inbound);
  return std::vector<Result<void>>(changes.size());
}

Result<void> Local::AddClient(const Context& context, const Inbound& inbound, const Client& client) {
  if (!client.Enable) return {};
  const SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  const auto account = Accounts(inbound, settings).Of(client);
  return account ? AddAccount(context, inbound, *account) : Result<void>();
}

Result<void> Local::UpdateClient(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                                 const Client& client, UnixMs /*since*/) {
  TRY(DetachClient(context, inbound, oldEmail, 0));
  return AddClient(context, inbound, client);
}

Result<void> Local::DetachClient(const Context& context, const Inbound& inbound, const std::string& email,
                                 UnixMs /*since*/) {
  if (email.empty()) return {};
  const Result<void> removed = RemoveAccount(context, inbound, email);
  return removed || core::IsMissingHandlerErr(removed.error()) ? Result<void>() : removed;
}

}  // namespace runtime
