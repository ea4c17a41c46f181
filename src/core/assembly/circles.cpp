#include "core/assembly/inbounds.h"
#include "core/assembly/outbounds.h"
#include "core/assembly/steps.h"
#include "core/circles/outbound_circles.h"
#include "model/protocols.h"

namespace core {
namespace {

// For the names that nobody has looked up yet. A job makes up for those that take longer.
constexpr std::chrono::seconds namePatience(2);

// Of several inbounds that lead to each other, only the last one is left out.
RefusedInbounds findCirclesOfInbounds(const Draft& draft, const store::CoreData& data, OwnInbounds& own) {
  RefusedInbounds circles;
  const auto judgeLast = [&](std::int64_t inboundId) {
    const std::string circle = own.CircleOf(own.Last());
    if (circle.empty()) return;
    circles.push_back({own.Last().Tag, "it " + circle, inboundId});
    own.RemoveLast();
  };
  for (const InboundConfig& inbound : draft.Inbounds) {
    if (inbound.InboundID) continue;
    own.Add(inbound);
    judgeLast(0);
  }
  for (const Inbound& inbound : data.Inbounds) {
    const auto fallbacks = data.Fallbacks.find(inbound.Id);
    own.Add(inbound, fallbacks == data.Fallbacks.end() ? json::array() : fallbacks->second);
    // The proxy for Telegram notices circles by itself.
    if (IsServedByCore(inbound.Protocol)) judgeLast(inbound.Id);
  }
  return circles;
}

}  // namespace

void BreakCircles(Draft& draft, const store::CoreData& data, net::OwnHosts& hosts) {
  RefusedInbounds inbounds;
  RefusedOutbounds outbounds;
  const auto look = [&] {
    OwnInbounds own(hosts, [&](const OwnInbound& tunnel) {
      return LeavesDirectly(draft.Routing, draft.Outbounds, tunnel);
    });
    inbounds = findCirclesOfInbounds(draft, data, own);
    outbounds = FindOutboundCircles(draft.Routing, draft.Outbounds, own);
  };
  look();
  if (hosts.LookUpNew(Context().WithTimeout(namePatience))) look();

  LeaveOutOutbounds(draft, std::move(outbounds));
  LeaveOutInbounds(draft, std::move(inbounds));
}

}  // namespace core
