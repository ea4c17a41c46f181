#include "subscription/collect/names.h"

#include "base/text/text.h"
#include "subscription/collect/remark.h"

namespace subscription {
namespace {

std::string fallbackRemark(std::vector<std::string> parts) {
  std::erase(parts, "");
  return Join(parts, "-");
}

}  // namespace

std::string Names::EndpointRemark(const Entry& entry, const Endpoint& endpoint, std::string_view transport) {
  const bool isHost = endpoint.From == Endpoint::Source::Host;
  if (endpoint.RemarkFinal && !isHost) return endpoint.Remark;
  const InboundView& inbound = *entry.Inbound;
  if (options_.Template.empty())
    return fallbackRemark({inbound.Row.Remark, endpoint.Remark, entry.Client.Email});

  const RemarkContext context{
      .Client = entry.Client,
      .Traffic = entry.Traffic,
      .Inbound = &inbound.Row,
      .Host = endpoint.Remark,
      .Transport = isHost ? std::string_view(inbound.Network) : transport,
      .Security = inbound.Security,
      .Now = options_.Now,
      .Zone = options_.Zone,
  };
  const std::string name = ExpandRemarkVars(effectiveTemplate(entry.Client), context);
  return Trim(name).empty() ? inbound.Row.Remark : name;
}

const std::string& Names::effectiveTemplate(const Client& client) {
  int hidden = UsageVars | LinkShapeVars;
  if (options_.For == Audience::App) {
    const std::string identity = client.SubID.empty() ? "email:" + client.Email : "sub:" + client.SubID;
    if (!options_.HasInfoEntry && usageShown_.insert(identity).second) return options_.Template;
    hidden = options_.ShowIdentityOnAllLinks ? UsageVars : UsageVars | IdentityVars;
  }
  if (!filtered_) filtered_ = FilterRemarkTemplate(options_.Template, hidden);
  return *filtered_;
}

}  // namespace subscription
