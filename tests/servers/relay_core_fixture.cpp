/*
 * Writes a core's configuration, starts the core as a child process and waits until it reports
 * that it runs. The configuration is built from the relay's port and secret once, in the
 * constructor, so a core that is stopped and started again returns on the same port with the same
 * clients.
 */
#include "servers/relay_core_fixture.h"

#include <future>

#include <gtest/gtest.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/json/json.h"
#include "core/program/executable.h"
#include "net/own_network_fixture.h"
#include "support/ports.h"

namespace servers {
namespace {

json::object configOf(const Relay& relay) {
  json::array clients;
  const auto add = [&](const std::string& name, std::int64_t row) {
    clients.push_back({{"email", name}, {"id", HexEncode(RelayId(relay.Secret, row, name))}});
  };
  // With a row other than 0 the name has no part in the id, so the last two names are free to
  // choose.
  add("anna", 0), add("ben", 0), add("who has row 7", 7), add("who has row 8", 8);
  json::object inbound{{"tag", "relay"},
                       {"listen", "127.0.0.1"},
                       {"port", relay.Address.Port},
                       {"protocol", "vless"},
                       {"settings", {{"clients", std::move(clients)}, {"decryption", "none"}}}};
  const json::object allow{{"action", "allow"}};
  // Port 0 keeps the port that the client asked for; only the address is replaced.
  json::object outbound{{"tag", "direct"},
                        {"protocol", "freedom"},
                        {"settings", {{"redirect", "127.0.0.1:0"}, {"finalRules", json::array{allow}}}}};
  return {{"inbounds", json::array{std::move(inbound)}}, {"outbounds", json::array{std::move(outbound)}}};
}

}  // namespace

RelayCore::RelayCore(std::int64_t ownPort)
    : Relay(RelayOn(ownPort ? ownPort : test::FreePort(), "secret")), hasOwnNetwork_(ownPort != 0) {
  EXPECT_TRUE(WriteFile(folder_ / "config.json", CompactJson(configOf(Relay))));
  Start();
}

void RelayCore::Start() {
  const std::string file = folder_ / "config.json";
  const char* real = std::getenv("TEST_REAL_CORE");
  const std::string program = real ? real : folder_ / "bin/" + core::GetBinaryName();
  const Command command = hasOwnNetwork_ ? test::InOwnNetwork(fmt::format("{} run -c {}", program, file))
                                         : Command{.Program = program, .Arguments = {"run", "-c", file}};
  // Shared, as the callback lives on with the child process after Start has returned.
  const auto started = std::make_shared<std::promise<void>>();
  const auto read = [started](std::string_view line) {
    if (line.ends_with(" started")) started->set_value();
  };
  core_ = ChildProcess::Start(command, {.Line = read, .Ended = [](const Finished&) {}}).Take();
  // Without this wait a test could dial before the core listens.
  EXPECT_EQ(started->get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
}

}  // namespace servers
