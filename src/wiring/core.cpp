#include "wiring/core.h"

#include "base/encoding.h"
#include "base/random.h"
#include "core/program/executable.h"

namespace wiring {
namespace {

// The password with which a protocol server of this process logs in at its relays.
std::string relayPassword() { return Base64Encode(RandomBytes(24), Base64::UrlUnpadded); }

}  // namespace

Core::Core(Storage& storage, Hooks hooks)
    : Loader(core::Loader::Create(storage.Environment)),
      Builder({.Database = storage.Database,
               .Settings = storage.Settings,
               .CoreLoader = *Loader,
               .LogFolder = storage.Environment.GetLogFolder(),
               .Servers = {.TuicPassword = relayPassword(), .AmneziaWGPassword = relayPassword()}},
              {.SettleTraffic = hooks.SettleTraffic}),
      Trials(storage.Environment, storage.Settings, *Loader, Builder),
      Xray(storage.Environment, *Loader, TuicRelays,
           {.GetXrayConfig = [this] { return Builder.GetXrayConfig(); },
            .GetConfigWith = [this](const std::string& text) { return Builder.GetConfigWith(text); },
            .RestartXrayOnClientDisable =
                [&storage] { return storage.Settings.Get<&AllSetting::RestartXrayOnClientDisable>(); },
            .Crashed =
                [hooks](const Error& error) { hooks.Publish({.Type = "xray.crash", .Data = error.Text}); }}),
      Template(storage.Settings, *Loader,
               {.CoreVersion = [this] { return Xray.GetXrayVersion(); },
                .Try = [this](const std::string& text) { return Trials.TryTemplate(text); }}),
      Geodata(core::GeodataFolder(storage.Environment)) {}

}  // namespace wiring
