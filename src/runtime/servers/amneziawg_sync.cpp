#include "runtime/servers/amneziawg_sync.h"

#include "base/logger.h"
#include "core/assembly/relays.h"
#include "store/inbounds/served.h"
#include "store/traffic/rows.h"

namespace runtime {
namespace {

using servers::amneziawg::Instance;
using servers::amneziawg::OutboundInstance;
using servers::amneziawg::Peer;

// Removes the clients that have used up their traffic or time.
Result<void> dropDepleted(db::Handle& handle, std::vector<Instance>& instances) {
  std::vector<std::string> emails;
  for (const Instance& instance : instances)
    for (const Peer& peer : instance.Peers) emails.push_back(peer.Email);
  const auto disabled = TRY(store::TrafficDisabledEmails(handle, emails));
  for (Instance& instance : instances)
    std::erase_if(instance.Peers, [&](const Peer& peer) { return disabled.contains(peer.Email); });
  std::erase_if(instances, [](const Instance& instance) { return instance.Peers.empty(); });
  return {};
}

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

}  // namespace

Result<void> AmneziaWGSync::Apply(std::int64_t inboundId) {
  const std::lock_guard lock(mutex_);
  const std::vector<Instance> instances = TRY(read(inboundId));
  if (!instances.empty()) return sources_.Servers.Ensure(instances.front());
  sources_.Servers.Remove(inboundId);
  return {};
}

void AmneziaWGSync::ApplyAll() {
  if (const auto applied = applyInbounds(); !applied)
    return logger::Warning("amneziawg job: get desired instances failed: {}", applied.error().Text);
  if (const auto applied = applyOutbounds(); !applied)
    logger::Warning("amneziawg job: get desired outbound instances failed: {}", applied.error().Text);
}

Result<std::vector<Instance>> AmneziaWGSync::read(std::optional<std::int64_t> inboundId) const {
  std::vector<Instance> instances;
  for (const Inbound& inbound : TRY(store::GetServedInbounds(sources_.Database, "amneziawg", inboundId))) {
    auto instance = servers::amneziawg::InstanceFromInbound(inbound);
    // Those in kernel mode have no server in this process.
    if (instance && !instance->Server.KernelMode) instances.push_back(*std::move(instance));
  }
  TRY(dropDepleted(sources_.Database, instances));
  return instances;
}

Result<void> AmneziaWGSync::applyInbounds() {
  const std::lock_guard lock(mutex_);
  sources_.Servers.Reconcile(TRY(read({})));
  return {};
}

// Without the lock, as it may have to resolve names. A change of the template is applied by nobody else.
Result<void> AmneziaWGSync::applyOutbounds() {
  const std::vector<OutboundInstance> outbounds =
      TRY(outboundsOf(TRY(sources_.Settings.GetXrayConfigTemplate())));
  const std::int64_t port = sources_.Outbounds.EgressPort();
  sources_.Outbounds.Reconcile(outbounds);
  if (sources_.Outbounds.EgressPort() != port) hooks_.EgressMoved();
  return {};
}

}  // namespace runtime
