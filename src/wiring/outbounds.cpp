#include "wiring/outbounds.h"

#include "wiring/outside.h"

namespace wiring {
namespace {

outbounds::RunningOutbounds runningOutbounds(Servers& servers, Core& core) {
  const auto list = [&core] {
    const auto process = core.Xray.IsXrayRunning() ? core.Xray.CurrentProcess() : nullptr;
    const auto outbounds = process ? ParseJson(process->GetConfig()->OutboundConfigs.Text) : json::value();
    return outbounds && outbounds->is_array() ? outbounds->get_array() : json::array();
  };
  const auto hasTunnel = [&servers](const json::value& outbound) {
    const std::string tag(FindText(outbound, "tag"));
    const auto instance = servers::amneziawg::InstanceFromOutbound(tag, outbound);
    return instance && servers.AmneziaWGOutbounds.Has(*instance);
  };
  return {.List = list,
          .WithProxy = [&core](auto& tag, auto& work) { core.Bridges.With(tag, work); },
          .HasTunnel = hasTunnel};
}

}  // namespace

Outbounds::Outbounds(Storage& storage, Servers& servers, Core& core, Outside& outside)
    : Verdicts(storage.Environment),
      Subscriptions({.Database = storage.Database,
                     .Writer = storage.Writer,
                     .Settings = storage.Settings,
                     .Verdicts = Verdicts,
                     .Http = outside.Http,
                     .Proxy = outside.Proxy,
                     .Through = [&core](auto& tag, auto& work) { core.Bridges.With(tag, work); },
                     .Now = storage.Now},
                    {.NeedReconcile = [&core] { core.Xray.MayLack("an outbound"); }}),
      Tests({.Environment = storage.Environment, .Servers = core.Builder.Servers()},
            AddressOr(storage.Environment, "TOLVI_TRACE_PAGE", outbounds::DefaultTraceUrl),
            runningOutbounds(servers, core)),
      Warp({.Settings = storage.Settings,
            .Template = core.Template,
            .Http = outside.Http,
            .Proxy = outside.Proxy,
            .Now = storage.Now,
            .Api = AddressOr(storage.Environment, "TOLVI_WARP_API", "https://api.cloudflareclient.com")}),
      WarpRotation(
          storage.Settings, Warp, [&core] { core.Xray.MayLack("the address at WARP"); }, storage.Now),
      Nord(storage.Settings, outside.Http,
           AddressOr(storage.Environment, "TOLVI_NORDVPN_API", "https://api.nordvpn.com")),
      Pia({.Settings = storage.Settings,
           .Codec = storage.Codec,
           .Http = outside.Http,
           .KeysFolder = KeysFolder(storage.Environment),
           .Now = storage.Now,
           .Tokens = AddressOr(storage.Environment, "TOLVI_PIA_TOKENS",
                               "https://www.privateinternetaccess.com/api/client/v2/token"),
           .Servers = AddressOr(storage.Environment, "TOLVI_PIA_SERVERS",
                                "https://serverlist.piaservers.net/vpninfo/servers/v6")}),
      PosedSites(storage.Database, SteadyClock) {}

}  // namespace wiring
