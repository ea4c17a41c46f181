/*
 * Drives an Outbox with a made-up clock and a recipient that a test can break and mend. Alerts go
 * in through Post, and the function handed to Begin carries them out while the test waits in await
 * for the outcome. That function and the test share tries, received and broken, so both hold the
 * mutex when they touch them during delivery. Long pauses between tries move the clock instead of
 * taking time, so hours of retrying pass in moments.
 */
#include "notify/outbox.h"

#include <regex>

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "notify/mail/alerts.h"
#include "notify/mail/mail_fixture.h"
#include "notify/settings_fixture.h"

namespace {

using namespace notify;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

const Addressee ann{Channel::Mail, "ann"};
const Addressee bob{Channel::Mail, "bob"};

class OutboxTest : public testing::Test {
 protected:
  Alert crash() const { return {.About = Occasion::CoreCrash, .Time = now}; }
  Alert down(const std::string& tag) const {
    return {.About = Occasion::OutboundDown, .Facts = {{Fact::Outbound, tag}}, .Time = now};
  }

  // Receives an alert as text, unless the recipient's line is broken.
  Result<void> take(const Addressee& to, const Alert& alert) {
    const std::lock_guard lock(mutex);
    ++tries;
    // An error without a kind such as InVain or Unwanted passes for a temporary one, so the outbox
    // keeps the alert and tries again.
    if (broken.contains(to.Address)) return Fail("451 try again later");
    received.push_back(to.Address + " " + KindOf(alert));
    return {};
  }
  void begin() {
    outbox.Begin([this](const Context&, const auto& to, const auto& alert) { return take(to, alert); });
  }

  // The condition runs with the mutex held, so it may read the shared fields but must not lock the
  // mutex itself. The limit of 30 s is real time, whatever the made-up clock says. Running out of
  // it ends await, not the test that called it.
  template <class Condition>
  void await(const Condition& condition) {
    const Context patience = Context().WithTimeout(30s);
    for (;;) {
      {
        const std::lock_guard lock(mutex);
        if (condition()) return;
      }
      ASSERT_TRUE(patience.Sleep(1ms));
    }
  }

