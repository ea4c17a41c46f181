#include "changes/inbounds/own_server.h"

#include "base/text.h"
#include "core/config/bind_conflicts.h"
#include "model/inbounds/settings.h"
#include "model/protocols/table.h"
#include "servers/amneziawg/tunnel.h"
#include "servers/tuic/server.h"

namespace changes {
namespace {

// Without any certificate an inbound may be stored; it is served once it has one.
Result<void> checkTuic(const Inbound& inbound) {
  servers::tuic::Instance instance{.Listen = inbound.Listen, .Port = inbound.Port};
  instance.Server = TRY(TuicServerOf(SettingsWithoutClients(inbound.Settings.Text)));
  if (instance.Server.Certificate.empty() && instance.Server.PrivateKey.empty()) return {};
  return servers::tuic::CheckInstance(instance);
}

// Checks everything but the port. A server of AmneziaWG takes every address if it can't use the one that is
// set.
Result<void> checkServer(const Inbound& inbound) {
  if (inbound.Protocol == "amneziawg") return {};
  if (inbound.Protocol == "tuic") TRY(checkTuic(inbound));
  TRY(servers::amneziawg::ListenAddress(inbound.Listen));
  return {};
}

Result<void> tryPort(const Inbound& inbound) {
  const net::Ip address = servers::amneziawg::ListenAddress(inbound.Listen).value_or(net::Ip());
  const std::string listen = address.IsUnspecified() ? "" : address.Text();
  return core::TryBind({.Listen = {Quoted(listen)}, .Port = inbound.Port, .Protocol = inbound.Protocol});
}

}  // namespace

Result<void> TryOwnServer(const Inbound& inbound, const Inbound* before, const HoldsPort& holdsPort) {
  if (inbound.NodeID || IsServedByCore(inbound.Protocol)) return {};
  if (!before || checkServer(*before)) TRY(checkServer(inbound));
  const bool staysPut = before && before->Port == inbound.Port;
  return staysPut || holdsPort(inbound.Id, inbound.Port) ? Result<void>() : tryPort(inbound);
}

}  // namespace changes
