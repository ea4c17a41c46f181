// What the core service reads from the running core, and how it steers its routing.
#include "base/logger.h"
#include "core/service.h"

namespace core {
using namespace std::chrono_literals;

std::span<const Field> BalancerStatus::Fields() {
  static constexpr Field fields[] = {
      Key<&BalancerStatus::Tag>("tag"),
      Key<&BalancerStatus::Running>("running"),
      Key<&BalancerStatus::Override>("override"),
      Key<&BalancerStatus::Selected>("selected").ShowEmptyList(),
  };
  return fields;
}

Result<void> XrayService::readCounters(CoreApi& api, std::chrono::milliseconds patience) {
  const std::unique_lock lock(read_, patience);
  if (!lock) return Fail("the core's counters are being read");
  counters_.Take(TRY(api.QueryStats(patience)));
  return {};
}

Result<CoreTraffic> XrayService::GetXrayTraffic() {
  const auto run = reachable();
  if (!run) {
    logger::Debug("Attempted to fetch Xray traffic, but Xray is not running: {}", run.error().Text);
    return tl::unexpected(run.error());
  }
  if (const auto read = readCounters(*(*run)->Api, 10s); !read) {
    logger::Debug("Failed to fetch Xray traffic: {}", read.error().Text);
    return tl::unexpected(read.error());
  }
  return counters_.News();
}

Result<std::optional<std::vector<OnlineUser>>> XrayService::GetOnlineUsers() {
  const auto run = running();
  if (!run || !run->Api || run->LacksOnline) return std::nullopt;
  auto users = run->Api->GetUsersStats();
  if (users) {
    if (!run->TellsOnline.exchange(true))
      logger::Info(
          "xray core supports the online-stats API; using connection-based onlines and access-log-free IP "
          "limit");
    return *std::move(users);
  }
  if (!users.error().Is(Unimplemented)) {
    logger::Debug("Failed to fetch Xray online users: {}", users.error().Text);
    return tl::unexpected(users.error());
  }
  run->LacksOnline = true;
  logger::Info(
      "xray core does not support the online-stats API; falling back to traffic-delta onlines and access-log "
      "IP limit");
  return std::nullopt;
}

Result<std::vector<BalancerStatus>> XrayService::GetBalancersStatus(const std::vector<std::string>& tags) {
  const auto run = running();
  if (run && !run->Api) TRY(reachable());
  std::vector<BalancerStatus> rows;
  for (const std::string& tag : tags) {
    BalancerStatus& row = rows.emplace_back();
    row.Tag = tag;
    if (!run) continue;
    auto balancer = run->Api->GetBalancerInfo(tag);
    if (balancer) row = {tag, true, std::move(balancer->Override), std::move(balancer->Selected)};
    else logger::Debug("get balancer info [{}] failed: {}", tag, balancer.error().Text);
  }
  return rows;
}

Result<void> XrayService::OverrideBalancer(const std::string& tag, const std::string& target) {
  const std::lock_guard turn(restart_);
  const auto run = TRY(reachable());
  return overrides_.Set(*run->Api, *run->Process->GetConfig(), tag, target);
}

Result<RouteTestResult> XrayService::TestRoute(const RouteTestRequest& request) {
  return TRY(reachable())->Api->TestRoute(request);
}

}  // namespace core
