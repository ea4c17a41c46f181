/*
 * Checks what the bot remembers of each user in a chat: the input it waits for and the draft of a
 * client.
 */
#include "notify/telegram/chat/chat_state.h"

#include <thread>

#include <gtest/gtest.h>

namespace {

using namespace notify::telegram;

TEST(AwaitedInputs, BelongToOneUserInOneChatForAnHour) {
  UnixMs now = 1'700'000'000'000;
  AwaitedInputs inputs([&] { return now; });
  const Actor anna{.Chat = 1, .User = 1}, ben{.Chat = 1, .User = 2};
  inputs.Prune();
  inputs.Set(anna, Awaited::Email);
  EXPECT_EQ(inputs.Get(anna), Awaited::Email);
  EXPECT_EQ(inputs.Get(ben), Awaited::Nothing);

  now += 59 * 60 * 1000;
  inputs.Set(ben, Awaited::Comment);
  // Anna's entry is now 61 minutes old and Ben's 2, so pruning takes only hers.
  now += 2 * 60 * 1000;
  inputs.Prune();
  EXPECT_EQ(inputs.Get(anna), Awaited::Nothing);
  EXPECT_EQ(inputs.Get(ben), Awaited::Comment);
  inputs.Clear(ben);
  EXPECT_EQ(inputs.Get(ben), Awaited::Nothing);
}

TEST(ClientDrafts, OneStepAtATimeHasTheDraft) {
  ClientDrafts drafts;
  std::jthread other;
  {
    const auto draft = drafts.Take({1, 1});
    draft->Email = "anna";
    // Take blocks while the first draft is held, so "2" is added after "1", not before.
    other = std::jthread([&] { drafts.Take({1, 1})->Email += "2"; });
    draft->Email += "1";
  }
  other.join();
  EXPECT_EQ(drafts.Take({1, 1})->Email, "anna12");
  EXPECT_EQ(drafts.Take({1, 2})->Email, "");
}

}  // namespace
