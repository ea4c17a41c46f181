/*
 * Builds the wings over one storage and closes the circles between them. A wing takes those that
 * are built before it as arguments; what it needs from a later one it gets as a callback on
 * `this`, which looks up the member when it is called. Such a callback must not run before the
 * later wing is built. Where a call that goes up takes several steps, it ends in one of the
 * private methods: telling the core its relayed clients, booking traffic at once, or forgetting
 * rows after an import.
 */
#include "wiring/wings.h"

#include "base/logging/logger.h"
#include "core/assembly/relays.h"
#include "core/template/dns.h"
#include "store/condition.h"
#include "store/nodes/data_id.h"
#include "subscription/links/agreement.h"
#include "subscription/routing/payload.h"
#include "subscription/xray/client_template.h"

namespace wiring {
namespace {

// The caller wants to know just whether the text parses. TRY returns the error, and the parsed
// value is dropped.
Result<void> checkDns(const std::string& text) {
  TRY(core::ParseDNS(text));
  return {};
}

std::vector<std::string> publicAddresses(const host::PublicIPs& known) { return {known.IPv4, known.IPv6}; }

}  // namespace

// The callbacks capture `this`, so the object must stay where it was built. Runtime is declared
// before Changes, so its router exists by the time it is chosen for want of another.
Wings::Wings(wiring::Storage& storage, const Hooks& hooks, runtime::Router* router)
    : Storage(storage),
      Access(Storage,
             {.JsonDns = checkDns,
              .JsonSubscription =
                  [this](auto& settings) {
                    // Core is built after Access, so its loader is looked up when a setting is
                    // checked. The settings are judged by a whole sample configuration, which the
                    // core's own test has to accept.
                    return Core.Loader->TestConfig(WrittenJson(subscription::SampleConfiguration(settings)));
                  },
              .ClashRules = subscription::CheckClashRules,
              .HoldsPort = hooks.HoldsPort}),
      Servers(Storage, {.EgressMoved = [this] { Core.Xray.MayLack("the way to AmneziaWG outbounds"); },
                        .TellCore = [this](auto id, auto& clients) { tellCore(id, clients); }}),
      Core(Storage, Servers,
           {.Publish = hooks.Publish,
            .SettleTraffic = [this] { Traffic.Charge.SettleTraffic(); },
            .Subscriptions = [this] { return Outbounds.Subscriptions.GetActive(); },
            .Starting = [this] { Changes.Inbounds.NoteCertificates(); },
            .PublicAddresses = [this] { return publicAddresses(Host.Monitor.PublicAddress.Known()); }}),
      Outside(Storage, Core),
      Outbounds(Storage, Servers, Core, Outside),
      Host(Storage, Servers, Core, Outside,
           {.Publish = hooks.Publish,
            .Restart = hooks.Restart,
            .Replace = hooks.Replace,
            .GetTroubles = hooks.GetTroubles,
            .GetNodes = [this] { return Nodes.Heartbeats.Services(); },
            .GetBeyondIPs = [this] { return Traffic.IpLimit.BeyondLimit(); },
            .GetRefusals = [this](auto& subIds) { return Changes.Devices.RefusalsOf(subIds); }}),
      Subscriptions(Storage, Outside, Host, Languages),
      Runtime(Storage, Servers, Core, Outside),
      Changes(Storage, Servers, Core, router ? *router : Runtime.Router,
              {.CoreMayLack = [this](auto& what, auto haste) { Core.Xray.MayLack(what, haste); },
               .EnforceLimits = [this] { Traffic.Charge.EnforceLimits(); },
               .BookTraffic = [this] { bookTraffic(); },
               .InvalidateSubData = [this] { Subscriptions.Inbounds.PurgeAll(); },
               .InvalidateSubClients = [this](std::int64_t id) { Subscriptions.Inbounds.PurgeClientsOf(id); },
               .ToldOf = subscription::ToldOf,
               .NotifyPages = hooks.NotifyPages,
               .ResetMtprotoQuotas = [this](auto& emails) { Servers.MtprotoSync.ResetQuotas(emails); },
               .ResetAllMtprotoQuotas = [this] { Servers.MtprotoSync.ResetAllQuotas(); },
               .DeliverNodeResets = [this](auto& ids) { Runtime.NodeResets.DeliverNodeResetsNow(ids); }}),
      Traffic(Storage, Servers, Core, Outside, Changes),
      Control(Storage, Access, Core,
              {.Settings = {.ReloadTelegram = hooks.ReloadTelegram, .ReloadDiscord = hooks.ReloadDiscord},
               .Core = {.NotifyCoreState = hooks.NotifyCoreState}}),
      Upkeep(Storage, Core, Outside, Host, Traffic, Control, {.DatabaseReplaced = [this] { forgetRows(); }}),
      Nodes(Storage, Core, Host, Runtime, Changes, Traffic, hooks.Publish) {}

// Turns the clients that an inbound serves into users of the core, made from the servers' common
// password, the row and the email. An empty list is passed on, too.
void Wings::tellCore(std::int64_t inboundId, const std::vector<runtime::ServedClient>& clients) {
  std::vector<json::object> relayed;
  for (const auto& [row, email] : clients)
    relayed.push_back(core::RelayedClient(Servers.Password, row, email));
  Core.Xray.Live().SetUsers("vless", inboundId, relayed);
}

void Wings::bookTraffic() {
  // Declared first, so that it lasts until all three steps below are done.
  const store::Aside aside;
  std::ignore = Core.Xray.ReadCounters();  // what it can't read now, its job reads later
  // The servers have to hand over what they have counted before Charge books. In the other order,
  // their latest traffic would be missing in this booking.
  for (changes::ServerTraffic& servers : Traffic.OwnServers) servers.Collect();
  Traffic.Charge.BookTraffic();
}

// An imported database can give the same ids to other rows. Whatever was remembered by id would
// then be taken for a row that it doesn't belong to.
void Wings::forgetRows() {
  Changes.Tombstones.Clear();
  Runtime.Router.InvalidateNodes();
  // With an empty set of enabled nodes, no descendant is retained.
  Nodes.Tree.RetainEnabledNodeDescendants({});
  Nodes.Copies.Forget();
  Runtime.Leadership.Forget();
  Nodes.TrafficSyncJob.ExpectReports();
  Nodes.ToldCalendars.Forget();
  Subscriptions.Inbounds.PurgeAll();
  Changes.Devices.ForgetSightings();
  Traffic.PeriodicResets.Forget();
  // What is counted names traffic rows that now belong to others.
  for (changes::ServerTraffic& servers : Traffic.OwnServers) servers.Forget();
  Traffic.Charge.ForgetUncharged();
  Traffic.Report.Forget();
  // The import has already happened at this point, so a failure here is logged as a warning and
  // doesn't undo it.
  logger::WarnIfFailed(Storage.Writer.Run(store::FollowNodesAfterImport),
                       "Import: nodes may lose what was created since the backup");
}

}  // namespace wiring
