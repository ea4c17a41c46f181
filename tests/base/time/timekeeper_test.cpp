/*
 * Simulates a machine with a true time, an error of its clock and a time since boot, and checks
 * which times a Timekeeper considers possible. After a jump or a restart of the machine it answers
 * with a range, which shrinks to one moment once the clock has stood for five minutes. State
 * passes from one keeper to the next only through the file at Path. Known and HasJumped look as
 * well, so calling them is part of the course of events and not just a query.
 */
#include "base/time/timekeeper.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/files/files.h"
#include "support/temporary_folder.h"

namespace {

constexpr UnixMs second = 1000;
constexpr UnixMs minute = 60 * second;
constexpr UnixMs hour = 60 * minute;
constexpr UnixMs day = 24 * hour;

// A machine whose clock may be wrong, with a panel that is running.
class TimekeeperTest : public testing::Test {
 protected:
  // Lets time pass, while the panel looks now and then.
  void Pass(UnixMs time) {
    // Long spans go by in steps of at most a minute with a look after each: 90 s are seen at 60
    // and at 90.
    for (; time > 0; time -= minute) {
      now_ += std::min(time, minute);
      up_ += std::min(time, minute);
      keeper_->Look();
    }
  }

  // Sets the clock to the true time and that much more.
  void SetClock(UnixMs wrongBy) { wrongBy_ = wrongBy; }

  void RestartPanel(UnixMs pause = second) {
    keeper_.reset();
    now_ += pause;
    // Both clocks move on alike and the boot id stays, which tells this from a restart of the
    // machine.
    up_ += pause;
    start();
  }

  void RestartMachine(UnixMs off, UnixMs up = 20 * second) {
    keeper_.reset();
    now_ += off;
    // The time since boot is set, not added to, and is part of the time off: 60 s off with 20 s up
    // leaves 40 s unaccounted for.
    up_ = up;
    ++boots_;
    start();
  }

  // Stops the panel, runs a command that sees another boot id, as in a container, and sets the clock.
  void RestartPanelAroundCommand(UnixMs wrongBy) {
    keeper_.reset();
    // The command looks once and may leave its own note in the same file before the panel comes
    // back.
    Timekeeper(Path(), clocks("boot-of-the-command")).Look();
    SetClock(wrongBy);
    RestartPanel();
  }

  // What the panel takes for possible, in seconds from the true time: "0" or "-60 to 0".
  std::string Known() {
    const Present present = keeper_->Look();
    EXPECT_EQ(present.Now, now_ + wrongBy_);
    const auto offset = [&](UnixMs moment) {
      // Beyond 1000 days the upper end stands for no limit at all, so its exact value doesn't
      // matter.
      return moment - now_ > 1000 * day ? "ever" : std::to_string((moment - now_) / second);
    };
    return present.IsCertain() ? offset(present.Earliest)
                               : offset(present.Earliest) + " to " + offset(present.Latest);
  }

  bool HasJumped() { return keeper_->Look().HasJumped; }

  std::string Path() const { return folder_.Path() + "/clock"; }

 private:
  Timekeeper::Clocks clocks(const std::string& boot) {
    // The clocks read the fields at each look, so a changed time shows at once; the boot id is
    // fixed until the next start.
    return {
        .TimeOfDay = [this] { return now_ + wrongBy_; }, .SinceBoot = [this] { return up_; }, .Boot = boot};
  }
  void start() { keeper_.emplace(Path(), clocks("boot-" + std::to_string(boots_))); }

  const test::TemporaryFolder folder_;
  UnixMs now_ = 1'800'000'000'000;
  UnixMs wrongBy_ = 0;
  UnixMs up_ = hour;
  int boots_ = 0;
  // Declared last, so that it is destroyed before the folder and the fields its clocks read.
  std::optional<Timekeeper> keeper_;

