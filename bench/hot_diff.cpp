// Comparing two equal configurations with 50,000 clients in one inbound: at most the time to write one.
// Finding the one client that is new: at most ten times as long.
#include "core/live/diff.h"
#include "table.h"

namespace {

core::Config withClients(int count) {
  std::string list;
  for (int i = 0; i < count; ++i)
    list += fmt::format(R"({}{{"email":"client-{}@example.org","id":"{:08d}-0000-4000-8000-000000000000"}})",
                        i ? "," : "", i, i);
  core::Config config;
  config.InboundConfigs = {{.Port = 443,
                            .Protocol = "vless",
                            .Settings = {R"({"clients":[)" + list + R"(],"decryption":"none"})"},
                            .Tag = "in-443"}};
  return config;
}

}  // namespace

int main() {
  const core::Config running = withClients(50'000);
  const core::Config same = withClients(50'000);
  const core::Config more = withClients(50'001);
  const auto write = [&] { return core::WriteConfig(running)->size(); };
  const auto compare = [&] {
    return core::Equals(running, same) && core::ComputeHotDiff(running, same)->Empty();
  };
  const auto findNewClient = [&] { return core::ComputeHotDiff(running, more)->AddedUsers.size(); };
  const bool holds = bench::AtMost("equal configurations compared, beside writing one", 1, compare, write);
  return bench::AtMost("a new client found in them, beside writing one", 10, findNewClient, write) && holds
             ? 0
             : 1;
}
