/*
 * Checks how samples are averaged into 2 s steps and those into buckets, how much memory a long
 * history takes, and what a snapshot restores. Times go in as milliseconds and come out as the
 * seconds at which buckets start.
 */
#include "base/time/metric_history.h"

#include <gmock/gmock.h>

namespace {

using Points = std::vector<MetricSample>;

constexpr std::int64_t week = 7 * 24 * 3600;

// A value every 2 s, which is the time itself.
void fill(MetricHistory& history, std::int64_t seconds) {
  for (std::int64_t second = 0; second <= seconds; second += 2)
    history.Append("a", second * 1000, static_cast<double>(second));
}

TEST(MetricHistoryTest, ABucketIsTheMeanOfItsSteps) {
  MetricHistory history;
  history.Append("a", 100'000, 1);
  EXPECT_EQ(history.Aggregate("a", 2, 60, 100'000), (Points{{100, 1}}));
  // This is still in the step that began at 100 s, so that step's mean becomes (1 + 3) / 2 = 2.
  history.Append("a", 101'999, 3);
  history.Append("a", 102'000, 8);
  // A value that is no number is left out; otherwise the mean of its step would be lost.
  history.Append("a", 102'000, std::nan(""));
  EXPECT_EQ(history.Aggregate("a", 2, 60, 102'000), (Points{{100, 2}, {102, 8}}));
  // The steps count equally, not the values: (2 + 8) / 2 = 5, whereas the mean of 1, 3 and 8 would
  // be 4.
  EXPECT_EQ(history.Aggregate("a", 30, 60, 102'000), (Points{{90, 5}}));
  EXPECT_EQ(history.Aggregate("a", 2, 1, 102'000), (Points{{102, 8}}));
  // Sixty buckets of 2 s reach back 120 s, from 222 to 102, so the step at 100 is out.
  EXPECT_EQ(history.Aggregate("a", 2, 60, 222'000), (Points{{102, 8}}));
  EXPECT_EQ(history.Aggregate("a", 0, 60, 102'000), Points());
  EXPECT_EQ(history.Aggregate("a", 2, -1, 102'000), Points());

  history.Append("a", 100'000, 4);  // the clock was set back
  // The step after the jump stays apart from the earlier one with the same time, in the order of
  // arrival.
  EXPECT_EQ(history.Aggregate("a", 2, 60, 102'000), (Points{{100, 2}, {102, 8}, {100, 4}}));
  history.Drop("a");
  EXPECT_EQ(history.Aggregate("a", 2, 60, 102'000), Points());
}

TEST(MetricHistoryTest, EveryBucketIsAnsweredInFullFromBoundedMemory) {
  MetricHistory history;
  fill(history, week + 86'400);
  for (std::int64_t bucket = 1; bucket <= week; ++bucket) {
    if (!IsAllowedHistoryBucket(bucket)) continue;
    const Points points = history.Aggregate("a", bucket, 60, (week + 86'400) * 1000);
    ASSERT_EQ(points.size(), 60) << bucket;
    const auto half = static_cast<double>(bucket) / 2;
    // A bucket from T holds T, T + 2 and so on to T + bucket - 2, so its mean is T + bucket / 2 -
    // 1: for 60 s, T + 29.
    EXPECT_NEAR(points[30].V, static_cast<double>(points[30].T) + half - 1, bucket == 10080 ? 600 : 0)
        << bucket;
  }
  // 345,601 values went in, but at most 5688 samples' worth of bytes may come out.
  EXPECT_LT(history.Snapshot().size(), (1800 + 2880 + 1008) * sizeof(MetricSample) + 100);
}

TEST(MetricHistoryTest, ASnapshotReplacesItsOwnSeriesOrNothing) {
  MetricHistory saved;
  fill(saved, 4);
  const std::string snapshot = saved.Snapshot();

  MetricHistory history;
  history.Append("a", 0, 9);
  history.Append("b", 0, 9);
  EXPECT_FALSE(history.Restore(""));
  EXPECT_FALSE(history.Restore(snapshot.substr(0, snapshot.size() - 1)));
  // Extra bytes at the end make a snapshot as invalid as missing ones, and a refused one must
  // change nothing.
  EXPECT_FALSE(history.Restore(snapshot + std::string(24, '\xFF')));
  EXPECT_EQ(history.Aggregate("a", 2, 60, 4000), (Points{{0, 9}}));

  EXPECT_TRUE(history.Restore(snapshot));
  // The newest step, at 4 s, doesn't come through a snapshot.
  EXPECT_EQ(history.Aggregate("a", 2, 60, 4000), (Points{{0, 0}, {2, 2}}));
  EXPECT_EQ(history.Aggregate("b", 2, 60, 4000), (Points{{0, 9}}));
}

}  // namespace
