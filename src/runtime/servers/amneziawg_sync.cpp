#include "runtime/servers/amneziawg_sync.h"

#include "core/assembly/amneziawg_outbounds.h"
#include "core/config/outbounds.h"
#include "store/panel/lead.h"

namespace runtime {
namespace {

using servers::amneziawg::OutboundInstance;

Result<std::vector<OutboundInstance>> outboundsOf(const std::string& configTemplate) {
  std::vector<OutboundInstance> outbounds;
  if (configTemplate.empty()) return outbounds;
  const json::object config = TRY(ParseJsonObject(configTemplate));
  for (const json::value& outbound : Elements(config, "outbounds")) {
    const std::string tag(FindText(outbound, "tag"));
    if (tag.empty() || !core::IsAmneziaWGOutbound(outbound) || core::IsTunnelWithoutKey(outbound)) continue;
    if (auto instance = servers::amneziawg::InstanceFromOutbound(tag, outbound))
      outbounds.push_back(*std::move(instance));
  }
  return outbounds;
}

}  // namespace

void AmneziaWGSync::ApplyOutbounds(const Context& context) {
  logger::WarnIfFailed(applyOutbounds(context), "amneziawg job: get desired outbound instances failed");
}

Result<void> AmneziaWGSync::applyOutbounds(const Context& context) {
  std::vector<OutboundInstance> outbounds;
  if (store::Leads(sources_.Database))
    outbounds = TRY(outboundsOf(TRY(sources_.Settings.GetXrayConfigTemplate())));
  const std::int64_t port = sources_.Outbounds.EgressPort();
  sources_.Outbounds.Reconcile(context, outbounds);
  if (sources_.Outbounds.EgressPort() != port) hooks_.EgressMoved();
  return {};
}

}  // namespace runtime
