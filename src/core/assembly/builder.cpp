#include "core/assembly/builder.h"

#include "base/logging/logger.h"
#include "core/assembly/inbounds.h"
#include "core/assembly/relays.h"
#include "core/assembly/sections.h"
#include "core/assembly/steps.h"
#include "core/config/users.h"
#include "model/stream/rules.h"
#include "store/inbounds/tags.h"
#include "store/panel/lead.h"

namespace core {
namespace {

// Those of the template. Stored ones are without, see ToCoreForm.
void dropKeyLogs(std::vector<InboundConfig>& inbounds) {
  for (InboundConfig& inbound : inbounds) {
    Result<json::object> stream = ParseJsonObject(inbound.StreamSettings.Text);
    if (!stream) continue;
    DropKeyLogs(*stream);
    inbound.StreamSettings.Text = SortedJson(*stream);
  }
}

}  // namespace

void Builder::keepOut(store::CoreData& data) const {
  const std::set<std::int64_t> rows = hooks_.KeptOut();
  if (rows.empty()) return;
  for (auto& [inbound, clients] : data.Clients)
    std::erase_if(clients, [&](const store::CoreClient& client) {
      const auto row = data.TrafficRows.find(client.Email);
      return row != data.TrafficRows.end() && rows.contains(row->second);
    });
}

Result<Config> Builder::build(store::CoreData data) const {
  keepOut(data);
  const ServerAccess& servers = sources_.Servers;
  Draft draft = TRY(Draft::Open(data.Template));

  ResolveXrayLogPaths(draft.Log, sources_.LogFolder);
  KeepDownloadsInPlace(draft.Rest);
  dropKeyLogs(draft.Inbounds);
  EnsureAPIServices(draft.API);
  EnsureStats(draft.Rest.Stats);
  EnsureStatsPolicy(draft.Policy, draft.Inbounds);
  StripDisabledRules(draft.Routing);

  TRY(TransformAmneziaWGOutbounds(draft.Outbounds, servers));
  MergeSubscriptionOutbounds(draft.Outbounds, readSubscriptions());
  ConvertOutbounds(draft.Outbounds);
  TagAllOutbounds(draft.Outbounds);
  LeaveOutTunnels(draft, store::GetLead(sources_.Database));
  DropXDriveOutboundsRefusedByCore(draft, sources_.CoreLoader);
  HideFromBalancers(draft);

  AddInbounds(draft, data);
  DropInboundsRefusedByXDrive(draft);
  BreakCircles(draft, data, sources_.Hosts);

  // Each of these steps puts its routing rules in front of those that are there.
  TRY(InjectRelays(draft, data, servers.Password));
  InjectMtprotoEgress(draft, data.Inbounds);
  ReachDnsServers(draft);
  InjectPanelEgress(draft, data.PanelOutbound);
  InjectNodeEgresses(draft, data.Nodes);
  GuardPrivateNetworks(draft);
  InjectSpareBridges(draft);
  HideCorePorts(draft);
  InjectOwnIPv6Egress(draft, data.Inbounds);

  DropRefusedScript(draft.Routing, "routing", RoutingScriptRefused);
  DropRefusedScript(draft.DNS, "dns", DnsScriptRefused);
  Config config = std::move(draft).Finish();
  for (InboundConfig& inbound : config.InboundConfigs) DropTakenReverses(config, inbound);
  config.People = std::make_shared<const People>(std::move(data.TrafficRows));
  return config;
}

SubscriptionOutbounds Builder::readSubscriptions() const {
  Result<SubscriptionOutbounds> subscriptions = hooks_.Subscriptions();
  logger::WarnIfFailed(subscriptions, "read outbound subscriptions failed");
  return std::move(subscriptions).value_or(SubscriptionOutbounds());
}

Result<Config> Builder::GetXrayConfig() const {
  hooks_.SettleTraffic();
  return build(TRY(store::ReadCoreData(sources_.Database, sources_.Settings)));
}

Result<Config> Builder::GetConfigWith(const std::string& configTemplate) const {
  hooks_.SettleTraffic();
  store::CoreData data = TRY(store::ReadCoreData(sources_.Database, sources_.Settings));
  data.Template = configTemplate;
  return build(std::move(data));
}

Result<Config> Builder::Preview(const std::string& configTemplate) const {
  store::CoreData data = TRY(store::ReadCoreData(sources_.Database, sources_.Settings));
  data.Template = configTemplate;
  data.Clients.clear();
  return build(std::move(data));
}

Result<std::set<std::string, std::less<>>> Builder::TargetsIn(const Config& config) const {
  std::set<std::string, std::less<>> targets = OutboundTags(config);
  for (std::string& tag : TRY(store::GetClientReverseTags(sources_.Database))) targets.insert(std::move(tag));
  return targets;
}

}  // namespace core
