/*
 * Narrows the refusal of a whole list down to the inbounds that cause it. findRefused asks a
 * question about all of them, then about none, and bisect splits the list until single inbounds
 * remain; the question is either a test by the loader or a real start of the core.
 * FindUnbindableInbounds tries each inbound in turn instead.
 */
#include "core/trial/refusals.h"

#include <set>

#include "core/config/bind_conflicts.h"
#include "core/config/socket_files.h"
#include "core/trial/start.h"

namespace core {
namespace {

using Inbounds = std::span<const InboundConfig>;

// Drops the steps that only lead to the inbound, or that every refusal begins with.
std::string causeOf(std::string words) {
  // For example, "a > inbound config with tag x > b > c" becomes "b > c".
  if (const std::size_t inbound = words.find("inbound config with tag "); inbound != words.npos)
    if (const std::size_t cause = words.find(" > ", inbound); cause != words.npos)
      return words.substr(cause + 3);
  constexpr std::string_view opening = "Failed to start: ";
  return words.starts_with(opening) ? words.substr(opening.size()) : words;
}

using Question = std::function<Result<void>(Inbounds)>;

// `refusal` is the answer about all of these inbounds.
void bisect(Inbounds inbounds, const Error& refusal, const Question& ask, RefusedInbounds& refused) {
  if (inbounds.size() == 1)
    return refused.push_back({inbounds.front().Tag, causeOf(refusal.Text), inbounds.front().InboundID});
  // Both halves are asked, since each may hold refused ones. Of five inbounds with only the third
  // at fault, the first two pass, the other three are refused, then the third alone is refused and
  // the last two pass. If both halves pass, nothing is added.
  const std::size_t half = inbounds.size() / 2;
  for (const Inbounds some : {inbounds.first(half), inbounds.subspan(half)})
    if (const Result<void> verdict = ask(some); !verdict) bisect(some, verdict.error(), ask, refused);
}

// Fails if even no inbounds at all are refused. Then they aren't to blame, and a search would only take long.
Result<RefusedInbounds> findRefused(Inbounds inbounds, const Question& ask) {
  RefusedInbounds refused;
  if (inbounds.empty()) return refused;
  if (const Result<void> verdict = ask(inbounds); !verdict) {
    TRY(ask({}));
    bisect(inbounds, verdict.error(), ask, refused);
  }
  return refused;
}

}  // namespace

RefusedInbounds FindUnbindableInbounds(Inbounds inbounds) {
  RefusedInbounds refused;
  std::set<std::string> sockets;
  for (const InboundConfig& inbound : inbounds) {
    Result<void> bound = TryBind(inbound);
    // TryBind gets one inbound at a time, so the paths are remembered here: the first inbound with
    // a path keeps it, and later ones are refused.
    if (const std::string path = SocketPathOf(inbound); !path.empty() && !sockets.insert(path).second)
      bound = Fail("can't bind {}: address already in use", path);
    if (!bound) refused.push_back({inbound.Tag, bound.error().Text, inbound.InboundID});
  }
  return refused;
}

RefusedInbounds FindRefusedInbounds(Loader& loader, const Config& config, Inbounds inbounds) {
  const auto test = [&](Inbounds some) -> Result<void> {
    const Config alone{.InboundConfigs = {some.begin(), some.end()}, .Env = config.Env};
    return loader.TestConfig(TRY(WriteConfig(alone)));
  };
  // The list is also empty if even no inbounds at all are refused. Trials::judgeTemplate then
  // returns the refusal it already has.
  return findRefused(inbounds, test).value_or(RefusedInbounds());
}

Result<RefusedInbounds> FindUnstartableInbounds(const Environment& environment, const Config& config,
                                                Inbounds inbounds) {
  const Config variables{.Env = config.Env};
  return findRefused(inbounds, [&](Inbounds some) { return TryStart(environment, variables, some); });
}

void Omit(std::vector<InboundConfig>& inbounds, const RefusedInbounds& refused) {
  std::erase_if(inbounds, [&](const InboundConfig& inbound) {
    return std::ranges::find(refused, inbound.Tag, &RefusedPart::Tag) != refused.end();
  });
}

}  // namespace core
