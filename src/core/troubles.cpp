#include "core/troubles.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/config/bind_conflicts.h"
#include "model/inbounds/settings.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds shortestPause = 30s;
constexpr std::chrono::seconds longestPause = 120s;

}  // namespace

Troubles::Known Troubles::Read() const {
  const LockGuard lock(mutex_);
  return known_;
}

void Troubles::SetFailure(std::string reason) {
  const LockGuard lock(mutex_);
  known_.Failure = std::move(reason);
}

void Troubles::AddFailure(const std::string& reason) {
  const LockGuard lock(mutex_);
  if (known_.Failure.empty()) known_.Failure = reason;
}

tl::unexpected<Error> Troubles::HoldBack(const Error& reason) {
  const LockGuard lock(mutex_);
  known_.HeldBack = "config refused: " + reason.Text;
  return Fail("xray {}", known_.HeldBack);
}

void Troubles::SetLeftOut(RefusedInbounds leftOut) {
  const LockGuard lock(mutex_);
  for (const RefusedPart& inbound : leftOut)
    if (std::ranges::find(known_.LeftOut, inbound) == known_.LeftOut.end())
      logger::Error("Inbound {}: left out, {}", Quoted(inbound.Tag), inbound.Reason);
  // A core that is down tells nothing of them.
  for (const RefusedPart& inbound : known_.LeftOut)
    if (known_.Failure.empty() && !std::ranges::count(leftOut, inbound.Tag, &RefusedPart::Tag))
      logger::Info("Inbound {}: no longer left out", Quoted(inbound.Tag));
  known_.LeftOut = std::move(leftOut);
}

void Troubles::ForgetLeftOut(std::int64_t inboundId) {
  const auto isMeant = [&](const auto& inbound) { return inbound.InboundID == inboundId; };
  const LockGuard lock(mutex_);
  std::erase_if(known_.LeftOut, isMeant);
  std::erase_if(awaitingPorts_, isMeant);
}

void Troubles::AwaitPort(const InboundConfig& inbound) {
  InboundConfig listener = inbound;
  listener.Settings = {CompactJson(SettingsWithoutClients(inbound.Settings.Text))};
  const LockGuard lock(mutex_);
  std::erase_if(awaitingPorts_, [&](const InboundConfig& earlier) { return earlier.Tag == inbound.Tag; });
  awaitingPorts_.push_back(std::move(listener));
}

bool Troubles::IsPortFreeAgain() {
  const LockGuard lock(mutex_);
  return std::erase_if(awaitingPorts_, [](const auto& inbound) { return TryBind(inbound).has_value(); }) > 0;
}

std::chrono::seconds Troubles::EndUpdate(bool hasSucceeded) {
  const LockGuard lock(mutex_);
  if (hasSucceeded) known_.HeldBack.clear();
  const bool isSettled = hasSucceeded && known_.LeftOut.empty();
  retryAfter_ = isSettled ? 0s : std::clamp(2 * retryAfter_, shortestPause, longestPause);
  return retryAfter_;
}

}  // namespace core
