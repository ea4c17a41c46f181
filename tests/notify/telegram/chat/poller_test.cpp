/*
 * Runs a Poller against the fake Telegram and checks that every good update reaches the callback
 * once, whatever goes wrong on the way. People and raw JSON fill the queue, the poller fetches it
 * by getUpdates, and take collects the texts that the tests wait for. What was already taken is
 * remembered in two places, by Telegram and by the Inbox, and the tests take away one of them at a
 * time.
 */
#include "notify/telegram/chat/poller.h"

#include <gmock/gmock.h>

#include "notify/telegram/chat/chat_fixture.h"
#include "support/warnings.h"

namespace {

using namespace notify::telegram;
using namespace std::chrono_literals;
using test::NewWarnings;
using testing::ElementsAre;
using testing::HasSubstr;

class PollerTest : public test::TelegramTest {
 protected:
  // Returns the texts received so far.
  std::vector<std::string> received() {
    const std::lock_guard lock(mutex_);
    return texts_;
  }
  void take(const Update& update) {
    const auto* const message = std::get_if<Message>(&update);
    // Stands for a handler that fails; the text isn't recorded, so it doesn't count for waitFor.
    if (message && message->Text == "throw") throw std::runtime_error("thrown");
    const std::lock_guard lock(mutex_);
    texts_.push_back(message ? message->Text : "(other)");
  }
  bool waitFor(std::size_t count) {
    return Telegram.Until([&] { return received().size() >= count; });
  }

  std::unique_ptr<Poller> poll(Inbox& inbox) {
    return std::make_unique<Poller>(*Api, inbox, [this](const Update& update) { take(update); });
  }

  Inbox inbox_;
  std::unique_ptr<Poller> poller_ = poll(inbox_);

 private:
  std::mutex mutex_;
  std::vector<std::string> texts_;
};

TEST_F(PollerTest, OneBadUpdateLosesNoOther) {
  Anna.Say("one");
  // None of the three broken or unwanted updates may reach take, which would record an empty text
  // or "(other)".
  Telegram.Queue({{"message", "garbage"}});
  Telegram.Queue({{"message", {{"message_id", 5}}}});
  Telegram.Queue({{"poll", {{"id", "5"}}}});
  Anna.Say("throw");
  Anna.Say("two");
  ASSERT_TRUE(waitFor(2));
  EXPECT_THAT(received(), ElementsAre("one", "two"));
}

TEST_F(PollerTest, ComesBackAfterAnOutage) {
  ASSERT_TRUE(Telegram.Until([&] { return Telegram.Calls("getUpdates") > 0; }));
  // Eight bad answers in a row are enough for the pause to grow from 1 to 2 and 4 seconds and to
  // reach 30, and they give a single warning.
  Telegram.Garble(test::HttpAnswer("<html>Login</html>", "502 Bad Gateway"), 8);
  Anna.Say("after");
  ASSERT_TRUE(waitFor(1));
  EXPECT_THAT(Pauses, testing::IsSupersetOf({1000ms, 2000ms, 4000ms, 30000ms}));
  EXPECT_THAT(NewWarnings(),
              ElementsAre(HasSubstr("can't receive updates: unexpected answer with status 502")));
}

TEST_F(PollerTest, AStopDoesntWaitForThePollAndNothingComesTwice) {
  Anna.Say("once");
  ASSERT_TRUE(waitFor(1));
  const auto begin = std::chrono::steady_clock::now();
  poller_.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s);  // a poll takes 20

  // An empty inbox knows nothing of "once", so only what the first poller told Telegram when it
  // stopped can keep it from coming again.
  Inbox ofNextProcess;
  poller_ = poll(ofNextProcess);
  Anna.Say("next");
  ASSERT_TRUE(waitFor(2));
  EXPECT_THAT(received(), ElementsAre("once", "next"));
  // The inbox is a local variable and ends before the fixture does, so the poller that refers to
  // it must go first.
  poller_.reset();
}

TEST_F(PollerTest, NothingComesTwiceEvenIfTelegramDoesntHearOfTheStop) {
  Anna.Say("once");
  ASSERT_TRUE(waitFor(1));
  // Now the stopping poller gets no proper answer, and Telegram may send "once" again. The next
  // poller uses the same inbox, which has to recognise it.
  Telegram.Garble("", 1'000'000);
  poller_.reset();
  Telegram.Garble("", 0);
  Anna.Say("next");
  poller_ = poll(inbox_);
  ASSERT_TRUE(waitFor(2));
  EXPECT_THAT(received(), ElementsAre("once", "next"));
}

// After a week without updates, Telegram begins to count anywhere.
TEST_F(PollerTest, TelegramMayCountAnewAndRepeatItself) {
  const auto say = [&](std::int64_t id, const char* text) {
    Telegram.Queue({{"update_id", id},
                    {"message",
                     {{"message_id", id},
                      {"text", text},
                      {"chat", {{"id", Anna.Id}, {"type", "private"}}},
                      {"from", {{"id", Anna.Id}, {"first_name", "Anna"}}}}}});
  };
  say(2'000'000'000, "high");
  ASSERT_TRUE(waitFor(1));
  // A lower number than the last isn't taken for a repeat: 5000 after 2000000000 is new, the
  // second 5000 is dropped, and 5001 is new again.
  say(5'000, "low");
  ASSERT_TRUE(waitFor(2));
  say(5'000, "low");
  say(5'001, "next");
  ASSERT_TRUE(waitFor(3));
  EXPECT_THAT(received(), ElementsAre("high", "low", "next"));
}

TEST_F(PollerTest, SaysWhyItGetsNothing) {
  const auto stranger = Connect({.Token = "1:" + std::string(35, 'x')});
  Inbox others;
  const Poller refused(*stranger, others, [](const Update&) {});
  test::WaitForWarning("can't receive updates: Unauthorized");
  // The fixture's own poller is still asking with the same token, so this one is in conflict with
  // it.
  const Poller second(*Api, others, [](const Update&) {});
  test::WaitForWarning("can't receive updates: Conflict: terminated by other getUpdates request");
}

}  // namespace
