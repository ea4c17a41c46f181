// Whoever has written a backup can have put anything into it. These tests restore whole databases, while the
// host's tools only note how they are called.
#include <filesystem>

#include <gmock/gmock.h>

#include "app/core_panel_fixture.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "core/program/executable.h"
#include "net/certificates.h"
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
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class ForeignBackupTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    // The return inside PanelTest::SetUp() doesn't end this method, so a skipped test would start
    // panels without this line.
    if (IsSkipped()) return;
    // Each script appends its name and arguments to the file, then whatever it gets on its input.
    // Commands that "ip" reads as a batch thus stand there as lines of their own.
    for (const char* tool : {"ip", "awg", "nft", "iptables", "modprobe"})
      ASSERT_TRUE(WriteFile(
          tools / tool, fmt::format("#!/bin/sh\n{{ echo \"{} $*\"; cat; }} >>'{}'\n", tool, calls), 0755));
    ::setenv("PATH", (tools.Path() + ":" + path).c_str(), 1);
    source = &StartPanel(On(GetParam()));
    const auto variables = On(GetParam());
    standin.emplace(variables.at("TOLVI_BIN_FOLDER"));
    target = &StartPanel(variables);
  }

  // The order matters: were PATH put back first, panels that end would call the real tools of the
  // host.
  void TearDown() override {
    PanelTest::TearDown();  // the panels take back what the host's tools were to do
    ::setenv("PATH", path.c_str(), 1);
  }

  db::Database& database() const { return source->Panel->Wings.Storage.Database; }

  // Changes the template without the checks that forms make.
  void changeTemplate(const std::function<void(json::object& config)>& change) const {
    store::Settings& settings = source->Panel->Wings.Storage.Settings;
    // Starts from the template in force, so what a test doesn't touch stays valid and the core can
    // start.
    json::object config = Json(settings.GetXrayConfigTemplate().value()).as_object();
    change(config);
    ASSERT_TRUE(settings.SetString("xrayTemplateConfig", CompactJson(config)));
  }

  // Returns the new inbound's id.
  std::int64_t add(json::object inbound) const {
    // Neither insert nor emplace replaces a key that is there. What the caller gives, such as the
    // protocol and settings of tunnelAt(), wins over these defaults.
    inbound.insert({{"enable", true}, {"port", test::FreePort()}});
    inbound.emplace("protocol", "vless");
    inbound.emplace("settings", Json(R"({"clients": [], "decryption": "none"})"));
    // Goes through the API and its checks. Values that the API would refuse are written to the
    // database afterwards.
    const json::object answer = source->Post("/inbounds/add", inbound);
    EXPECT_EQ(answer.at("success"), true) << answer;
    return answer.at("obj").at("id").to_number<std::int64_t>();
  }

  // Restores on the target what the source has.
  void restore() const {
    // The backup is taken while the source still runs, and the source stops before the target
    // takes over its inbounds with their ports.
    const host::BackupFile backup = source->Panel->Wings.Upkeep.Backups.GetDb(Context(), "").value();
    source->Panel->Stop();  // frees the ports
    host::Import& import = target->Panel->Wings.Upkeep.Import;
    const host::Upload upload = import.NewUpload().value();
    std::filesystem::copy_file(backup.Path, upload.Path);
    const auto restored = import.ImportDB(upload, host::HostSettings::Keep, host::Purpose::TakeOver);
    ASSERT_TRUE(restored) << restored.error().Text;
    // Whatever the backup holds, the core must run: a bad part is left out and the rest goes on.
    ASSERT_TRUE(target->Panel->Wings.Core.Xray.IsXrayRunning());
  }

  // Reads the file that the target wrote for the core, not what its database holds.
  json::value coreConfig() const { return Json(ReadFile(core::GetConfigPath(target->Environment)).value()); }

  core::RefusedInbounds leftOut() const {
    return target->Panel->Wings.Host.Monitor.CurrentStatus().Xray.LeftOut;
  }

  // Remembered when the fixture is constructed, before SetUp() puts the folder of scripts in
  // front.
  const std::string path = std::getenv("PATH");
  const test::TemporaryFolder tools;
  // Built from tools, so it has to be declared after it.
  const std::string calls = tools / "calls";
  // Plays the folder of other programs on the host, which the core must leave alone.
  const test::TemporaryFolder elsewhere;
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
  // The fifth from the end holds a NUL, hence the explicit length; a plain literal would end at
  // "lo". The last one has 16 characters, one more than Linux allows for an interface.
  const std::string hostile[] = {
      "lo\nnetns exec a sh",    "lo;sh", "lo sh",       "\"lo\"",   "$(sh)",
      std::string("lo\0sh", 5), "../lo", "/etc/passwd", "-batch a", std::string(16, 'a')};
  // Strange but allowed. It must reach the commands, which proves that the scripts note them and
  // that names aren't refused wholesale.
  constexpr const char* odd = "wan.7@lo:1-_";
  int number = 0;
  // The tunnel gets a client because the commands looked for below set the addresses of clients.
  const auto addTunnel = [&](const std::string& interface) {
    const std::int64_t id = add(tunnelAt(interface, ++number));
    const json::object client{{"email", fmt::format("client{}", number)}, {"enable", true}};
    source->Post("/clients/add", {{"client", client}, {"inboundIds", json::array{id}}});
    return id;
  };
  std::vector<std::string> tags;
  for (const std::string& name : hostile) {
    // Made with a valid name first, as the API refuses the hostile one, which the update below
    // checks.
    const std::int64_t id = addTunnel("lo");
    json::object form = tunnelAt(name, number);
    form["port"] = test::FreePort();
    EXPECT_EQ(source->Post(fmt::format("/inbounds/update/{}", id), form).at("success"), false) << name;

    const Inbound stored = store::GetInbound(database(), id).value();
    json::value settings = Json(stored.Settings.Text);
    // Alternates between the two settings that name an interface. The first name goes to
    // ipv6ExternalInterface with number 1, the second to externalInterface in kernel mode with
    // number 2.
    const bool isInKernel = number % 2 == 0;
    settings.at("server").as_object()["kernelMode"] = isInKernel;
    settings.at("server").as_object()[isInKernel ? "externalInterface" : "ipv6ExternalInterface"] = name;
    // Written past the API, as somebody could who prepares a backup by hand.
    ASSERT_TRUE(
        database().Execute("UPDATE inbounds SET settings = ? WHERE id = ?", CompactJson(settings), id));
    tags.push_back(stored.Tag);
  }
  addTunnel(odd);
  // Forgets the calls that the source made while its tunnels were added.
  std::filesystem::remove(calls);
  restore();

  for (const std::string& tag : tags)
    EXPECT_THAT(leftOut(), Contains(AllOf(Field(&RefusedPart::Tag, tag),
                                          Field(&RefusedPart::Reason, HasSubstr("invalid interface name")))));
  target->Panel.reset();  // waits for the commands
  // Split into lines, so that a name with a newline which got through would leave a line such as
  // "netns exec a sh", which matches none of the patterns below.
  const std::vector<std::string> lines = Split(ReadFile(calls).value_or(""), '\n');
  // The number is 11 by now, that of the tunnel with the odd name. The blank at the end makes sure
  // that the name arrived whole.
  EXPECT_THAT(lines, Contains(StartsWith(fmt::format("addr replace fd00:{}::2/128 dev {} ", number, odd))));
  // The source removes its own from "lo".
  for (const std::string& line : lines)
    EXPECT_THAT(line, AnyOf("", "ip -6 -force -batch -", StartsWith("modprobe "), HasSubstr(odd),
                            testing::MatchesRegex("addr del fd00:[0-9]+::2/128 dev lo")));
}

