/*
 * Checks what ReportNotes carries over a restart: whether a scheduled report was missed, and who
 * still has to get the one begun. Restart replaces the object by a new one on the same file, so
 * only what went through that file lives on. It must come first in a test, since notes_ starts out
 * empty.
 */
#include "notify/report_notes.h"

#include <gmock/gmock.h>

#include "support/temporary_folder.h"

namespace {

using notify::ReportNotes;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr UnixMs hour = 3'600'000, day = 24 * hour;
constexpr UnixMs noon = 1'768'046'400'000;  // 2026-01-10 12:00

class ReportNotesTest : public testing::Test {
 protected:
  // Another process begins.
  void Restart() {
    notes_.emplace();
    notes_->Open(folder_ / "report");
  }
  bool HasMissed(UnixMs now, const char* schedule = "@daily") {
    return notes_->HasMissed(schedule, TimeZone::Utc(), now);
  }

  const test::TemporaryFolder folder_;
  std::optional<ReportNotes> notes_;
};

TEST_F(ReportNotesTest, WhatFellIntoARestartIsMissedOnce) {
  Restart();
  EXPECT_FALSE(HasMissed(noon)) << "a new panel";
  Restart();
  // This is 23:00. An hour later it is midnight, when @daily is due, and that moment itself
  // counts.
  EXPECT_FALSE(HasMissed(noon + 11 * hour));
  EXPECT_TRUE(HasMissed(noon + 12 * hour)) << "in this very second";
  Restart();
  // Asking doesn't settle it: the report counts as missed until Begin.
  EXPECT_TRUE(HasMissed(noon + 5 * day));
  notes_->Begin(noon + 5 * day, {"ann"});
  EXPECT_TRUE(notes_->IsMadeUpFor());
  Restart();
  EXPECT_FALSE(HasMissed(noon + 5 * day + hour));
  EXPECT_THAT(notes_->Left(), ElementsAre("ann"));
  EXPECT_FALSE(HasMissed(noon + 4 * day)) << "the clock was ahead";
  // The next midnight counts again, although it lies before the time given to Begin.
  EXPECT_TRUE(HasMissed(noon + 4 * day + 12 * hour));
  EXPECT_FALSE(HasMissed(noon + 4 * day + 12 * hour, "@every 13h"));
}

TEST_F(ReportNotesTest, AReportGoesOnWhereThePanelWasKilled) {
  Restart();
  notes_->Begin(noon, {"ann", "ben", "cy", "backup"});
  EXPECT_FALSE(notes_->IsMadeUpFor());
  for (const char* part : {"ann", "ben"}) notes_->CrossOff(part);
  notes_->Restore("ann");
  Restart();
  // What is restored goes to the end, behind those still waiting.
  EXPECT_THAT(notes_->Left(), ElementsAre("cy", "backup", "ann"));
  notes_->CrossOff("cy");
  notes_->GiveUp();
  Restart();
  EXPECT_THAT(notes_->Left(), IsEmpty());
}

}  // namespace
