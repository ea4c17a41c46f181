/*
 * Keeps the latest claims in memory and answers a caller with those of other processes that use
 * its token.
 */
#include "nodes/master_calls.h"

#include "base/text/text.h"
#include "runtime/node/headers.h"

namespace nodes {
namespace {

constexpr UnixMs longestSilence = 20'000;
constexpr std::size_t longestClaim = 1000;
constexpr std::size_t mostOthers = 5;  // with one token

}  // namespace

std::string MasterCalls::Meet(Caller caller) {
  const UnixMs now = steady_();
  const auto calls = calls_.Lock();
  std::vector<std::string> others;
  std::erase_if(*calls, [&](const Call& call) {
    if (now - call.At > longestSilence) return true;
    if (call.By.Token != caller.Token) return false;
    if (call.By.Process == caller.Process) return true;
    others.push_back(call.By.Claim);
    return false;
  });
  // One drop is enough, as a call adds at most one entry: with six others, the oldest goes and
  // five are returned.
  if (others.size() > mostOthers) {
    others.erase(others.begin());
    calls->erase(std::ranges::find(*calls, caller.Token, [](const Call& call) { return call.By.Token; }));
  }
  // The caller's earlier entry is gone by now, so an empty or overlong claim withdraws it.
  if (!caller.Claim.empty() && caller.Claim.size() <= longestClaim)
    calls->push_back({.By = std::move(caller), .At = now});
  return others.empty() ? runtime::NoClaims : Join(others, ",");
}

}  // namespace nodes
