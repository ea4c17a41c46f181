#include "outbounds/reality/watch.h"

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "core/circles/own_inbounds.h"
#include "outbounds/reality/scan.h"
#include "store/inbounds/served.h"

namespace outbounds {
namespace {

constexpr UnixMs shortOutage = 10 * 60'000;
constexpr int asksAtOnce = 8;

struct Posing {
  std::string Name;  // of the inbound and its site, for people
  RealityTarget Target;
};

std::vector<Posing> posingOf(const std::vector<Inbound>& inbounds) {
  std::vector<Posing> posing;
  for (const Inbound& inbound : inbounds) {
    const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
    const auto site = core::PosedSite(stream);
    if (!site) continue;
    const json::value& reality = At(stream, "realitySettings");
    const auto names = Elements(reality, "serverNames");
    const std::string address = JoinHostPort(site->Host, site->Port);
    // The pages and the list of clients find the inbound by these words.
    posing.push_back({.Name = fmt::format("inbound {}: {}", Quoted(inbound.Tag), address),
                      .Target = {.Address = address,
                                 .ServerName = names.empty() ? "" : std::string(TextOf(&names[0])),
                                 .ProxyProtocol = static_cast<int>(PositiveInteger(reality, "xver")),
                                 .Reach = net::Reach::Private}});
  }
  return posing;
}

// Returns why the core can't pose as the site, or "". Its certificate doesn't matter to clients.
std::string faultOf(const Context& context, const RealityTarget& target) {
  const auto scanned = ScanRealityTarget(context, target);
  if (!scanned) return Trim(scanned.error().Text);
  if (scanned->TLS13 && scanned->X25519) return "";
  return scanned->TLSVersion.empty() ? scanned->Reason : "it doesn't negotiate TLS 1.3 with X25519";
}

}  // namespace

void PosedSites::Ask(const Context& context) {
  const auto inbounds = store::GetServedStreams(database_);
  if (logger::WarnIfFailed(inbounds, "ask the sites of REALITY inbounds")) return;
  const std::vector<Posing> posing = posingOf(*inbounds);
  const auto faults =
      Parallel(posing.size(), asksAtOnce, [&](std::size_t i) { return faultOf(context, posing[i].Target); });
  if (context.Ended()) return;
  const std::map<std::string, Outage> before = outages_.Get();
  std::map<std::string, Outage> outages;
  for (std::size_t i = 0; i < posing.size(); ++i) {
    if (!faults[i] || faults[i]->empty()) continue;
    const auto known = before.find(posing[i].Name);
    outages[posing[i].Name] = {known == before.end() ? clock_() : known->second.Since, *faults[i]};
  }
  outages_.Set(std::move(outages));
}

std::string PosedSites::Trouble() const {
  std::vector<std::string> troubles;
  for (const auto& [name, outage] : outages_.Get())
    if (clock_() - outage.Since >= shortOutage) troubles.push_back(name + ": " + outage.Reason);
  return Join(troubles, "\n");
}

}  // namespace outbounds
