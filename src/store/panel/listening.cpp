/*
 * Checks whether an HTTP server of the panel could take an address and port, first against the
 * configuration and then against the system. ListenersOf builds the candidates from the settings;
 * CheckListener passes one through checkInbounds, checkServersOfInbounds and checkTemplate, which
 * each end at the first conflict through taken. Only when these find nothing does it try to
 * listen, and if that fails, it works out which setting to blame.
 */
#include "store/panel/listening.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/protocols/tunnel_clients.h"
#include "net/listen_trial.h"

namespace store {
namespace {

// The inbound with this tag has the port.
template <class... Args>
tl::unexpected<Error> taken(const WantedListener& wanted, std::string_view tag,
                            fmt::format_string<std::string_view&, Args...> how, Args&&... args) {
  return FailAt({KeyOf(wanted.Settings[0]), "taken", std::string(tag)},
                "the {} server can't listen on port {}: {}", wanted.Server, wanted.Port,
                fmt::format(how, tag, std::forward<Args>(args)...));
}

// JSON that can't be parsed counts as null here, so the inbound is still judged by its protocol
// and address. An inbound without TCP doesn't conflict, since TCP and UDP ports are separate.
bool listensThere(const Inbound& inbound, const WantedListener& wanted) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(json::value());
  const json::value settings = ParseJson(inbound.Settings.Text).value_or(json::value());
  return InboundTransports(inbound.Protocol, stream, settings) & Tcp &&
         ListenOverlaps({wanted.Listen}, {inbound.Listen, StreamV6Only(stream)});
}

Result<void> checkInbounds(db::Handle& handle, const WantedListener& wanted) {
  // Rows with a node_id are left out: they belong to nodes, not to this machine's core.
  const char* atThisPort = "WHERE enable AND node_id IS NULL AND port = ?";
  for (const Inbound& inbound : TRY(db::Find<Inbound>(handle, atThisPort, wanted.Port)))
    if (listensThere(inbound, wanted)) return taken(wanted, inbound.Tag, "inbound {} holds it");
  return {};
}

// Looks at the relays of inbounds that the panel's own servers serve, and at the ports that AmneziaWG
// inbounds forward.
Result<void> checkServersOfInbounds(db::Handle& handle, const WantedListener& wanted) {
  const std::string served = "WHERE enable AND node_id IS NULL AND " + db::In(handle, "protocol");
  for (const Inbound& inbound : TRY(db::Find<Inbound>(handle, served, db::List(RelayedProtocols())))) {
    const json::value settings = ParseJson(inbound.Settings.Text, OneBlock()).value_or(nullptr);
    const bool hasRelay = !RunsInKernel(inbound.Protocol, settings);
    if (hasRelay && RelayPort(inbound.Protocol, inbound.Id) == wanted.Port &&
        ListenOverlaps({wanted.Listen}, {"127.0.0.1"}))
      return taken(wanted, inbound.Tag, "inbound {} has its relay there");
    // A forwarded port conflicts whatever address the server wants, so there is no ListenOverlaps
    // here.
    const bool forwards = inbound.Protocol == "amneziawg";
    if (const json::value* client = forwards ? FindPortForwarder(settings, wanted.Port) : nullptr)
      return taken(wanted, inbound.Tag, "inbound {} forwards it to its client {}",
                   FindText(*client, "email"));
  }
  return {};
}

// The core's own inbounds, such as the one of its API.
Result<void> checkTemplate(const Settings& settings, const WantedListener& wanted) {
  const json::value config = ParseJson(TRY(settings.GetXrayConfigTemplate())).value_or(nullptr);
  for (const json::value& inbound : Elements(config, "inbounds"))
    if (PositiveInteger(inbound, "port") == wanted.Port &&
        ListenOverlaps({wanted.Listen}, {std::string(FindText(inbound, "listen"))}))
      return taken(wanted, FindText(inbound, "tag"), "inbound {} of the core's template holds it");
  return {};
}

}  // namespace

std::vector<WantedListener> ListenersOf(const AllSetting& settings, std::int64_t panelPort) {
  using S = AllSetting;
  // CheckListener blames Settings[0] for the port and Settings[1] for the address, so their order
  // matters.
  std::vector<WantedListener> listeners{
      {"panel", Trim(settings.WebListen), panelPort, {&S::WebPort, &S::WebListen}}};
  if (settings.SubEnable)
    listeners.push_back({"subscription",
                         Trim(settings.SubListen),
                         settings.SubPort,
                         {&S::SubPort, &S::SubListen, &S::SubEnable}});
  return listeners;
}

Result<void> CheckListener(db::Handle& handle, const Settings& settings, const WantedListener& wanted,
                           const std::function<bool(std::int64_t port)>& holdsPort) {
  // A core that is stopped now will want its ports back.
  TRY(checkInbounds(handle, wanted));
  TRY(checkServersOfInbounds(handle, wanted));
  TRY(checkTemplate(settings, wanted));
  Result<void> tried = net::TryListen(wanted.Listen, wanted.Port);
  // If the panel itself has the port, a failure to take it proves nothing. Port 0 lets the system
  // choose a free one, so the second attempt tests just the address.
  if (!tried && holdsPort && holdsPort(wanted.Port)) tried = net::TryListen(wanted.Listen, 0);
  if (tried) return {};
  Fault fault{KeyOf(wanted.Settings[0])};
  if (tried.error().Is(net::PortBusy)) fault.Rule = "busy";
  else if (!net::TryListen(wanted.Listen, 0)) fault = {KeyOf(wanted.Settings[1]), "foreign"};
  return FailAt(std::move(fault), "the {} server can't listen there: {}", wanted.Server, tried.error().Text);
}

}  // namespace store
