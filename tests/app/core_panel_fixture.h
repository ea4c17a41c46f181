// A fixture with one running panel and the stand-in core:
//
//   class QuotaTest : public test::CorePanelTest {};
//   TEST_P(QuotaTest, ...) {
//     Succeed("/clients/del/ann", {});
//     EXPECT_THAT(standin->Calls(), ElementsAre("RemoveUser in-1 ann"));
//   }
#pragma once

#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "support/standin_core.h"

namespace test {

class CorePanelTest : public PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    const auto variables = FreshVariables();
    standin.emplace(variables.at("TOLVI_BIN_FOLDER"));
    panel = &StartPanel(variables);
  }

  // Posts to the API and returns the answer. Fails the test unless the call succeeds.
  json::object Succeed(const std::string& path, const json::object& body) const {
    json::object answer = panel->Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer;
  }

  wiring::Wings& Wings() const { return panel->Panel->Wings; }

  std::optional<StandinCore> standin;
  RunningPanel* panel = nullptr;
};

}  // namespace test
