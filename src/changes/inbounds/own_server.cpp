#include "changes/inbounds/own_server.h"

#include "base/text/text.h"
#include "core/config/bind_conflicts.h"
#include "model/inbounds/settings.h"
#include "model/ports.h"
#include "model/protocols.h"
#include "servers/amneziawg/tunnel.h"
#include "servers/tuic/server.h"

namespace changes {
namespace {

// Without any certificate an inbound may be stored; it is served once it has one.
Result<void> checkTuic(const Inbound& inbound) {
  servers::tuic::Instance instance{.Listen = inbound.Listen, .Port = inbound.Port};
  instance.Server = TRY(TuicServerOf(SettingsWithoutClients(inbound.Settings.Text)));
  if (instance.Server.Certificate.empty() && instance.Server.PrivateKey.empty()) return {};
  const auto checked = servers::tuic::CheckInstance(instance);
  return checked ? checked : FailAt({"certificate"}, checked.error());
}

// Checks everything but whether the port is free. A server of AmneziaWG takes every address if it can't use
// the one that is set.
Result<void> checkServer(const Inbound& inbound) {
  if (inbound.Port == 0)
    return FailAt({"port", "required"}, "{}: the inbound needs a port", inbound.Protocol);
  if (inbound.Protocol == "amneziawg") return {};
  if (inbound.Protocol == "tuic") TRY(checkTuic(inbound));
  TRY(servers::amneziawg::ListenAddress(inbound.Listen));
  return {};
}

// Returns "" for every address.
std::string listenOf(const Inbound& inbound) {
  const net::Ip address = servers::amneziawg::ListenAddress(inbound.Listen).value_or(net::Ip());
  return address.IsUnspecified() ? "" : address.Text();
}

Result<void> tryPort(const Inbound& inbound) {
  return core::TryBind(
      {.Listen = {Quoted(listenOf(inbound))}, .Port = inbound.Port, .Protocol = inbound.Protocol});
}

// Whether the former server has a socket that would be in the way of the new one's, on the same port. The
// core's sockets never are.
bool sharesSocket(const Inbound& inbound, const Inbound& before) {
  return !IsServedByCore(before.Protocol) &&
         (InboundTransports(before.Protocol, {}, {}) & InboundTransports(inbound.Protocol, {}, {})) &&
         ListenOverlaps({listenOf(before)}, {listenOf(inbound)});
}

}  // namespace

Result<void> TryOwnServer(const Inbound& inbound, const Inbound* before, const HoldsPort& holdsPort) {
  if (inbound.NodeID || IsServedByCore(inbound.Protocol)) return {};
  if (!before || checkServer(*before)) TRY(checkServer(inbound));
  const bool isHeld = before && before->Port == inbound.Port ? sharesSocket(inbound, *before)
                                                             : holdsPort(inbound.Id, inbound.Port);
  return isHeld ? Result<void>() : tryPort(inbound);
}

}  // namespace changes
