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

Result<void> XrayService::ReadCounters() {
  const auto run = latest_.Reachable();
  if (!run) {
    logger::Debug("Attempted to fetch Xray traffic, but Xray is not running: {}", run.error().Text);
    return tl::unexpected(run.error());
  }
  const Result<void> read = counters_.Read(*(*run)->Api, 10s);
  if (!read) logger::Debug("Failed to fetch Xray traffic: {}", read.error().Text);
  return read;
}

Result<CoreTraffic> XrayService::GetXrayTraffic() {
  TRY(ReadCounters());
  return counters_.News();
}

Result<std::optional<std::vector<OnlineUser>>> XrayService::GetOnlineUsers() {
  const auto run = latest_.Running();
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
  const auto run = latest_.Running();
  if (run && !run->Api) TRY(latest_.Reachable());
  std::vector<BalancerStatus> rows;
  for (const std::string& tag : tags) {
    BalancerStatus& row = rows.emplace_back();
    row.Tag = tag;
    if (!run) continue;
    auto balancer = run->Api->GetBalancerInfo(run->Router.BalancerTag(tag));
    if (balancer) row = {tag, true, std::move(balancer->Override), std::move(balancer->Selected)};
    else logger::Debug("get balancer info [{}] failed: {}", tag, balancer.error().Text);
  }
  return rows;
}

Result<void> XrayService::OverrideBalancer(const std::string& tag, const std::string& target) {
  const auto overrides = restart_.Lock();
  const auto run = TRY(latest_.Reachable());
  return overrides->Set(*run->Api, run->Router, *run->Process->GetConfig(), tag, target);
}

Result<RouteTestResult> XrayService::TestRoute(const RouteTestRequest& request) {
  return TRY(latest_.Reachable())->Api->TestRoute(request);
}

}  // namespace core
