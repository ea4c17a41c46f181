#include "wiring/core.h"

#include "core/program/executable.h"

namespace wiring {

Core::Core(Storage& storage, Servers& servers, Hooks hooks)
    : Loader(core::Loader::Create(storage.Environment)),
      Relays(servers.RelayGates, *Loader),
      Builder({.Database = storage.Database,
               .Settings = storage.Settings,
               .CoreLoader = *Loader,
               .LogFolder = storage.Environment.GetLogFolder(),
               .Servers = {.Password = servers.Password,
                           .AmneziaWGEgressPort =
                               [&servers] { return servers.AmneziaWGOutbounds.EgressPort(); }}},
              {.SettleTraffic = hooks.SettleTraffic, .Subscriptions = hooks.Subscriptions}),
      Trials(storage.Environment, storage.Settings, *Loader, Builder),
      Xray(storage.Environment, *Loader, Relays,
           {.GetXrayConfig = [this] { return Builder.GetXrayConfig(); },
            .GetConfigWith = [this](const std::string& text) { return Builder.GetConfigWith(text); },
            .RestartXrayOnClientDisable =
                [&storage] { return storage.Settings.Get<&AllSetting::RestartXrayOnClientDisable>(); },
            .Crashed =
                [hooks](const Error& error) { hooks.Publish({.Type = "xray.crash", .Data = error.Text}); }}),
      Bridges(Xray.Latest(), *Loader),
      Template(storage.Settings, *Loader,
               {.ValidateAmneziaWGOutbound = servers::amneziawg::ValidateAmneziaWGOutbound,
                .Try = [this](const std::string& text) { return Trials.TryTemplate(text); }}),
      Geodata(core::GeodataFolder(storage.Environment)) {}

}  // namespace wiring
