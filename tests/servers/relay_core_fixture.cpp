#include "servers/relay_core_fixture.h"

#include <future>

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/json/json.h"
#include "core/program/executable.h"
#include "net/own_network_fixture.h"
#include "support/ports.h"

namespace servers {
namespace {

json::object configOf(const std::vector<std::string>& emails, const std::string& password,
                      std::int64_t port) {
  json::array accounts;
  for (const std::string& email : emails) accounts.push_back({{"user", email}, {"pass", password}});
  json::object inbound{
      {"tag", "relay"},
      {"listen", "127.0.0.1"},
      {"port", port},
      {"protocol", "socks"},
      {"settings", {{"auth", "password"}, {"udp", true}, {"accounts", std::move(accounts)}}}};
  json::object outbound{
      {"tag", "direct"}, {"protocol", "freedom"}, {"settings", {{"redirect", "127.0.0.1:0"}}}};
  return {{"inbounds", json::array{std::move(inbound)}}, {"outbounds", json::array{std::move(outbound)}}};
}

}  // namespace

RelayCore::RelayCore(const std::vector<std::string>& emails, const std::string& password,
                     std::int64_t ownPort)
    : port_(ownPort ? ownPort : test::FreePort()) {
  const std::string file = folder_ / "config.json";
  EXPECT_TRUE(WriteFile(file, CompactJson(configOf(emails, password, port_))));
  const char* real = std::getenv("TEST_REAL_CORE");
  const std::string program = real ? real : folder_ / "bin/" + core::GetBinaryName();
  const Command command = ownPort ? test::InOwnNetwork(fmt::format("{} run -c {}", program, file))
                                  : Command{.Program = program, .Arguments = {"run", "-c", file}};
  const auto started = std::make_shared<std::promise<void>>();
  const auto read = [started](std::string_view line) {
    if (line.ends_with(" started")) started->set_value();
  };
  core_ = ChildProcess::Start(command, {.Line = read, .Ended = [](const Finished&) {}}).Take();
  EXPECT_EQ(started->get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
}

net::Endpoint RelayCore::Address() const {
  return {net::Ip::Parse("127.0.0.1").Take(), static_cast<std::uint16_t>(port_)};
}

}  // namespace servers
