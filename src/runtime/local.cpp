#include "runtime/local.h"

#include "core/api/client.h"
#include "core/assembly/inbound_config.h"
#include "core/assembly/relays.h"
#include "model/protocols.h"
#include "runtime/forms.h"

namespace runtime {

bool Local::hasRelay(const Inbound& inbound) const {
  return RelayPort(inbound.Protocol, inbound.Id) && core_.Live().HasInbound(inbound.Id);
}

// The clients of a relay follow with those of its server (servers/sync.h), and all else with a comparison.
Result<void> Local::applyServer(const Inbound& inbound) {
  const bool needsRelay = inbound.Enable && core::NeedsRelay(inbound);
  const bool isThere = hasRelay(inbound);
  if (needsRelay && !isThere) core_.MayLack("the relay of inbound " + inbound.Tag, core::Haste::AtOnce);
  else if (needsRelay != isThere || !core::OwnAddressesOf(inbound).empty())
    core_.MayLack("what has changed with inbound " + inbound.Tag);
  return apply_(inbound.Protocol, inbound.Id);
}

Result<void> Local::AddInbound(const Context&, const Inbound& inbound) {
  if (!IsServedByCore(inbound.Protocol)) return applyServer(inbound);
  return core_.Live().AddInbound(core::GenXrayInboundConfig(inbound));
}

Result<void> Local::DelInbound(const Context&, const Inbound& inbound) {
  if (IsServedByCore(inbound.Protocol)) return core_.Live().DelInbound(inbound.Id);
  const Result<void> stopped = apply_(inbound.Protocol, inbound.Id);
  if (hasRelay(inbound)) std::ignore = core_.Live().DelInbound(inbound.Id);
  return stopped;
}

Result<void> Local::UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) {
  const bool isCores = IsServedByCore(inbound.Protocol);
  if (!isCores && old.Protocol == inbound.Protocol) return applyServer(inbound);
  if (isCores && IsServedByCore(old.Protocol) && inbound.Enable)
    return core_.Live().ReplaceInbound(core::GenXrayInboundConfig(inbound));
  std::ignore = DelInbound(context, old);  // the inbound may not have been running
  return inbound.Enable ? AddInbound(context, inbound) : Result<void>();
}

std::vector<Result<void>> Local::ChangeAccounts(const Context&, const Inbound& inbound,
                                                const std::vector<core::AccountChange>& changes) {
  if (IsServedByCore(inbound.Protocol))
    return core_.Live().ChangeUsers(inbound.Protocol, inbound.Id, changes);
  return std::vector<Result<void>>(changes.size());
}

Result<void> Local::AddClient(const Context& context, const Inbound& inbound, const Client& client) {
  if (!client.Enable) return {};
  const SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  const auto account = Accounts(inbound, settings).Of(client);
  return account ? AddAccount(context, inbound, *account) : Result<void>();
}

Result<void> Local::UpdateClient(const Context& context, const Inbound& inbound, const Client& before,
                                 const Client& client) {
  TRY(DetachClient(context, inbound, before));
  return AddClient(context, inbound, client);
}

Result<void> Local::DetachClient(const Context& context, const Inbound& inbound, const Client& client) {
  if (client.Email.empty()) return {};
  const Result<void> removed = RemoveAccount(context, inbound, client.Email);
  return removed || core::IsMissingHandlerErr(removed.error()) ? Result<void>() : removed;
}

}  // namespace runtime
