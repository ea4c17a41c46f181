/*
 * Passes questions to the API of the current run and translates between the panel's names and
 * those in the core, in both directions. Each function takes the run once and keeps to it, so one
 * answer doesn't mix two runs. What a run has shown about online statistics is stored in the run
 * itself.
 */
#include "core/queries.h"

#include "base/logging/logger.h"
#include "core/config/own_outbounds.h"

namespace core {

std::span<const Field> BalancerStatus::Fields() {
  static constexpr Field fields[] = {
      Key<&BalancerStatus::Tag>("tag"),
      Key<&BalancerStatus::Running>("running"),
      Key<&BalancerStatus::Override>("override"),
      Key<&BalancerStatus::Selected>("selected").ShowEmptyList(),
  };
  return fields;
}

Result<std::vector<BalancerStatus>> GetBalancersStatus(const LatestRun& core,
                                                       const std::vector<std::string>& tags) {
  const auto run = core.Running();
  // A core that is down is no error: each tag still gets its row. For a core that runs without an
  // API, the error from Reachable ends the call.
  if (run && !run->Api) TRY(core.Reachable());
  std::vector<BalancerStatus> rows;
  for (const std::string& tag : tags) {
    BalancerStatus& row = rows.emplace_back();
    row.Tag = tag;
    if (!run) continue;
    auto balancer = run->Api->GetBalancerInfo(run->Router.BalancerTag(tag));
    // The row keeps the caller's tag, not the one used in the core. A failed query leaves Running
    // false and doesn't cost the other rows.
    if (balancer) row = {tag, true, std::move(balancer->Override), std::move(balancer->Selected)};
    else logger::Debug("get balancer info [{}] failed: {}", tag, balancer.error().Text);
  }
  return rows;
}

Result<std::optional<std::vector<OnlineUser>>> GetOnlineUsers(const LatestRun& core) {
  const auto run = core.Running();
  if (!run || !run->Api || run->LacksOnline) return std::nullopt;
  auto users = run->Api->GetUsersStats();
  if (users) {
    // `exchange` returns the earlier value, so the message appears once for each run.
    if (!run->TellsOnline.exchange(true))
      logger::Info(
          "xray core supports the online-stats API; using connection-based onlines and access-log-free IP "
          "limit");
    for (OnlineUser& user : *users) user.Email = run->Names->EmailOf(user.Email);
    // Users without an email after the translation are left out.
    std::erase_if(*users, [](const OnlineUser& user) { return user.Email.empty(); });
    return *std::move(users);
  }
  // Only Unimplemented means that the core lacks the feature. Other failures are returned as
  // errors and leave `LacksOnline` unset, so the next call asks again.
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

Result<RouteTestResult> TestRoute(const LatestRun& core, const RouteTestRequest& request) {
  const auto run = TRY(core.Reachable());
  RouteTestRequest inCore = request;
  inCore.Email = run->Names->Of(request.Email);
  inCore.InboundTag = run->Names->Tags().Of(request.InboundTag);
  RouteTestResult result = TRY(run->Api->TestRoute(inCore));
  // The answer names the outbound as the core does, so it is translated back.
  result.OutboundTag = OperatorsTag(result.OutboundTag);
  return result;
}

}  // namespace core
