// All services that live as long as the process, built and connected. The panel and the tests share this
// wiring.
//
// A wing is a struct that owns the services of one concern, in the order in which they are built. It takes
// the wings below it and, for calls that go up, one `Hooks`. A new service is named in its wing and nowhere
// else. Building a wing starts nothing and calls no hook.
#pragma once

#include "wiring/access.h"
#include "wiring/changes.h"
#include "wiring/control.h"
#include "wiring/host.h"
#include "wiring/nodes.h"
#include "wiring/outbounds.h"
#include "wiring/runtime.h"
#include "wiring/subscriptions.h"
#include "wiring/traffic.h"
#include "wiring/upkeep.h"

namespace wiring {

struct Wings {
  // Called on any thread. No hook may block.
  struct Hooks {
    std::function<void(Event)> Publish = [](Event) {};
    std::function<void(changes::Stale)> NotifyPages = [](changes::Stale) {};
    std::function<void(std::string_view state, std::string_view error)> NotifyCoreState = [](auto, auto) {};
    std::function<void()> ReloadTelegram = [] {};
    std::function<void()> ReloadDiscord = [] {};
    std::function<bool(std::int64_t port)> HoldsPort = {};  // whether the panel itself listens there
    std::function<host::Troubles()> GetTroubles = [] { return host::Troubles(); };
    std::function<void()> Restart = {};  // see Host::Hooks
    std::function<void()> Replace = {};  // see Host::Hooks
  };

  // The storage must outlive it. With `router`, committed changes go there and not to Runtime.Router.
  Wings(wiring::Storage& storage, const Hooks& hooks, runtime::Router* router = nullptr);

  wiring::Storage& Storage;
  const web::Languages Languages;
  wiring::Access Access;
  wiring::Servers Servers;
  wiring::Core Core;
  wiring::Outside Outside;
  wiring::Outbounds Outbounds;
  wiring::Host Host;
  wiring::Subscriptions Subscriptions;
  wiring::Runtime Runtime;
  wiring::Changes Changes;
  wiring::Traffic Traffic;
  wiring::Control Control;
  wiring::Upkeep Upkeep;
  wiring::Nodes Nodes;

 private:
  void tellCore(std::int64_t inboundId, const std::vector<runtime::ServedClient>& clients);

  // See changes::Hooks::BookTraffic.
  void bookTraffic();

  // Drops all that is kept in memory about rows, after an import. A new cache of rows gets a line here.
  void forgetRows();
};

}  // namespace wiring