 protected:
  TimekeeperTest() { start(); }
};

TEST_F(TimekeeperTest, AClockThatIsAheadForAMomentIsNeverBelieved) {
  Pass(hour);
  SetClock(25 * second);
  EXPECT_EQ(Known(), "0 to 25");
  EXPECT_TRUE(HasJumped());
  Pass(25 * second);
  EXPECT_EQ(Known(), "0 to 25");
  SetClock(0);
  EXPECT_EQ(Known(), "0");
  EXPECT_FALSE(HasJumped());
}

TEST_F(TimekeeperTest, ATimeThatStandsIsTakenForRight) {
  for (const UnixMs jump : {30 * second, -5 * hour, 400 * day}) {
    SetClock(jump);
    // This look notices the jump and starts the wait; without it, the first look would come a
    // minute later.
    Known();
    Pass(4 * minute);
    EXPECT_EQ(Known(),
              jump > 0 ? fmt::format("0 to {}", jump / second) : fmt::format("{} to 0", jump / second));
    Pass(minute);
    EXPECT_EQ(Known(), std::to_string(jump / second));
    SetClock(0);
    Known();
    Pass(5 * minute);
    EXPECT_EQ(Known(), "0");
  }
}

TEST_F(TimekeeperTest, EachFurtherJumpStartsTheWaitAnew) {
  SetClock(hour);
  Known();
  Pass(4 * minute);
  SetClock(2 * hour);
  Known();
  Pass(4 * minute);
  // Eight minutes have passed since the first jump but only four since the second. The range
  // reaches back to the time before both.
  EXPECT_EQ(Known(), "0 to 7200");
}

TEST_F(TimekeeperTest, SmallStepsAndSuspendsLeaveNoDoubt) {
  SetClock(second);
  EXPECT_EQ(Known(), "1");
  SetClock(0);
  EXPECT_EQ(Known(), "0");
  RestartPanel(7 * day);  // for both clocks, a suspend is nothing else
  EXPECT_EQ(Known(), "0");
}

TEST_F(TimekeeperTest, ARestartOfThePanelGoesOnWithTheDoubt) {
  SetClock(hour);
  Known();
  // Four rounds of a minute and a second each come to less than five minutes; the minute after
  // them completes the wait. A wait that began anew at each restart would never end here.
  for (int i = 0; i < 4; ++i) {
    Pass(minute);
    RestartPanel();
    EXPECT_EQ(Known(), "0 to 3600");
  }
  Pass(minute);
  EXPECT_EQ(Known(), "3600");
}

TEST_F(TimekeeperTest, WhileAMachineWasOffNothingIsDueUntilItsClockHasStood) {
  for (const UnixMs off : {minute, 7 * day}) {
    Pass(hour);
    RestartMachine(off);
    // The 20 s since boot are certain to have passed, the rest only by the clock's word: 20 - 60 =
    // -40, or -604780 for a week.
    EXPECT_EQ(Known(), fmt::format("{} to 0", (20 * second - off) / second));
    EXPECT_FALSE(HasJumped()) << "nobody has to look into a restart";
    Pass(5 * minute);
    EXPECT_EQ(Known(), "0");
  }
}

TEST_F(TimekeeperTest, AMachineThatRestartsAllTheTimeStillCountsWhatItWasUp) {
  Pass(hour);
  for (int i = 0; i < 10; ++i) {
    RestartMachine(minute);
    // Four minutes are too short to settle the doubt, so each restart adds 40 s to it.
    Pass(4 * minute);
  }
  EXPECT_EQ(Known(), "-400 to 0");  // ten times a minute without the 20 s of its start
}

TEST_F(TimekeeperTest, AMachineWithoutABatteryIsNotBelievedBeforeTheNetworkHasSetItsClock) {
  Pass(hour);
  SetClock(-1'800'000'000'000);  // 1970
  RestartMachine(minute);
  EXPECT_EQ(Known(), "-40 to ever");
  EXPECT_TRUE(HasJumped());
  // Standing still proves nothing for a clock that shows 1970, however long it does so.
  Pass(hour);
  EXPECT_EQ(Known(), "-40 to ever");
  SetClock(0);
  EXPECT_EQ(Known(), "-40 to 0");
  Pass(5 * minute);
  EXPECT_EQ(Known(), "0");

  // The clock stood still while the machine was off, so after the hour it is an hour behind.
  SetClock(-hour);  // it shows when it was ended
  RestartMachine(hour);
  Pass(25 * second);
  SetClock(0);
  // The 25 s before the correction count for both ends, so the gap stays at 20 - 3600 = -3580.
  EXPECT_EQ(Known(), "-3580 to 0");
  Pass(5 * minute);
  EXPECT_EQ(Known(), "0");
}

TEST_F(TimekeeperTest, InAContainerACommandChangesNothing) {
  Pass(100 * day);
  RestartPanelAroundCommand(0);
  EXPECT_EQ(Known(), "0");

  RestartPanelAroundCommand(400 * day);  // its panel must not end whoever has paid for a month
  EXPECT_EQ(Known(), fmt::format("0 to {}", 400 * day / second));
  Pass(4 * minute);
  // The four minutes waited so far must survive the command's look under another boot id, since
  // one more minute is enough below.
  RestartPanelAroundCommand(400 * day);
  EXPECT_EQ(Known(), fmt::format("0 to {}", 400 * day / second));
  Pass(minute);
  EXPECT_EQ(Known(), fmt::format("{}", 400 * day / second));
}

TEST_F(TimekeeperTest, APanelThatIsStartedLongAfterItsMachineIsStillInDoubt) {
  Pass(hour);
  RestartMachine(7 * day, 3 * hour);
  // Of the three hours since boot only one is credited: 3600 - 604800 = -601200.
  EXPECT_EQ(Known(), fmt::format("{} to 0", (hour - 7 * day) / second));
  EXPECT_FALSE(HasJumped());
  Pass(5 * minute);
  EXPECT_EQ(Known(), "0");
}

TEST_F(TimekeeperTest, ADamagedNoteCostsNothing) {
  for (const char* note : {"", "boot-0", "boot-0 1 2 3 4 5 6", "\xff 1 2"}) {
    ASSERT_TRUE(WriteFile(Path(), note));
    RestartPanel();
    // A note that can't be read counts as none, so the panel starts from the clock as it is,
    // without doubt.
    EXPECT_EQ(Known(), "0") << note;
  }
}

}  // namespace
