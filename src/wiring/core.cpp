#include "wiring/core.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/program/executable.h"
#include "host/machine.h"
#include "host/upkeep/geofiles.h"
#include "store/traffic/charge.h"

namespace wiring {
namespace {

Result<core::People> peopleCalled(db::Database& database, const std::vector<std::string>& emails) {
  core::People people;
  for (auto& [row, email] : TRY(store::TrafficRowsOfEmails(database, emails))) people.emplace(email, row);
  return people;
}

}  // namespace

Core::Core(Storage& storage, Servers& servers, Hooks hooks)
    : Loader(core::Loader::Create(storage.Environment)),
      Hosts(hooks.PublicAddresses, SteadyClock),
      Builder(
          {.Database = storage.Database,
           .Settings = storage.Settings,
           .CoreLoader = *Loader,
           .LogFolder = storage.Environment.GetLogFolder(),
           .Servers = {.Password = servers.Password,
                       .AmneziaWGEgressPort = [&servers] { return servers.AmneziaWGOutbounds.EgressPort(); }},
           .Hosts = Hosts},
          {.SettleTraffic = hooks.SettleTraffic,
           .Subscriptions = hooks.Subscriptions,
           .KeptOut = [this] { return Xray.Live().KeptOut(); }}),
      Trials({.Environment = storage.Environment,
              .Database = storage.Database,
              .Settings = storage.Settings,
              .Loader = *Loader,
              .Builder = Builder,
              .Hosts = Hosts}),
      Xray(storage.Environment, *Loader,
           {.GetXrayConfig = [this] { return Builder.GetXrayConfig(); },
            .GetConfigWith = [this](const std::string& text) { return Builder.GetConfigWith(text); },
            .IsOnItsWay = [folder = core::GeodataFolder(storage.Environment)](
                              auto& complaint) { return !host::MissingGeofile(folder, complaint).empty(); },
            .FindPeople = [&storage](auto& emails) { return peopleCalled(storage.Database, emails); },
            .RestartXrayOnClientDisable =
                [&storage] { return storage.Settings.Get<&AllSetting::RestartXrayOnClientDisable>(); },
            .Tell =
                [hooks](auto& email, auto& what) {
                  logger::Warning("client {}: {}", Quoted(email), what);
                  hooks.Publish({.Type = "client.disturbs", .Source = email, .Data = what});
                },
            .GetMemory =
                [] {
                  const auto memory = host::Machine().GetMemory().value_or(host::Usage());
                  return std::pair(memory.Current, std::max<std::int64_t>(memory.Total, 1));
                },
            .GetProcessorTimes =
                [] {
                  const auto times = host::Machine().GetCpuTimes().value_or(host::CpuTimes());
                  return std::pair(times.Busy, times.Busy + times.Idle);
                },
            .Starting = hooks.Starting,
            .Crashed =
                [hooks](const Error& error) { hooks.Publish({.Type = "xray.crash", .Data = error.Text}); }}),
      Bridges(Xray.Latest(), *Loader),
      Template(storage.Settings, *Loader,
               {.ValidateAmneziaWGOutbound = servers::amneziawg::ValidateAmneziaWGOutbound,
                .Try = [this](auto& text, auto& renamed) { return Trials.TryTemplate(text, renamed); }}),
      Geodata(core::GeodataFolder(storage.Environment)) {}

}  // namespace wiring
