// Whoever has written a backup can have put anything into it. These tests restore whole databases, while the
// host's tools only note how they are called.
#include <filesystem>

#include <gmock/gmock.h>

#include "app/core_panel_fixture.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "store/inbounds/rows.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/temporary_folder.h"

namespace {

using core::RefusedPart;
using test::Json;
using test::RunningPanel;
using testing::AllOf;
using testing::AnyOf;
using testing::Contains;
using testing::Field;
using testing::HasSubstr;
using testing::StartsWith;

class ForeignBackupTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    for (const char* tool : {"ip", "awg", "nft", "iptables", "modprobe"})
      ASSERT_TRUE(WriteFile(
          tools / tool, fmt::format("#!/bin/sh\n{{ echo \"{} $*\"; cat; }} >>'{}'\n", tool, calls), 0755));
    ::setenv("PATH", (tools.Path() + ":" + path).c_str(), 1);
    source = &StartPanel(On(GetParam()));
    const auto variables = On(GetParam());
    standin.emplace(variables.at("TOLVI_BIN_FOLDER"));
    target = &StartPanel(variables);
  }

  void TearDown() override {
    PanelTest::TearDown();  // the panels take back what the host's tools were to do
    ::setenv("PATH", path.c_str(), 1);
  }

  db::Database& database() const { return source->Panel->Wings.Storage.Database; }

  // Returns the new inbound's id.
  std::int64_t add(json::object inbound) const {
    inbound.insert({{"enable", true}, {"port", test::FreePort()}});
    inbound.emplace("protocol", "vless");
    inbound.emplace("settings", Json(R"({"clients": [], "decryption": "none"})"));
    const json::object answer = source->Post("/inbounds/add", inbound);
    EXPECT_EQ(answer.at("success"), true) << answer;
    return answer.at("obj").at("id").to_number<std::int64_t>();
  }

  // Restores on the target what the source has.
  void restore() const {
    const host::BackupFile backup = source->Panel->Wings.Upkeep.Backups.GetDb(Context(), "").value();
    source->Panel->Stop();  // frees the ports
    host::Import& import = target->Panel->Wings.Upkeep.Import;
    const host::Upload upload = import.NewUpload().value();
    std::filesystem::copy_file(backup.Path, upload.Path);
    const auto restored = import.ImportDB(upload, host::HostSettings::Keep, host::Purpose::TakeOver);
    ASSERT_TRUE(restored) << restored.error().Text;
    ASSERT_TRUE(target->Panel->Wings.Core.Xray.IsXrayRunning());
  }

  core::RefusedInbounds leftOut() const {
    return target->Panel->Wings.Host.Monitor.CurrentStatus().Xray.LeftOut;
  }

  const std::string path = std::getenv("PATH");
  const test::TemporaryFolder tools;
  const std::string calls = tools / "calls";
  std::optional<test::StandinCore> standin;
  RunningPanel* source = nullptr;
  RunningPanel* target = nullptr;
};

// An AmneziaWG inbound whose clients have IPv6 addresses of the host.
json::object tunnelAt(const std::string& interface, int number) {
  const json::object server{{"subnetIp", fmt::format("10.9.{}.0", number)},
                            {"ipv6Enabled", true},
                            {"ipv6Subnet", fmt::format("fd00:{}::/64", number)},
                            {"ipv6ExternalInterface", interface}};
  return {{"protocol", "amneziawg"}, {"settings", json::object{{"server", server}}}};
}

TEST_P(ForeignBackupTest, NamesOfInterfacesReachNoCommand) {
  const std::string hostile[] = {
      "lo\nnetns exec a sh",    "lo;sh", "lo sh",       "\"lo\"",   "$(sh)",
      std::string("lo\0sh", 5), "../lo", "/etc/passwd", "-batch a", std::string(16, 'a')};
  constexpr const char* odd = "wan.7@lo:1-_";
  int number = 0;
  const auto addTunnel = [&](const std::string& interface) {
    const std::int64_t id = add(tunnelAt(interface, ++number));
    const json::object client{{"email", fmt::format("client{}", number)}, {"enable", true}};
    source->Post("/clients/add", {{"client", client}, {"inboundIds", json::array{id}}});
    return id;
  };
  std::vector<std::string> tags;
  for (const std::string& name : hostile) {
    const std::int64_t id = addTunnel("lo");
    json::object form = tunnelAt(name, number);
    form["port"] = test::FreePort();
    EXPECT_EQ(source->Post(fmt::format("/inbounds/update/{}", id), form).at("success"), false) << name;

    const Inbound stored = store::GetInbound(database(), id).value();
    json::value settings = Json(stored.Settings.Text);
    const bool isInKernel = number % 2 == 0;
    settings.at("server").as_object()["kernelMode"] = isInKernel;
    settings.at("server").as_object()[isInKernel ? "externalInterface" : "ipv6ExternalInterface"] = name;
    ASSERT_TRUE(
        database().Execute("UPDATE inbounds SET settings = ? WHERE id = ?", CompactJson(settings), id));
    tags.push_back(stored.Tag);
  }
  addTunnel(odd);
  std::filesystem::remove(calls);
  restore();

  for (const std::string& tag : tags)
    EXPECT_THAT(leftOut(), Contains(AllOf(Field(&RefusedPart::Tag, tag),
                                          Field(&RefusedPart::Reason, HasSubstr("invalid interface name")))));
  target->Panel.reset();  // waits for the commands
  const std::vector<std::string> lines = Split(ReadFile(calls).value_or(""), '\n');
  EXPECT_THAT(lines, Contains(StartsWith(fmt::format("addr replace fd00:{}::2/128 dev {} ", number, odd))));
  // The source removes its own from "lo".
  for (const std::string& line : lines)
    EXPECT_THAT(line, AnyOf("", "ip -6 -force -batch -", StartsWith("modprobe "), HasSubstr(odd),
                            testing::MatchesRegex("addr del fd00:[0-9]+::2/128 dev lo")));
}

TEST_ON_BOTH_ENGINES(ForeignBackupTest);

}  // namespace
