#include "core/program/loader.h"

#include <filesystem>
#include <fstream>

#include "base/files/files.h"
#include "core/core_fixture.h"
#include "core/program/executable.h"

namespace {

using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;

class LoaderTest : public test::CoreTest {
 protected:
  // Counts from the beginning of the test, so later checks compare with an earlier count instead
  // of expecting a fixed one.
  std::size_t Runs() const {
    const auto lines = standin.Lines();
    return static_cast<std::size_t>(
        std::ranges::count_if(lines, [](const std::string& line) { return line.starts_with("convert"); }));
  }
};

TEST_F(LoaderTest, TranslatesAllPiecesInOneRun) {
  const auto built =
      loader->Build({.Inbounds = {ToJson(test::Vless("in-1", {})), ToJson(test::Vless("in-2", {}))},
                     .Outbounds = {{R"({"protocol":"freedom","tag":"o"})"}},
                     .Routing = RawJson{R"({"rules":[],"script":"route.lua"})"}});
  ASSERT_TRUE(built) << built.error().Text;
  EXPECT_THAT(built->Inbounds, SizeIs(2));
  EXPECT_EQ(built->Outbounds.front().Type, "xray.core.OutboundHandlerConfig");
  EXPECT_EQ(built->Routing->Type, "xray.app.router.Config");
  // The entry "script" is taken out before the routing is translated.
  EXPECT_EQ(built->Routing->Bytes, R"({"rules":[]})");
  EXPECT_EQ(Runs(), 1);
}

TEST_F(LoaderTest, RefusesInTheCoresWords) {
  const auto build = [&](const char* inbound) {
    return loader->Build({.Inbounds = {{inbound}}}).error().Text;
  };
  EXPECT_EQ(build(R"({"protocol":"x","port":1,"tag":"t"})"),
            "infra/conf: failed to build inbound config with tag t > unknown config id: x");
  // A core that panics over a piece, instead of refusing it, ends in an ordinary error too.
  EXPECT_THAT(build(R"({"protocol":"vless","listen":""})"), StartsWith("panic: "));
}

TEST_F(LoaderTest, FindsTheRefusedOutboundsAndRemembersThem) {
  std::vector<RawJson> outbounds;
  for (int i = 0; i < 32; ++i)
    outbounds.push_back(
        {fmt::format(R"({{"protocol":"{}","tag":"o{}"}})", i == 5 || i == 20 ? "x" : "freedom", i)});
  const auto verdicts = loader->ValidateOutbounds(outbounds);
  for (std::size_t i = 0; i < outbounds.size(); ++i)
    EXPECT_EQ(verdicts[i].has_value(), i != 5 && i != 20) << i;
  const std::size_t runs = Runs();
  // Asking for each outbound alone would take 32 runs. Halving each refused group takes 19: one
  // for all, two for the halves, and eight more in each half to get down to number 5 or 20.
  EXPECT_LT(runs, 24);
  // Refusals are remembered like approvals, so repeating the whole list starts nothing.
  EXPECT_FALSE(loader->ValidateOutbounds(outbounds)[5]);
  EXPECT_EQ(Runs(), runs);

  // Another core may think otherwise.
  std::filesystem::remove(core::GetBinaryPath(environment));
  // copy_file fails on an existing target, which is why the old program was removed first. The new
  // file makes the remembered verdicts void.
  std::filesystem::copy_file(test::StandinCore::Program(), core::GetBinaryPath(environment));
  EXPECT_FALSE(loader->ValidateOutbounds({outbounds[5]})[0]);
  EXPECT_EQ(Runs(), runs + 1);
}

TEST_F(LoaderTest, AsksAgainWhenAFileWasMissing) {
  const std::vector<RawJson> outbound{{R"({"protocol":"freedom"})"}};
  // The first line is an ordinary log line and must not be taken for the reason; from the second,
  // the leading "failed to load config: " is cut off.
  standin.Give("convert", {.Print = "2024/01/31 23:59:59.123456 [Warning] failed to matter\n"
                                    "failed to load config: open ca.pem: no such file or directory\n",
                           .Status = 1});
  EXPECT_EQ(loader->ValidateOutbounds(outbound)[0].error().Text, "open ca.pem: no such file or directory");
  // The order was used up by the first run. Had the failure been remembered, the outbound would
  // stay refused even once the file is there.
  EXPECT_TRUE(loader->ValidateOutbounds(outbound)[0]);
}

TEST_F(LoaderTest, ADamagedCoreBlamesNoOutbound) {
  const std::string program = core::GetBinaryPath(environment);
  // The first 5000 bytes of a real program, marked executable, look like a core but do not work as
  // one. Such a failure says nothing about the outbound, so it must not be refused.
  ASSERT_TRUE(WriteFile(program, ReadFile("/bin/true").value().substr(0, 5000), 0755));
  EXPECT_TRUE(loader->ValidateOutbounds({{R"({"protocol":"freedom"})"}}).front());
}

TEST_F(LoaderTest, WithoutACoreEverythingPasses) {
  std::filesystem::remove(core::GetBinaryPath(environment));
  // The same protocol is refused when a core is there to judge it. Build fails all the same, since
  // it needs the core's translation and not just a verdict.
  EXPECT_TRUE(loader->ValidateOutbounds({{R"({"protocol":"x"})"}})[0]);
  EXPECT_TRUE(loader->TestConfig("{}"));
  EXPECT_FALSE(loader->Build({.Outbounds = {{"{}"}}}));
}

TEST_F(LoaderTest, TestsAWholeConfiguration) {
  EXPECT_TRUE(loader->TestConfig(core::WriteConfig(Stored()).value()));
  // The user "a" is listed twice on one inbound. The text is well-formed, so it takes a test of
  // the whole configuration to find this.
  Edit([](core::Config& config) { config.InboundConfigs.push_back(test::Vless("in-1", {"a", "a"})); });
  EXPECT_THAT(loader->TestConfig(core::WriteConfig(Stored()).value()).error().Text,
              HasSubstr("User a already exists."));
}

TEST(NoiseScripts, LeadIntoTheBinFolderWhenTheyAreOnlyThere) {
  const test::TemporaryFolder folder;
  std::ofstream(folder / "noise.lua") << "-";
  // Tells whether the script's path was changed to the file in the folder. That happens for a
  // "noise" entry, in upper or lower case, in the "udp" list, and if the file exists there.
  const auto localized = [&](const std::string& list, const std::string& type, const std::string& script) {
    const std::string text = fmt::format(
        R"({{"streamSettings":{{"finalmask":{{"{}":[{{"type":"{}","settings":{{"script":"{}"}}}}]}}}}}})",
        list, type, script);
    const std::string changed = core::LocalizeNoiseScripts({text}, folder.Path()).Text;
    return changed.contains("\"script\":\"" + folder / "noise.lua" + "\"");
  };
  EXPECT_TRUE(localized("udp", "noise", "noise.lua"));
  EXPECT_TRUE(localized("udp", "Noise", "noise.lua"));
  EXPECT_FALSE(localized("tcp", "noise", "noise.lua"));
  EXPECT_FALSE(localized("udp", "header", "noise.lua"));
  EXPECT_FALSE(localized("udp", "noise", "other.lua"));
  EXPECT_FALSE(localized("udp", "noise", ""));
}

}  // namespace
