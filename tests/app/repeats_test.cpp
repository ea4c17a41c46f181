// Changes on a whole panel whose answers get lost.
#include <future>

#include "app/panel_fixture.h"
#include "support/json.h"

namespace {

// Sends one bulk change, 30 more days for a client, repeatedly under an idempotency key and counts
// the days to see how often it took effect. Setup gives the client a known expiry. The raw request
// then goes out over a line of its own, and the result is read back through the API as whole days
// since that expiry.
class RepeatsTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    panel = &StartPanel();
    panel->AddAnn();
    EXPECT_EQ(panel->Post("/clients/update/ann", {{"email", "ann"}, {"subId", "key"}, {"expiryTime", start}})
                  .at("success"),
              true);
  }

  std::string Extension(const std::string& key) const {
    const std::string body = R"({"emails":["ann"],"addDays":30})";
    // Written out by hand so that a test can cut it at a chosen byte; Content-Length still counts
    // the whole body, so a cut request shows as incomplete.
    return fmt::format(
        "POST /panel/api/clients/bulkAdjust HTTP/1.1\r\nHost: a\r\n{}Idempotency-Key: {}\r\n"
        "Content-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
        panel->Authorization, key, body.size(), body);
  }

  test::Answer Extend(const std::string& key) const {
    test::Line line(panel->Port);
    line.Send(Extension(key));
    return line.ReadAnswer();
  }

  std::int64_t DaysAdded() const {
    const json::object ann = panel->Get("/clients/get/ann");
    return (ann.at("obj").at("client").at("expiryTime").as_int64() - start) / day;
  }

  static constexpr UnixMs day = 24 * 60 * 60 * 1000;
  const UnixMs start = SystemClock() + day;
  test::RunningPanel* panel = nullptr;
};

TEST_P(RepeatsTest, ALineThatBreaksAnywhereLeadsToOneExtension) {
  const std::string request = Extension("cut");
  // Two lines break before the body is whole and two after it, with no answer read. The next
  // Extend must still report one client adjusted, at 30 days in total.
  for (const std::size_t sent : {request.size() / 2, request.size() - 1, request.size(), request.size()}) {
    test::Line line(panel->Port);
    line.Send(request.substr(0, sent));
  }
  EXPECT_EQ(test::Json(Extend("cut").Body).at("obj").at("adjusted"), 1);
  EXPECT_EQ(DaysAdded(), 30);
  // Another key makes it a new change: 30 + 30 = 60.
  Extend("another");
  EXPECT_EQ(DaysAdded(), 60);
}

TEST_P(RepeatsTest, RequestsAtTheSameTimeMakeOneChange) {
  std::vector<std::future<test::Answer>> answers;
  for (int i = 0; i < 4; ++i)
    answers.push_back(std::async(std::launch::async, [&] { return Extend("same"); }));
  for (auto& answer : answers) EXPECT_EQ(test::Json(answer.get().Body).at("obj").at("adjusted"), 1);
  EXPECT_EQ(DaysAdded(), 30);
}

TEST_P(RepeatsTest, ARestartOfThePanelForgetsNoAnswer) {
  const test::Answer first = Extend("before");
  ASSERT_TRUE(panel->Panel->Restart());
  EXPECT_EQ(Extend("before").Body, first.Body);
  EXPECT_EQ(DaysAdded(), 30);
}

TEST_ON_BOTH_ENGINES(RepeatsTest);

}  // namespace
