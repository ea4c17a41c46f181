/*
 * Tests how ChooseAction matches the data of a button with a table of actions and the level of
 * whoever pressed it. The data is a code, then arguments separated by single spaces, and at the
 * end perhaps a state after "#". Data of the wrong shape is refused like an unknown code, even for
 * an admin.
 */
#include "notify/telegram/frame/actions.h"

#include <gmock/gmock.h>

namespace {

using namespace notify::telegram;
using testing::ElementsAre;

TEST(Actions, EveryoneGetsOnlyWhatTheyMayUse) {
  const std::vector<Action> actions = {
      {.Code = "hide", .Least = Level::Guest},
      {.Code = "home", .Least = Level::Client},
      {.Code = "xray_restart"},
      {.Code = "ip_limit_c", .HasArguments = true, .NamesClient = true},
      {.Code = "client_qr_links", .Least = Level::Client},
      {.Code = "client_qr_links", .Least = Level::Client, .NamesClient = true},
  };
  struct Case {
    const char* Data;
    std::optional<Level> Least;  // nullopt for nobody
  };
  for (const auto& [data, least] : {Case{"hide", Level::Guest},
                                    {"home", Level::Client},
                                    {"home 5", {}},
                                    {"xray_restart", Level::Admin},
                                    {"ip_limit_c 5 3", Level::Admin},
                                    {"ip_limit_c 5", {}},
                                    {"ip_limit_c 5 #9f3c", {}},
                                    {"ip_limit_c 5 ", {}},
                                    {"ip_limit_c  3", {}},
                                    {"client_qr_links", Level::Client},
                                    {"client_qr_links 5", Level::Client},
                                    {"client_qr_links ", {}},
                                    {"unknown", {}},
                                    {"", {}}})
    for (const Level level : {Level::Guest, Level::Client, Level::Admin})
      EXPECT_EQ(ChooseAction(actions, data, level).Chosen != nullptr, least && level >= *least) << data;
  const ActionChoice choice = ChooseAction(actions, "ip_limit_c 5 3 #9f3c", Level::Admin);
  EXPECT_THAT(choice.Arguments, ElementsAre("5", "3"));
  EXPECT_EQ(choice.State, "9f3c");
}

}  // namespace
