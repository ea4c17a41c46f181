/*
 * Tests the marks by which a panel and a node find out that one of them has gone back to an older
 * copy. NextMark makes a mark from the previous one, CompareMarks sets the noted marks against the
 * one found on the node, and LeaveMark stores one for each master.
 */
#include "store/nodes/sync_marks.h"

#include <gtest/gtest.h>

#include "support/store_fixture.h"

namespace {

TEST(SyncMarks, TellWhichCopyIsOlder) {
  using enum store::OlderCopy;
  // The second mark is made with an earlier clock, 900 after 1000, and must still count as the
  // later one.
  const std::string yesterday = store::NextMark("", 1000), today = store::NextMark(yesterday, 900),
                    next = store::NextMark(today, 5000);
  struct Case {
    const char* Story;
    // Two marks stand for the last one confirmed and one under way; finding either of them is
    // normal. A leading "- " allows for a node without any mark.
    std::string Noted;
    std::string Found;
    store::OlderCopy Older;
  };
  const Case cases[] = {
      {"nothing is known yet", "", today, None},
      {"both are as they were", today, today, None},
      {"the node has lost its latest changes", today, yesterday, There},
      {"the node has lost all marks", today, "", There},
      {"it never had any", "- " + today, "", None},
      {"this panel has lost its latest changes", yesterday, today, Here},
      {"this panel crashed before it left the mark", today + " " + next, today, None},
      {"this panel crashed after it left the mark", today + " " + next, next, None},
      {"the node went back while a mark was under way", today + " " + next, yesterday, There},
      {"somebody else left a mark at the same time", today, today + "x", Here},
  };
  for (const auto& [story, noted, found, older] : cases)
    EXPECT_EQ(store::CompareMarks(noted, found), older) << story;
}

class SyncMarksTest : public test::StoreTest {};

TEST_P(SyncMarksTest, AMarkThatComesLateReplacesNoLaterOne) {
  const auto leave = [&](const std::string& master, const std::string& mark) {
    EXPECT_TRUE(Writer().Run([&](store::Write& write) { return store::LeaveMark(write, master, mark); }));
    return store::MarkOfMaster(Database(), master).value();
  };
  const std::string early = store::NextMark("", 1000), late = store::NextMark(early, 900);
  EXPECT_EQ(leave("main", late), late);
  // Arrives after its successor, so what is stored stays.
  EXPECT_EQ(leave("main", early), late);
  // Another master has a mark of its own, which the later one of "main" does not hold back.
  EXPECT_EQ(leave("other", early), early);
}

TEST_ON_BOTH_ENGINES(SyncMarksTest);

}  // namespace