  std::atomic<UnixMs> now = 1'700'000'000'000;
  std::mutex mutex;
  std::set<std::string> broken;
  std::vector<std::string> received;
  int tries = 0;
  // Declared last so that it is destroyed first: its functions use the clock, the mutex and the
  // lists above.
  Outbox outbox{[this] { return now.load(); },
                [this](const Context& context, auto time) {
                  // Pauses of up to 1 s leave the clock alone, so just the waiting between tries
                  // makes alerts older.
                  if (time > 1s) now += time.count();  // a pause between tries
                  return context.Sleep(1ms);
                }};
};

TEST_F(OutboxTest, AnAlertWaitsUntilTheLineIsBackAndHoldsUpNobodyElse) {
  broken = {"ann"};
  begin();
  outbox.Post(ann, crash());
  outbox.Post(bob, crash());
  // One of the tries is bob's, so ann's alert has failed at least 20 times by now and bob's has
  // still arrived, though it was posted later.
  await([&] { return tries > 20 && received.size() == 1; });
  {
    const std::lock_guard lock(mutex);
    broken.clear();
  }
  await([&] { return received.size() == 2; });
  EXPECT_THAT(received, ElementsAre(HasSubstr("bob"), HasSubstr("ann")));
}

TEST_F(OutboxTest, AfterHoursItIsGivenUp) {
  broken = {"ann"};
  begin();
  const UnixMs start = now;
  outbox.Post(ann, crash());
  // Six hours are 21'600'000 ms. The line is mended only after that, or the crash would still
  // arrive.
  await([&] { return now - start > 6 * 3'600'000; });
  {
    const std::lock_guard lock(mutex);
    broken.clear();
  }
  outbox.Post(ann, down("late"));
  await([&] { return !received.empty(); });
  // The crash is gone for good, while an alert posted after the repair gets through.
  EXPECT_THAT(received, ElementsAre(HasSubstr("late")));
}

// It was set back by 40 s or by hours since then, or forward.
TEST_F(OutboxTest, ItIsNotGivenUpForWhatTheClockSays) {
  begin();
  // The last alert seems 10 hours old when it is posted, more than the six after which the test
  // above expects one to be gone. So its age must not be taken from Time.
  for (const UnixMs ahead : {40'000L, 10 * 3'600'000L, -10 * 3'600'000L})
    outbox.Post(ann, {.About = Occasion::CoreCrash, .Time = now + ahead});
  await([&] { return received.size() == 3; });
}

TEST_F(OutboxTest, WhatHasNotArrivedSurvivesTheServerAndTheProcess) {
  const test::TemporaryFolder folder;
  broken = {"ann"};
  begin();
  outbox.Post(ann, down("a"));
  await([&] { return tries > 0; });
  // Stored while the outbox still runs, as a process that is killed later would leave it. The
  // second file is written after an orderly End.
  ASSERT_TRUE(outbox.Store(folder / "killed"));
  outbox.End();
  ASSERT_TRUE(outbox.Store(folder / "alerts"));
  // Compares the files only up to "waited", because what follows may differ between the two
  // moments.
  const auto stored = [&](const char* file) {
    const std::string text = ReadFile(folder / file).value();
    return text.substr(0, text.find("waited"));
  };
  EXPECT_EQ(stored("killed"), stored("alerts"));
  broken.clear();
  Outbox next([this] { return now.load(); });
  ASSERT_TRUE(next.Load(folder / "alerts"));
  next.Begin([this](const Context&, const auto& to, const auto& alert) { return take(to, alert); });
  await([&] { return received.size() == 1; });
  EXPECT_EQ(received.at(0), "ann " + KindOf(down("a")));
  // Loading the same file again succeeds but must not bring back the alert that has arrived.
  EXPECT_TRUE(next.Load(folder / "alerts"));
  next.End();
  EXPECT_THAT(received, testing::SizeIs(1));
}

TEST_F(OutboxTest, WhatOnlyANewerPanelKnowsIsLeftOut) {
  const test::TemporaryFolder folder;
  outbox.Post(ann, {.About = static_cast<Occasion>(Occasions), .Time = now});
  outbox.Post(ann, crash());
  // Storing and loading both succeed in spite of the unknown occasion, and just the crash comes
  // out at the other end.
  ASSERT_TRUE(outbox.Store(folder / "alerts"));
  Outbox next([this] { return now.load(); });
  ASSERT_TRUE(next.Load(folder / "alerts"));
  next.Begin([this](const Context&, const auto& to, const auto& alert) { return take(to, alert); });
  await([&] { return !received.empty(); });
  next.End();
  EXPECT_THAT(received, ElementsAre("ann " + KindOf(crash())));
}

// The core probes them one after the other.
TEST_F(OutboxTest, AProviderThatFailsCausesAFewMessagesAndHidesNoCrash) {
  begin();
  // The posts lie 10 s apart on the clock, 25 minutes in all, with a crash after the 101st. The
  // short real sleeps let deliveries happen in between.
  for (int i = 0; i < 150; ++i) {
    now += 10'000;
    outbox.Post(ann, down(fmt::format("out-{}", i)));
    if (i == 100) outbox.Post(ann, crash());
    if (i % 10 == 0) std::this_thread::sleep_for(2ms);
  }
  await([&] { return std::ranges::count(received, "ann " + KindOf(crash())) == 1; });
  now += 3'000'000;
  // Counts the outbounds told of, whether by name or by number: "out-1, out-2 (+5)" gives 1 for
  // the text, 1 for its comma and 5 for the rest, so 7.
  const auto told = [&] {
    int outbounds = 0;
    for (const std::string& text : received) {
      std::smatch more;
      if (text.contains("out-")) outbounds += 1 + static_cast<int>(std::ranges::count(text, ','));
      if (std::regex_search(text, more, std::regex(R"(\(\+(\d+)\))"))) outbounds += std::stoi(more[1]);
    }
    return outbounds;
  };
  await([&] { return told() == 150; });
  EXPECT_LT(received.size(), 15u);
}

TEST_F(OutboxTest, StrangersKeepNoAlertFromArriving) {
  outbox.Post(ann, crash());
  // A thousand alerts by strangers pile up between two others before delivery begins. The crash
  // must still come first and the later alert must not be crowded out.
  for (int i = 0; i < 1000; ++i)
    outbox.Post(ann, {.About = Occasion::FailedLogin, .Time = now, .IsByStranger = true});
  outbox.Post(ann, down("a"));
  begin();
  await([&] { return std::ranges::count(received, "ann " + KindOf(down("a"))) == 1; });
  EXPECT_EQ(received.front(), "ann " + KindOf(crash()));
}

TEST_F(OutboxTest, WhomNothingWillReachIsTriedOnce) {
  for (int i = 0; i < 3; ++i) outbox.Post(ann, crash());
  outbox.Begin([this](const Context&, const Addressee& to, const Alert&) -> Result<void> {
    const std::lock_guard lock(mutex);
    ++tries;
    received.push_back(to.Address);
    return to == bob ? Result<void>() : FailAs(InVain, "550 no such user");
  });
  // One try for three alerts: after InVain the other two are dropped without asking again.
  await([&] { return tries == 1; });
  outbox.Post(bob, crash());
  await([&] { return received.back() == "bob"; });
  outbox.End();
  EXPECT_THAT(received, ElementsAre("ann", "bob"));
}

TEST_F(OutboxTest, AnAlertThatIsRefusedForWhatItSaysIsDroppedAlone) {
  outbox.Post(ann, down("casino"));
  outbox.Post(ann, down("a"));
  outbox.Begin([this](const Context&, const Addressee& to, const Alert& alert) -> Result<void> {
    if (KindOf(alert) == KindOf(down("casino"))) {
      // Locked only within this branch, because take locks the same mutex, which can't be locked
      // twice by one thread.
      const std::lock_guard lock(mutex);
      return ++tries, FailAs(Unwanted, "554 looks like spam");
    }
    return take(to, alert);
  });
  await([&] { return received.size() == 1; });
  outbox.End();
  // One try for the refused alert and one for the other: Unwanted ends just the alert it was given
  // for.
  EXPECT_EQ(tries, 2);
}

TEST_F(OutboxTest, AGreylistedMailArrives) {
  test::MailServer server(test::MailServer::Plain);
  test::StoredSettings stored({{"smtpHost", "127.0.0.1"},
                               {"smtpPort", std::to_string(server.Port)},
                               {"smtpFrom", "panel@example.org"}});
  const web::Languages languages;
  const EmailService mail(stored.Settings, SystemClock);
  const AlertMailer mailer(stored.Settings, languages, mail);
  outbox.Begin([&](const Context& context, const Addressee& to, const Alert& alert) {
    return mailer.Send(context, to.Address, alert);
  });
  outbox.Post({Channel::Mail, "late@example.org"}, crash());
  EXPECT_THAT(server.Next().Headers, HasSubstr("Xray CRASHED"));
  // The delivery function refers to the mailer, which is destroyed at the end of this test, before
  // the fixture's outbox. So delivery has to end here.
  outbox.End();
}

}  // namespace