TEST_P(ForeignBackupTest, TheCoreWritesNoFileOfOthers) {
  // The lock file lies beside the path "composer", on which the core's API and an inbound are told
  // to listen further down.
  const std::string lock = elsewhere / "composer.lock";
  ASSERT_TRUE(WriteFile(lock, "somebody's"));
  const std::string file = elsewhere / "file";
  // Go's JSON reader ignores case when it matches keys and takes the long s and the Kelvin sign
  // for s and k. To the core, all three keys mean the same setting.
  const json::object tls{{"masterKeyLog", file}, {"MASTERKEYLOG", file}, {"ma\u017fter\u212aeyLog", file}};
  const json::object stream{{"network", "tcp"}, {"security", "tls"}, {"tlsSettings", tls}};
  changeTemplate([&](json::object& config) {
    // Variants of a path, with a NUL or a backslash near the end, and a key spelled with long s.
    config["log"] = {
        {"access", file + std::string("\0/.", 3)}, {"acce\u017f\u017f", file}, {"error", file + "\\."}};
    config["env"] = {{"xray.location.asset", elsewhere.Path()}};
    config["geodata"] =
        Json(R"({"cron": "@every 1s", "assets": [{"url": "https://a.test", "file": "a.dat"}]})");
    config["api"].as_object()["listen"] = elsewhere / "composer";
    config["outbounds"].as_array().push_back(
        {{"tag", "other"}, {"protocol", "freedom"}, {"streamSettings", stream}});
    config["inbounds"].as_array().push_back({{"tag", "own"},
                                             {"listen", "127.0.0.1"},
                                             {"port", test::FreePort()},
                                             {"protocol", "vless"},
                                             {"settings", Json(R"({"decryption": "none"})")},
                                             {"streamSettings", stream}});
  });
  add({});
  // Without a condition this changes each inbound there is, so the one for the socket is added
  // afterwards.
  ASSERT_TRUE(database().Execute("UPDATE inbounds SET stream_settings = ?", CompactJson(stream)));
  const std::int64_t onSocket = add({});
  // The part after the comma is the mode of the socket, not of its name.
  ASSERT_TRUE(database().Execute("UPDATE inbounds SET listen = ? WHERE id = ?", elsewhere / "composer,0777",
                                 onSocket));
  restore();

  json::value config = coreConfig();
  config.as_object().erase("env");
  // Searches the whole text apart from "env", so a path is found under whatever key it may have
  // survived.
  EXPECT_THAT(CompactJson(config), Not(HasSubstr(elsewhere.Path())));
  EXPECT_EQ(config.at("geodata").at("assets"), json::array());
  // Exactly one inbound is left out, the one on the socket. Those with a key log stay, without
  // that setting.
  EXPECT_THAT(leftOut(), ElementsAre(Field(&RefusedPart::Reason, HasSubstr("belongs to another program"))));
  EXPECT_EQ(ReadFile(lock).value(), "somebody's");
  // The lock is still the one entry of the folder, so nothing was created beside it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(elsewhere.Path()), {}), 1);
}

// The counterpart of the tests above: blanks in paths, a socket's mode and downloads of one's own
// must survive a restore.
TEST_P(ForeignBackupTest, WhatIsOddButHarmlessGoesOn) {
  const std::string socket = elsewhere / "web server.sock,0666";
  const std::string certificate = elsewhere / "any where.pem";
  const net::KeyPair pair = net::SelfSigned({"a.test"}).value();
  // One file holds both certificate and key, so both settings below can name it.
  ASSERT_TRUE(WriteFile(certificate, pair.CertificatePem + pair.KeyPem));
  const json::value downloads =
      Json(R"({"cron": "0 4 * * *", "assets": [{"file": "my lists/Own.DAT", "url": "https://a.test"}]})");
  changeTemplate([&](json::object& config) {
    config["log"] = {{"access", "/srv/my logs/core access"}};
    config["env"] = {{"xray.buf.readv", "enable"}};
    config["geodata"] = downloads;
  });
  add({{"listen", socket}});
  const json::object files{{"certificateFile", certificate}, {"keyFile", certificate}};
  add({{"streamSettings",
        json::object{{"network", "tcp"},
                     {"security", "tls"},
                     {"tlsSettings", json::object{{"certificates", json::array{files}}}}}}});
  restore();

  EXPECT_THAT(leftOut(), testing::IsEmpty());
  const json::value config = coreConfig();
  // The folder of the log is replaced by the target's own, while the file name stays, blank
  // included.
  EXPECT_EQ(FindText(config.at("log"), "access"), target->Environment.GetLogFolder() + "/core access");
  EXPECT_EQ(config.at("env"), Json(R"({"xray.buf.readv": "enable"})"));
  // Compared as a whole, so neither the schedule nor the blank and capitals in the file name may
  // change.
  EXPECT_EQ(config.at("geodata"), downloads);
  EXPECT_THAT(CompactJson(config), AllOf(HasSubstr(socket), HasSubstr(certificate)));
}

TEST_ON_BOTH_ENGINES(ForeignBackupTest);

}  // namespace
