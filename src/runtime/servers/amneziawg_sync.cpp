#include "runtime/servers/amneziawg_sync.h"

#include "base/hash.h"
#include "core/assembly/relays.h"
#include "store/inbounds/served.h"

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

}  // namespace

void AmneziaWGSync::ApplyOutbounds(const Context& context) {
  if (const auto applied = applyOutbounds(context); !applied)
    logger::Warning("amneziawg job: get desired outbound instances failed: {}", applied.error().Text);
}

Result<std::vector<Instance>> AmneziaWGSync::read(std::optional<std::int64_t> inboundId) const {
  const auto inbounds = TRY(store::GetServedInbounds(sources_.Database, "amneziawg", inboundId));
  if (!inboundId)
    std::erase_if(known_, [&](const auto& known) {
      return std::ranges::find(inbounds, known.first, &Inbound::Id) == inbounds.end();
    });
  if (inbounds.empty()) return std::vector<Instance>();

  std::vector<Instance> instances, inKernel;
  const auto disabled = TRY(store::AllTrafficDisabledEmails(sources_.Database));
  for (const Inbound& inbound : inbounds) {
    Known& known = know(inbound);
    if (!known.Instance) continue;
    if (known.Instance->Server.KernelMode) inKernel.push_back(*known.Instance);
    else if (Instance usable = withoutDisabled(known, disabled); !usable.Peers.empty())
      instances.push_back(std::move(usable));
  }
  TRY(KeepUsableClients<&Instance::Peers>(sources_.Database, inKernel));  // they also need their traffic rows
  std::ranges::move(inKernel, std::back_inserter(instances));
  return instances;
}

AmneziaWGSync::Known& AmneziaWGSync::know(const Inbound& inbound) const {
  Known& known = known_[inbound.Id];
  std::string source =
      fmt::format("{}|{}|{}|{}", inbound.Tag, inbound.Listen, inbound.Port, Sha256Hex(inbound.Settings.Text));
  if (known.Source == source) return known;
  auto instance = servers::amneziawg::InstanceFromInbound(inbound);
  if (!instance) logger::Warning("amneziawg: skipping inbound {}: {}", inbound.Id, instance.error().Text);
  known = {.Source = std::move(source),
           .Instance = std::move(instance).value_or(std::nullopt),
           .Revision = ++revision_};
  return known;
}

Instance AmneziaWGSync::withoutDisabled(Known& known, const std::unordered_set<std::string>& disabled) const {
  Instance usable = *known.Instance;
  std::vector<std::string> removed;
  std::erase_if(usable.Peers, [&](const servers::amneziawg::Peer& peer) {
    if (!disabled.contains(peer.Email)) return false;
    removed.push_back(peer.Email);
    return true;
  });
  if (std::exchange(known.Disabled, removed) != removed) known.Revision = ++revision_;
  usable.Revision = known.Revision;
  return usable;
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
