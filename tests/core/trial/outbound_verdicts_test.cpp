/*
 * Checks how OutboundVerdicts finds out which outbounds the core refuses without starting it once
 * for each. Judge returns one result per outbound in the order given and remembers verdicts for
 * later calls; Runs counts how often the core was started, which is how the tests tell a
 * remembered verdict from a new one. Refusals the core didn't pronounce itself carry the errors
 * Untried or Unjudged.
 */
#include "core/trial/outbound_verdicts.h"

#include <filesystem>

#include "base/files/files.h"
#include "core/core_fixture.h"
#include "core/program/executable.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class OutboundVerdictsTest : public test::CoreTest {
 protected:
  // The number goes into the port to make outbounds differ, while the tag is the same for all, so
  // a verdict can't be matched by tag.
  static json::value Vless(int number, const std::string& id = "b831381d-6324-4d53-ad4f-8cda48b30811") {
    return {
        {"tag", "same"},
        {"protocol", "vless"},
        {"settings", {{"address", "a.test"}, {"port", 1000 + number}, {"id", id}, {"encryption", "none"}}}};
  }

  // The core finds this fault only after it has loaded the whole configuration, and doesn't tell whose it is.
  static json::value BadKey(int number) {
    // This method takes a base64 key of 16 bytes as its password, which "short" is not.
    const json::object server{{"address", "a.test"},
                              {"port", 1000 + number},
                              {"method", "2022-blake3-aes-128-gcm"},
                              {"password", "short"}};
    return {{"tag", "same"}, {"protocol", "shadowsocks"}, {"settings", {{"servers", json::array{server}}}}};
  }

  core::OutboundVerdicts verdicts{environment};
};

TEST_F(OutboundVerdictsTest, FindsEachRefusedOutboundAndRemembersAll) {
  const std::string secret = "not-an-id-but-a-secret-all-the-same-for-sure";
  std::vector<json::value> outbounds;
  for (int i = 0; i < 600; ++i)
    outbounds.push_back(i == 20 || i == 300 ? Vless(i, secret) : i == 77 ? BadKey(i) : Vless(i));
  const auto judged = verdicts.Judge({}, outbounds);
  for (int i = 0; i < 600; ++i) EXPECT_EQ(judged[i].has_value(), i != 20 && i != 77 && i != 300) << i;
  // The error is shown to people, so the refused id must not be repeated in it.
  EXPECT_THAT(judged[20].error().Text, Not(HasSubstr(secret)));
  EXPECT_THAT(judged[20].error().Text,
              Not(HasSubstr("tag")));  // its place in the batch tells nobody anything
  const int runs = verdicts.Runs();
  // Fewer than 25 runs for 600 outbounds are possible only if many are tested together.
  EXPECT_LT(runs, 25);

  // The tag has no part in the verdict, so the renamed outbounds are all known already and cost no
  // further run.
  for (json::value& outbound : outbounds) outbound.get_object()["tag"] = "other";
  EXPECT_FALSE(verdicts.Judge({}, outbounds)[77]);
  EXPECT_EQ(verdicts.Runs(), runs);
}

TEST_F(OutboundVerdictsTest, ManyRefusalsHideNoOutboundOfAnotherKind) {
  std::vector<json::value> outbounds;
  // One in twenty is good: 100 good ones among 1900 with the same fault.
  for (int i = 0; i < 2000; ++i) outbounds.push_back(i % 20 == 7 ? Vless(i) : BadKey(i));
  const auto judged = verdicts.Judge({}, outbounds);
  for (int i = 0; i < 2000; ++i) EXPECT_EQ(judged[i].has_value(), i % 20 == 7) << i;
  // Number 1999 was not tried by itself. It counts as refused for a fault already seen, and its
  // text names that fault.
  EXPECT_TRUE(judged[1999].error().Is(core::Untried));
  EXPECT_THAT(judged[1999].error().Text, HasSubstr("bad key"));
  const int runs = verdicts.Runs();
  EXPECT_LE(runs, 100);
  EXPECT_FALSE(verdicts.Judge({}, outbounds)[0]);
  // Untried refusals are not kept as verdicts, so a second call asks the core again.
  EXPECT_GT(verdicts.Runs(), runs);
}

TEST_F(OutboundVerdictsTest, ASlowCoreCostsNoMoreThanTheGivenTime) {
  // Every test run now hangs, so only the time limit of the context ends the call.
  standin.Give("test", {.Hang = true, .Always = true});
  const std::vector<json::value> outbounds = {Vless(1), Vless(2)};
  const auto judged = verdicts.Judge(Context().WithTimeout(std::chrono::milliseconds(300)), outbounds);
  EXPECT_TRUE(judged[0].error().Is(core::Unjudged) && judged[1].error().Is(core::Unjudged));
  standin.Forget("test");
  // Unjudged is not remembered either: once the core answers again, the same outbound passes.
  EXPECT_TRUE(verdicts.Judge({}, outbounds)[1]);
}

// An outbound's rules may name a list of any of them.
TEST_F(OutboundVerdictsTest, ANewGeodataFileMakesRefusalsOld) {
  // The outbound is refused either way; only the count of runs shows whether the core was asked or
  // the old verdict used.
  const auto asksTheCore = [&] {
    const int before = verdicts.Runs();
    EXPECT_FALSE(verdicts.Judge({}, std::vector{BadKey(1)})[0]);
    return verdicts.Runs() > before;
  };
  EXPECT_TRUE(asksTheCore());
  EXPECT_FALSE(asksTheCore());
  for (const char* file : {"geosite.dat", "geosite_RU.dat"}) {
    // A new list may supply what a refused outbound lacked, so its arrival makes the old refusal
    // worthless. That holds for files with other names than the usual one too.
    ASSERT_TRUE(WriteFile(core::GeodataFolder(environment) + "/" + file, "new"));
    EXPECT_TRUE(asksTheCore()) << file;
  }
}

TEST_F(OutboundVerdictsTest, WithoutACoreAllPass) {
  std::filesystem::remove(core::GetBinaryPath(environment));
  // With no core to ask there are no grounds to refuse, so even a bad key passes.
  EXPECT_TRUE(verdicts.Judge({}, std::vector{BadKey(1)})[0]);
}

}  // namespace
