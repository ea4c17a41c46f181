/*
 * Checks that a journal which reserved its room beforehand can still store and replace batches
 * once the disk around it is full.
 */
#include "changes/traffic/traffic_journal.h"

#include <gtest/gtest.h>

#include "support/small_disk.h"

namespace {

struct Batch {
  std::string ID;
  std::string Traffic;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Batch::ID>("id"), Key<&Batch::Traffic>("traffic")};
    return fields;
  }
};

TEST(TrafficJournalTest, KeepsTheNewestOfEachBatchOnADiskThatOthersFill) {
  const test::SmallDisk disk("size=16m,nr_inodes=100");
  if (!disk) GTEST_SKIP() << "not root";
  const changes::TrafficJournal journal(disk.Path() + "/journal");
  // Has to come before the Hog takes the disk, since the stores below rely on the room kept here.
  journal.KeepRoom();
  ASSERT_TRUE(journal.Store(Batch{"0", "old"}));
  const test::Hog hog(disk.Path());
  for (int start = 0; start < 5; ++start)
    for (const int size : {5, 1'000'000, 7}) {
      const Batch batch{fmt::format("{}", start), std::string(size, 'x')};
      const auto stored = journal.Store(batch);
      ASSERT_TRUE(stored) << stored.error().Text;
      EXPECT_EQ(journal.Read<Batch>(batch.ID).value().Traffic, batch.Traffic);
    }
}

}  // namespace
