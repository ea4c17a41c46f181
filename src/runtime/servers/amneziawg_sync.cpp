#include "runtime/servers/amneziawg_sync.h"

#include "core/assembly/relays.h"
#include "store/inbounds/served.h"
#include "store/traffic/rows.h"

namespace runtime {
namespace {

using servers::amneziawg::Instance;
using servers::amneziawg::OutboundInstance;

Result<std::vector<OutboundInstance>> outboundsOf(const std::string& configTemplate) {
  std::vector<OutboundInstance> outbounds;
  if (configTemplate.empty()) return outbounds;
  const json::object config = TRY(ParseJsonObject(configTemplate));
  for (const json::value& outbound : Elements(config, "outbounds")) {
    const std::string tag(FindText(outbound, "tag"));
    if (tag.empty() || !core::IsAmneziaWGOutbound(outbound)) continue;
    if (auto instance = servers::amneziawg::InstanceFromOutbound(tag, outbound))
      outbounds.push_back(*std::move(instance));
  }
  return outbounds;
}

std::optional<Instance> instanceOf(const Inbound& inbound) {
  auto instance = servers::amneziawg::InstanceFromInbound(inbound);
  if (instance) return *std::move(instance);
  logger::Warning("amneziawg: skipping inbound {}: {}", inbound.Id, instance.error().Text);
  return std::nullopt;
}

// Tells the clients with forwarded ports their traffic rows.
Result<void> tellTrafficRows(db::Handle& handle, std::vector<Instance>& instances) {
  std::vector<servers::amneziawg::Peer*> forwarding;
  std::vector<std::string> emails;
  for (Instance& instance : instances)
    for (auto& peer : instance.Peers) {
      if (peer.ForwardedPorts.empty()) continue;
      forwarding.push_back(&peer);
      emails.push_back(peer.Email);
    }
  if (emails.empty()) return {};
  const store::ServedTraffics traffics = TRY(store::GetServedTraffics(handle, emails));
  for (auto* const peer : forwarding)
    if (const auto row = traffics.find(peer->Email); row != traffics.end()) peer->TrafficID = row->second.Id;
  return {};
}

}  // namespace

void AmneziaWGSync::ApplyOutbounds(const Context& context) {
  if (const auto applied = applyOutbounds(context); !applied)
    logger::Warning("amneziawg job: get desired outbound instances failed: {}", applied.error().Text);
}

Result<std::vector<Instance>> AmneziaWGSync::read(std::optional<std::int64_t> inboundId) const {
  const auto inbounds = TRY(store::GetServedInbounds(sources_.Database, "amneziawg", inboundId));
  if (!inboundId) known_.ForgetAllBut(inbounds);
  std::vector<Instance> instances = known_.ReadAll(inbounds, instanceOf);
  if (instances.empty()) return instances;

  const auto isInKernel = [](const Instance& instance) { return instance.Server.KernelMode; };
  std::vector<Instance> inKernel;
  std::ranges::copy_if(instances, std::back_inserter(inKernel), isInKernel);
  std::erase_if(instances, isInKernel);
  TRY(KeepUsableClients<&Instance::Peers>(sources_.Database, inKernel));

  // The core charges those in user space, except for what passes their forwarded ports.
  TRY(tellTrafficRows(sources_.Database, instances));
  const auto disabled = TRY(store::AllTrafficDisabledEmails(sources_.Database));
  for (Instance& instance : instances)
    std::erase_if(instance.Peers, [&](const auto& peer) { return disabled.contains(peer.Email); });
  std::erase_if(instances, [](const Instance& instance) { return instance.Peers.empty(); });
  std::ranges::move(inKernel, std::back_inserter(instances));
  return instances;
}

Result<void> AmneziaWGSync::applyOutbounds(const Context& context) {
  const std::vector<OutboundInstance> outbounds =
      TRY(outboundsOf(TRY(sources_.Settings.GetXrayConfigTemplate())));
  const std::int64_t port = sources_.Outbounds.EgressPort();
  sources_.Outbounds.Reconcile(context, outbounds);
  if (sources_.Outbounds.EgressPort() != port) hooks_.EgressMoved();
  return {};
}

}  // namespace runtime
