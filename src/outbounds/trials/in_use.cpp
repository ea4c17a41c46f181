#include "outbounds/trials/in_use.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/amneziawg_outbounds.h"
#include "core/assembly/outbound_config.h"
#include "core/config/outbounds.h"

namespace outbounds {
namespace {

std::vector<std::string> tunnelsOf(const json::value& outbound) {
  return outbound.is_object() ? core::TunnelsOf(outbound.get_object()) : std::vector<std::string>();
}

// The panel adds "finalRules" to an outbound of the protocol "freedom".
json::value withoutRules(json::value outbound) {
  json::object* settings = FindObject(outbound, "settings");
  if (settings) settings->erase("finalRules");
  if (settings && settings->empty()) outbound.get_object().erase("settings");
  return outbound;
}

bool runs(const json::value& outbound, const json::array& running) {
  const json::value* known = core::FindTag(running, FindText(outbound, "tag"));
  return known && withoutRules(core::OutboundForCore(outbound)) == withoutRules(*known);
}

}  // namespace

std::vector<const json::value*> ChainOf(const json::value& outbound, const json::array& all) {
  std::vector<const json::value*> chain{&outbound};
  for (std::size_t i = 0; i < chain.size(); ++i)
    for (const std::string_view tag : core::DialersOf(*chain[i]))
      if (const json::value* next = core::FindTag(all, tag); next && !std::ranges::count(chain, next))
        chain.push_back(next);
  return chain;
}

TrialWay WayToTest(const json::value& outbound, const json::array& all, const RunningOutbounds& running) {
  const std::vector<const json::value*> chain = ChainOf(outbound, all);
  for (const json::value* one : chain)
    if (core::IsAmneziaWGOutbound(*one) && !running.HasTunnel(*one)) return TrialWay::NotStored;

  const auto hasTunnel = [](const json::value* one) { return !tunnelsOf(*one).empty(); };
  if (std::ranges::none_of(chain, hasTunnel)) return TrialWay::OwnCore;
  const json::array inCore = running.List();
  std::vector<std::string> used;
  for (const json::value& one : inCore) std::ranges::move(tunnelsOf(one), std::back_inserter(used));
  const auto isInUse = [&](const json::value* one) {
    const std::vector<std::string> tunnels = tunnelsOf(*one);
    return std::ranges::find_first_of(tunnels, used) != tunnels.end();
  };
  if (std::ranges::none_of(chain, isInUse)) return TrialWay::OwnCore;
  const bool isAsItStands =
      std::ranges::all_of(chain, [&](const json::value* one) { return runs(*one, inCore); });
  return isAsItStands ? TrialWay::RunningCore : TrialWay::Interrupting;
}

}  // namespace outbounds
