#include "notify/telegram/frame/actions.h"

#include <gmock/gmock.h>

namespace {

using namespace notify::telegram;
using testing::ElementsAre;

TEST(Actions, EveryoneGetsOnlyWhatTheyMayUse) {
  const std::vector<Action> actions = {
      {.Code = "home", .For = Audience::Clients},
      {.Code = "xray_restart"},
      {.Code = "ip_limit_c", .HasArguments = true},
      {.Code = "client_qr_links", .For = Audience::Clients},
      {.Code = "client_qr_links", .HasArguments = true, .For = Audience::Owner},
  };
  constexpr auto run = ActionChoice::Run, refuse = ActionChoice::Refuse, ignore = ActionChoice::Ignore;
  struct Case {
    const char* data;
    decltype(ActionChoice::Verdict) admin, client;
  };
  for (const Case& each : {Case{"home", run, run},
                           {"xray_restart", run, ignore},
                           {"ip_limit_c anna 3", run, ignore},
                           {"ip_limit_c", refuse, ignore},
                           {"ip_limit_c ", refuse, ignore},
                           {"ip_limit_c  3", refuse, ignore},
                           {"home anna", refuse, ignore},
                           {"client_qr_links", run, run},
                           {"client_qr_links anna", run, run},
                           {"client_qr_links my own", run, run},
                           {"client_qr_links ben", run, refuse},
                           {"client_qr_links Anna", run, refuse},
                           {"client_qr_links ", refuse, ignore},
                           {"unknown", refuse, ignore},
                           {"", refuse, ignore}}) {
    const auto owns = [](const std::string& email) { return email == "anna" || email == "my own"; };
    EXPECT_EQ(ChooseAction(actions, each.data, Level::Admin, owns).Verdict, each.admin) << each.data;
    EXPECT_EQ(ChooseAction(actions, each.data, Level::Client, owns).Verdict, each.client) << each.data;
    EXPECT_EQ(ChooseAction(actions, each.data, Level::Guest, owns).Verdict, ignore) << each.data;
  }
  const ActionChoice choice = ChooseAction(actions, "ip_limit_c anna 3", Level::Admin, {});
  EXPECT_THAT(choice.Arguments, ElementsAre("anna", "3"));
}

}  // namespace
