#include "runtime/local.h"

#include "core/api/client.h"
#include "core/assembly/inbound_config.h"
#include "runtime/forms.h"

namespace runtime {
namespace {

Server serving(const Inbound& inbound) {
  const ProtocolInfo* protocol = FindProtocol(inbound.Protocol);
  return protocol ? protocol->ServedBy : Server::Core;
}

}  // namespace

const ApplyInbound* Local::serverOf(Server server) const {
  switch (server) {
    case Server::Core: return nullptr;
    case Server::Mtproto: return &servers_.Mtproto;
    case Server::AmneziaWG: return &servers_.AmneziaWG;
    case Server::Tuic: return &servers_.Tuic;
  }
  return nullptr;
}

// The core has a relay for each AmneziaWG and TUIC inbound, which lists the clients. It can be replaced live.
void Local::letCoreFollow(Server server) {
  if (server != Server::AmneziaWG && server != Server::Tuic) return;
  core_.SetRelaysChanged();
  core_.MayLack("the clients of a relay");  // what a relay can't follow alone, such as the routing
}

Result<void> Local::AddInbound(const Context&, const Inbound& inbound) {
  const ApplyInbound* apply = serverOf(serving(inbound));
  if (!apply) return core_.AddInbound(core::GenXrayInboundConfig(inbound));
  letCoreFollow(serving(inbound));
  return (*apply)(inbound.Id);
}

Result<void> Local::DelInbound(const Context&, const Inbound& inbound) {
  const ApplyInbound* apply = serverOf(serving(inbound));
  if (!apply) return core_.DelInbound(inbound.Tag);
  letCoreFollow(serving(inbound));
  return (*apply)(inbound.Id);
}

Result<void> Local::UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) {
  const ApplyInbound* apply = serverOf(serving(inbound));
  if (apply && serving(old) == serving(inbound)) {
    letCoreFollow(serving(inbound));
    return (*apply)(inbound.Id);
  }
  if (!apply && serving(old) == Server::Core && inbound.Enable)
    return core_.ReplaceInbound(old.Tag, core::GenXrayInboundConfig(inbound));
  std::ignore = DelInbound(context, old);  // the inbound may not have been running
  letCoreFollow(serving(inbound));
  return inbound.Enable ? AddInbound(context, inbound) : Result<void>();
}

Result<void> Local::AddAccount(const Context&, const Inbound& inbound, const json::object& account) {
  letCoreFollow(serving(inbound));
  return serverOf(serving(inbound)) ? Result<void>() : core_.AddUser(inbound.Protocol, inbound.Tag, account);
}

Result<void> Local::RemoveAccount(const Context&, const Inbound& inbound, const std::string& email) {
  if (!serverOf(serving(inbound))) return core_.RemoveUser(inbound.Tag, email);
  letCoreFollow(serving(inbound));
  return {};
}

Result<void> Local::AddClient(const Context& context, const Inbound& inbound, const Client& client) {
  if (!client.Enable) return {};
  const SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  const auto account = Accounts(inbound, settings).Of(client);
  return account ? AddAccount(context, inbound, *account) : Result<void>();
}

Result<void> Local::UpdateClient(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                                 const Client& client) {
  TRY(DetachClient(context, inbound, oldEmail));
  return AddClient(context, inbound, client);
}

Result<void> Local::DetachClient(const Context& context, const Inbound& inbound, const std::string& email) {
  if (email.empty()) return {};
  const auto removed = RemoveAccount(context, inbound, email);
  return removed || core::IsMissingHandlerErr(removed.error()) ? Result<void>() : removed;
}

}  // namespace runtime
