#include "core/trial/refusals.h"

#include "base/files.h"
#include "core/config/bind_conflicts.h"

namespace core {
namespace {

using namespace std::chrono_literals;
using Inbounds = std::span<const InboundConfig>;

constexpr auto startTime = 5s;

// Drops the steps that only lead to the inbound, or that every refusal begins with.
std::string causeOf(std::string words) {
  if (const std::size_t inbound = words.find("inbound config with tag "); inbound != words.npos)
    if (const std::size_t cause = words.find(" > ", inbound); cause != words.npos)
      return words.substr(cause + 3);
  constexpr std::string_view opening = "Failed to start: ";
  return words.starts_with(opening) ? words.substr(opening.size()) : words;
}

void bisect(Inbounds inbounds, const std::function<Result<void>(Inbounds)>& ask, RefusedInbounds& refused) {
  if (inbounds.empty()) return;
  const Result<void> verdict = ask(inbounds);
  if (verdict) return;
  if (inbounds.size() == 1) return refused.push_back({inbounds.front().Tag, causeOf(verdict.error().Text)});
  bisect(inbounds.first(inbounds.size() / 2), ask, refused);
  bisect(inbounds.subspan(inbounds.size() / 2), ask, refused);
}

// Succeeds unless the core exits before its API answers.
Result<void> tryStart(const Environment& environment, Config config) {
  const PrivateFolder folder = TRY(PrivateFolder::Create());
  Process process(environment, std::move(config), {}, folder.Path() + "/config.json");
  TRY(process.Start());
  const auto api = CoreApi::Connect(process.GetAPIPort());
  if (api) AwaitAnswer(process, **api, startTime);
  else process.WaitForEnd(1s);
  if (process.IsRunning()) return {};
  return Fail("{}", process.GetResult());
}

}  // namespace

std::span<const Field> RefusedInbound::Fields() {
  static constexpr Field fields[] = {Key<&RefusedInbound::Tag>("tag"),
                                     Key<&RefusedInbound::Reason>("reason")};
  return fields;
}

RefusedInbounds FindUnbindableInbounds(Inbounds inbounds) {
  RefusedInbounds refused;
  for (const InboundConfig& inbound : inbounds)
    if (const Result<void> bound = TryBind(inbound); !bound)
      refused.push_back({inbound.Tag, bound.error().Text});
  return refused;
}

RefusedInbounds FindRefusedInbounds(Loader& loader, const Config& config, Inbounds inbounds) {
  const auto test = [&](Inbounds some) -> Result<void> {
    const Config alone{.InboundConfigs = {some.begin(), some.end()}, .Env = config.Env};
    return loader.TestConfig(TRY(WriteConfig(alone)));
  };
  RefusedInbounds refused;
  bisect(inbounds, test, refused);
  const bool refusesAnything = !refused.empty() && refused.size() == inbounds.size() && !test({});
  return refusesAnything ? RefusedInbounds() : refused;
}

RefusedInbounds FindUnstartableInbounds(const Environment& environment, const Config& config) {
  Config base = config;
  std::vector<InboundConfig> suspects = std::exchange(base.InboundConfigs, {});
  if (const InboundConfig* api = FindInbound(config, "api")) base.InboundConfigs.push_back(*api);
  std::erase_if(suspects, [](const InboundConfig& inbound) { return inbound.Tag == "api"; });
  const auto start = [&](Inbounds some) {
    Config trial = base;
    std::ranges::copy(some, std::back_inserter(trial.InboundConfigs));
    return tryStart(environment, std::move(trial));
  };
  RefusedInbounds refused;
  if (!suspects.empty() && start({})) bisect(suspects, start, refused);
  return refused;
}

void Omit(std::vector<InboundConfig>& inbounds, const RefusedInbounds& refused) {
  std::erase_if(inbounds, [&](const InboundConfig& inbound) {
    return std::ranges::find(refused, inbound.Tag, &RefusedInbound::Tag) != refused.end();
  });
}

void AwaitAnswer(const Process& process, CoreApi& api, std::chrono::milliseconds patience) {
  const auto deadline = std::chrono::steady_clock::now() + patience;
  while (process.IsRunning() && std::chrono::steady_clock::now() < deadline)
    if (api.WaitUntilReady(50ms)) return;
}

}  // namespace core
