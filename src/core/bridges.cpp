#include "core/bridges.h"

#include "base/logging/logger.h"
#include "core/config/own_outbounds.h"
#include "core/live/apply.h"
#include "net/listen_trial.h"

namespace core {
namespace {

Result<std::string> outboundOf(const Run& run, const std::string& tag) {
  const json::value routing = ParseJson(run.Process->GetConfig()->RouterConfig.Text).value_or(json::value());
  if (!RoutingTagIsBalancer(routing, tag)) return tag;
  const BalancerInfo balancer = TRY(run.Api->GetBalancerInfo(run.Router.BalancerTag(tag)));
  if (!balancer.Override.empty()) return balancer.Override;
  if (balancer.Selected.empty()) return Fail("balancer [{}] selects no outbound", tag);
  return balancer.Selected.front();
}

// Returns the outbound as the operator wrote it, should clients have another in its place.
std::string asWritten(const Run& run, const std::string& tag) {
  const auto outbounds = ParseJson(run.Process->GetConfig()->OutboundConfigs.Text);
  std::string copy = OwnTagOf(tag, "");
  return OutboundTagExists(outbounds.value_or(nullptr), copy) ? copy : tag;
}

// One of the core's spare bridges: an inbound whose rule leads to the outbound. It is closed with this
// object.
class Bridge {
 public:
  explicit Bridge(Run& run) : run_(run) {
    while (number_ < SpareBridges && run.OpenBridges[number_].test_and_set()) ++number_;
  }

  ~Bridge() {
    if (number_ == SpareBridges) return;
    const Result<void> removed = run_.Api->DelInbound(tag());
    if (!removed && !IsMissingHandlerErr(removed.error()) && run_.Process->IsRunning())
      logger::Warning("remove temp node bridge inbound failed: {}", removed.error().Text);
    run_.OpenBridges[number_].clear();
  }

  Bridge(const Bridge&) = delete;

  // Returns the URL of its proxy.
  Result<std::string> Open(Loader& loader, const std::string& outbound) const {
    if (number_ == SpareBridges) return Fail("too many bridges are open");
    const net::ReservedPort port = TRY(net::ReservedPort::Take());
    const BuiltPieces built = TRY(loader.Build({.Inbounds = {ToJson(EgressInbound(tag(), port.Number()))}}));
    TRY(run_.Api->SetBalancerTarget(tag(), outbound));
    TRY(AddInboundReconciling(*run_.Api, built.Inbounds.front(), tag()));
    return fmt::format("socks5://127.0.0.1:{}", port.Number());
  }

 private:
  std::string tag() const { return SpareBridgeTag(number_); }

  Run& run_;
  int number_ = 0;
};

}  // namespace

void OutboundBridges::With(const std::string& tag,
                           const std::function<void(const std::string& proxyUrl)>& work) const {
  const auto run = latest_.Reachable();
  const auto outbound = run ? outboundOf(**run, tag) : tl::unexpected(run.error());
  if (!outbound) return work("");
  const Bridge bridge(**run);
  const Result<std::string> proxy = bridge.Open(loader_, asWritten(**run, *outbound));
  if (!proxy) logger::Debug("no bridge to outbound [{}]: {}", tag, proxy.error().Text);
  work(proxy.value_or(""));
}

}  // namespace core
