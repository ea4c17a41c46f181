#include "outbounds/vpn/warp_rotation.h"

#include "base/logging/logger.h"
#include "base/text/text.h"

namespace outbounds {
namespace {

constexpr const char* lastChange = "warpLastUpdate";  // in Unix seconds
constexpr std::int64_t day = 86'400;

}  // namespace

void WarpRotation::Run(const Context& context) {
  const std::int64_t interval = settings_.Get<&AllSetting::WarpUpdateInterval>().value_or(0);
  if (interval <= 0) return;
  const auto last = settings_.GetInt(lastChange);
  if (logger::WarnIfFailed(last, "Failed to read scheduled WARP IP update time")) return;
  const std::int64_t now = now_() / 1000;
  if (*last == 0) {
    logger::WarnIfFailed(countFromNow(), "Failed to establish scheduled WARP IP update time");
    return;
  }
  if ((now - *last) / day < interval) return;

  logger::Info("Starting scheduled WARP IP update...");
  if (logger::WarnIfFailed(warp_.ChangeWarpIP(context), "Failed to update WARP IP")) return;
  logger::WarnIfFailed(countFromNow(), "WARP IP changed but the next-update time was not saved");
  updateCore_();
  logger::Info("Successfully updated WARP IP");
}

Result<std::string> WarpRotation::ChangeNow(const Context& context) {
  std::string changed = TRY(warp_.ChangeWarpIP(context));
  updateCore_();
  TRY(countFromNow());
  return changed;
}

Result<void> WarpRotation::SetInterval(std::string_view days) {
  const auto interval = ParseInteger(days);
  if (!interval || *interval < 0) return Fail("invalid warp update interval\n");
  TRY(settings_.SetInt(KeyOf(&AllSetting::WarpUpdateInterval), *interval));
  if (*interval > 0) TRY(countFromNow());
  return {};
}

Result<void> WarpRotation::countFromNow() { return settings_.SetInt(lastChange, now_() / 1000); }

}  // namespace outbounds
